/*
 * Computes the power of the frequency bins of real samples with a recursive Fourier transform. The
 * constructor fills one table of turns for the full length, and the levels of the recursion share
 * it by stepping through it with their stride. measure runs the transform into bins_, which the
 * next call overwrites, and then squares the lower half.
 */
#include "vexa/sound/spectrum.h"

#include <cmath>
#include <numbers>

namespace mivora::voice::detail {

Spectrum::Spectrum(size_t length) : length_(length), turns_(length), bins_(length) {
  for (size_t k = 0; k < length; ++k) {
    const double angle =
        -2 * std::numbers::pi * static_cast<double>(k) / static_cast<double>(length);
    turns_[k] = {std::cos(angle), std::sin(angle)};
  }
}

void Spectrum::measure(std::span<const double> samples, std::span<double> power) {
  transform(samples.data(), 1, bins_.data(), length_);
  // Real input makes the upper bins mirror the lower ones, so length / 2 + 1 values say
  // everything: 201 for 400 samples.
  for (size_t k = 0; k <= length_ / 2; ++k) {
    power[k] = bins_[k].re * bins_[k].re + bins_[k].im * bins_[k].im;
  }
}

// Splits the samples into `parts` interleaved pieces and puts their transforms
// together. std::complex would look for infinities in every product.
void Spectrum::transform(const double* in, size_t stride, Complex* out, size_t length) const {
  if (length == 1) {
    *out = {*in, 0};
    return;
  }
  constexpr size_t kMostParts = 5;
  // At every level length * stride equals length_. A length of 400 splits by 4, 4, 5 and 5.
  const size_t parts = length % 4 == 0 ? 4 : length % 2 == 0 ? 2 : length % 3 == 0 ? 3 : 5;
  const size_t size = length / parts;
  for (size_t part = 0; part < parts; ++part) {
    transform(in + part * stride, stride * parts, out + part * size, size);
  }
  const auto times = [](const Complex& a, const Complex& b) -> Complex {
    return {a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re};
  };
  for (size_t k = 0; k < size; ++k) {
    Complex term[kMostParts];
    // The terms are copied first, because the sums go back into the same places of out.
    term[0] = out[k];
    for (size_t part = 1; part < parts; ++part) {
      term[part] = times(out[part * size + k], turns_[part * k * stride]);
    }
    if (parts == 2) {
      out[k] = {term[0].re + term[1].re, term[0].im + term[1].im};
      out[size + k] = {term[0].re - term[1].re, term[0].im - term[1].im};
    } else if (parts == 4) {
      const Complex even{term[0].re + term[2].re, term[0].im + term[2].im};
      const Complex even_minus{term[0].re - term[2].re, term[0].im - term[2].im};
      const Complex odd{term[1].re + term[3].re, term[1].im + term[3].im};
      const Complex odd_minus{term[1].re - term[3].re, term[1].im - term[3].im};
      out[k] = {even.re + odd.re, even.im + odd.im};
      // Multiplying by −i only swaps the two halves and flips a sign, so this case needs no
      // further products.
      out[size + k] = {even_minus.re + odd_minus.im, even_minus.im - odd_minus.re};
      out[2 * size + k] = {even.re - odd.re, even.im - odd.im};
      out[3 * size + k] = {even_minus.re - odd_minus.im, even_minus.im + odd_minus.re};
    } else {
      for (size_t bin = 0; bin < parts; ++bin) {
        Complex sum = term[0];
        for (size_t part = 1; part < parts; ++part) {
          // The remainder keeps the index inside the table: with length_ 400 and 5 parts, part 3
          // and bin 4 give 12 % 5 * 80 = 160.
          const Complex turned = times(term[part], turns_[part * bin % parts * (length_ / parts)]);
          sum = {sum.re + turned.re, sum.im + turned.im};
        }
        out[bin * size + k] = sum;
      }
    }
  }
}

}  // namespace mivora::voice::detail
