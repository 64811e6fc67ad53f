#pragma once

// The hidden folder ".staging" in a folder of installed packages. A package is put
// together there and moves to its place in one step, so that it is either whole or not
// there. What a killed tool left behind is settled by the next one:
//
//   PID-TIME/        a package that was being put together
//   old-PID-TIME/    holds a package that was about to be replaced
//   gone-PID-TIME/   holds one that was replaced and did not fit into the trash

#include <string>

namespace mivora {

class Staging {
 public:
  enum class Opened { yes, no_packages_folder, is_link, no };
  enum class Installed { yes, old_stays, no };

  // The folder of the packages, without a final "/".
  explicit Staging(std::string packages);
  ~Staging();  // removes what is still in `folder`
  Staging(const Staging&) = delete;
  Staging& operator=(const Staging&) = delete;

  // Gives packages back that a killed tool had set aside, unless there are new ones of
  // their names, and removes what is older than an hour.
  void settle_leftovers();

  Opened open();
  const std::string& folder() const { return work_; }  // empty until it is open

  // Moves the folder `id`, which lies in `folder`, to the packages. `replace`: the package
  // of that id goes to the trash; after a failure it is where it was.
  Installed install(const std::string& id, bool replace);

 private:
  void settle(const std::string& leftover, bool replaced);

  const std::string packages_;
  const std::string staging_;
  std::string work_;
};

}  // namespace mivora
