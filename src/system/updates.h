// A newer Tarv from the maker's site: found, checked and put in this one's place while it runs.
#pragma once

#include "engine/base/cancel.h"
#include "native/std.h"
#include "src/text/outcome.h"

namespace tarv::updates {

inline constexpr std::string_view desktop_version = "0.1.37";

struct UpdateInfo {
  std::string version;
  std::string url;
  std::string sha256;
  std::optional<std::string> notes;
};

// Both take their time and belong beside the main thread. Nothing found is no error.
Outcome<std::optional<UpdateInfo>> check_for_update(const CancelToken& cancel = {});
// Afterwards the new program stands in the old one's place; only a restart is missing.
Outcome<> install_update(const UpdateInfo& info, const CancelToken& cancel = {});
// Starts the program anew as soon as this process has ended.
void restart_after_exit();

// "v0.2" is newer than "0.1.37"; "1.2" equals "1.2.0".
bool is_newer(std::string_view version, std::string_view than);

}  // namespace tarv::updates
