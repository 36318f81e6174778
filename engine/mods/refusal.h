// Why a mod can't be installed or changed.
#pragma once

#include <cstdint>
#include <expected>

#include "engine/base/error.h"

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
}  // namespace tarv
