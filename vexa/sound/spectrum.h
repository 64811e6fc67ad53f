#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace mivora::voice::detail {

// How strong each frequency is in a short piece of sound. For lengths that are
// products of 2, 3 and 5. One thread at a time.
class Spectrum {
 public:
  explicit Spectrum(size_t length);

  // Of `length` samples; `power` receives the first length / 2 + 1 bins.
  void measure(std::span<const double> samples, std::span<double> power);

 private:
  struct Complex {
    double re = 0;
    double im = 0;
  };
  void transform(const double* in, size_t stride, Complex* out, size_t length) const;

  size_t length_;
  std::vector<Complex> turns_;  // e^(−2πik / length)
  std::vector<Complex> bins_;
};

}  // namespace mivora::voice::detail
