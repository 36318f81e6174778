/*
 * Turns an errno value into text; the GNU strerror_r may answer with a string outside the buffer.
 */
#include "native/errors.h"

#include <cstring>

namespace tarv::native {

std::string errorText(SystemError error) {
  int code = static_cast<int>(error);
  char buffer[128];
  return std::string(strerror_r(code, buffer, sizeof buffer)) + " (os error " + std::to_string(code) + ")";
}

}  // namespace tarv::native
