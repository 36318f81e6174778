/*
 * Creates files without a name and links them into a folder later.
 */
#include "native/unnamed_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <string>

namespace tarv::native {

Result<Handle> openUnnamed(const Handle& folder) {
  // O_TMPFILE takes the folder itself, hence ".".
  Handle file(::openat(folder.fd(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
  if (!file) return lastFailure();
  return file;
}

Result<> nameFile(const Handle& file, const Handle& folder, std::string_view name) {
  const std::string itself = "/proc/self/fd/" + std::to_string(file.fd());
  // Following the link in /proc reaches the open file itself; linkat never replaces an existing
  // name.
  if (::linkat(AT_FDCWD, itself.c_str(), folder.fd(), std::string(name).c_str(), AT_SYMLINK_FOLLOW) < 0)
    return lastFailure();
  return {};
}

}  // namespace tarv::native
