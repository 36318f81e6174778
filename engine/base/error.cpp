/*
 * Finds an error's name by its number, in a table built from the same list as the enum.
 */
#include "engine/base/error.h"

#include <array>

namespace tarv {

std::string_view errorName(Error error) {
  static constexpr std::array names = {
      std::string_view(),
#define X(name) std::string_view(#name),
#include "engine/base/error_names.inc"
#undef X
  };
  auto code = static_cast<std::size_t>(error);
  // A cast can make numbers beyond the list; they get the empty name.
  return code < names.size() ? names[code] : std::string_view();
}

}  // namespace tarv
