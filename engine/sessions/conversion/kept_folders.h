// Folders of the previous format that a conversion of everything leaves where they are, and why.
#pragma once

#include "engine/sessions/store.h"

namespace tarv::sessions {

struct KeptFolder {
  std::string id;
  std::string reason;
  bool leftOut = false;  // the session was converted, but for some of its files
};
Result<std::vector<KeptFolder>> listKeptFolders(SessionStore& store);

}  // namespace tarv::sessions
