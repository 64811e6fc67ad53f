/*
 * Declares a reader whose one working entry point, read(), fills a SkinCandidate owned by the
 * caller through a private method for each part of the section. The object keeps references to the
 * SkinReader, the SkinImages and the options, so all three must outlive it. Its own state is the
 * font cache, which lets several layouts read with the same object share the answers.
 */
#pragma once

// Reads the "candidate" section of a skin.json, for one layout at a time.

#include <map>
#include <string>
#include <vector>

#include "engine/skins/skin_images.h"
#include "engine/skins/skin_load.h"
#include "engine/skins/skin_reader.h"

namespace mivora {

class CandidateReader {
 public:
  // Both pointers are dereferenced at once and must not be null. A temporary passed as `options`
  // would be gone before read() could use it.
  CandidateReader(SkinReader* reader, SkinImages* images, const SkinLoadOptions& options)
      : reader_(*reader), images_(*images), options_(options) {}

  // A colour, family or fallback list that the section leaves out keeps the value `candidate` came
  // with.
  void read(const SkinSection& section, bool vertical, SkinCandidate* candidate);

 private:
  using Json = nlohmann::json;

  void read_font(const SkinSection& section, SkinCandidate* candidate);
  // Not const, because the first question about a name stores its answer in fonts_.
  bool is_installed(const std::string& family);
  void read_colors(const SkinSection& section, SkinColors* colors);
  void read_geometry(const SkinSection& section, SkinCandidate* candidate);

  // In candidate_pictures.cpp.
  void read_background(const SkinSection& section, SkinCandidate* candidate);
  void read_highlight(const SkinSection& section, SkinCandidate* candidate);
  void read_preedit_icon(const SkinSection& section, SkinCandidate* candidate);
  void read_shadow(const SkinSection& section, SkinCandidate* candidate);
  void read_decorations(const SkinSection& section, bool vertical, SkinCandidate* candidate);
  bool read_decoration(const SkinSection& section, const std::string& path, const Json& given,
                       SkinDecoration* decoration);
  // Of the picture object at `path`.
  bool read_image(const SkinSection& section, const std::string& path, const Json& given,
                  SkinImage* image);
  bool read_slice(const SkinSection& section, const std::string& path, const Json& given,
                  const SkinImage& image, SkinSlice* slice);
  bool read_size(const SkinSection& section, const std::string& path, const Json& given,
                 const SkinImage& image, double largest, double* width, double* height);

  SkinReader& reader_;
  SkinImages& images_;
  const SkinLoadOptions& options_;
  // Font name to answer; is_installed adds an entry once and does not ask again.
  std::map<std::string, bool> fonts_;
};

}  // namespace mivora
