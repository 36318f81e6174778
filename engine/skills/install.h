// Copies skills out of a folder into the user's own, each whole or not at all.
#pragma once

#include "engine/base/cancel.h"
#include "engine/base/error.h"
#include "engine/skills/install_source.h"

namespace tarv::skills {

struct InstallRequest {
  std::string skillsFolder;
  std::string source;             // the folder
  std::string name;               // of the skill that the folder itself may be; may be empty
  std::string origin;             // what a later installation must come from to replace this one
  std::vector<std::string> only;  // by their names or their folders'; empty: all
  bool onlyList = false;
  CancelToken cancel;
};
struct Installed {
  std::vector<std::string> names;  // in the order of installation, or those there are
  // Folders that stay as they are, because a skill of that name has come from elsewhere.
  std::vector<std::string> kept;
  std::vector<std::string> twice;  // folders' names of which only the first was taken
};
// An error ends it; what was installed before stays.
Result<Installed> installFromFolder(const InstallRequest& request);

}  // namespace tarv::skills
