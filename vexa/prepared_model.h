#pragma once

// Copies of a model that the runtime has already prepared for this processor, so that
// later starts map them instead of preparing them again.

#include <memory>
#include <string>

#include "vexa/session.h"

namespace vexa {

// The folder below `cache_dir` for this model, library and processor.
std::string prepared_folder(const std::string& cache_dir, const std::string& model_dir,
                            const std::string& model_file);

// Opens the graph through its prepared copy, which it makes when there is none, and
// removes the folders of other models. Null when that did not work out; `note` tells.
std::unique_ptr<Session> prepared_session(const std::string& cache_dir, const std::string& folder,
                                          const std::string& model_path, int threads,
                                          std::string* note);

}  // namespace vexa
