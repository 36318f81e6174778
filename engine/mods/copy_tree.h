// Copies the folder of a mod that is to be installed, and takes nothing but plain files and folders.
#pragma once

#include <cstdint>
#include <expected>

#include "engine/base/files/files.h"

namespace tarv {
namespace mods {

// Why the user's mods stay as they are.
enum class ModRefusal : std::uint8_t {
  none,  // the system has failed: see `error`
  alreadyInstalled,
  notInstalled,
  busy,  // another tarv changes the mod
  invalidName,
  bothLinks,
  symlink,
  specialFile,
  limitsExceeded,  // 4096 files, 64 MiB, 64 levels
  reservedSourceFile,
};

struct ModFailure {
  ModFailure(ModRefusal refusal) : refusal(refusal) {}
  ModFailure(Error error) : error(error) {}

  ModRefusal refusal = ModRefusal::none;
  Error error = Error::None;
};
template <class T>
using Changed = std::expected<T, ModFailure>;

}  // namespace mods

namespace detail {
// For TRY.
template <class T>
T take(mods::Changed<T>& result) {
  if constexpr (!std::is_void_v<T>) return std::move(*result);
}
}  // namespace detail

namespace mods {

constexpr std::string_view sourceRecordName = ".tarv-mod-source.json";

// Without `.git` at the top. A link is refused, also one that takes a file's place meanwhile.
Changed<void> copyTree(const fs::Folder& source, const fs::Folder& target);

}  // namespace mods
}  // namespace tarv
