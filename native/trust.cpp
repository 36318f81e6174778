/*
 * Returns the text of the first bundle of root certificates found among the places where common
 * distributions keep it.
 */
#include "native/trust.h"

#include "native/file.h"

namespace tarv::native {

Result<std::string> readSystemRoots() {
  // Debian and its kin, Fedora, SUSE, Alpine.
  for (const auto* path : {"/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt",
                           "/etc/ssl/ca-bundle.pem", "/etc/ssl/cert.pem"}) {
    const auto file = open(currentFolder, path);
    if (!file) continue;
    const auto info = stat(*file);
    // Another place is tried only up to here; an error while reading ends the search.
    if (!info || !info->isFile()) continue;
    std::string text(info->size, '\0');
    std::size_t size = 0;
    while (size < text.size()) {
      const auto count = readAt(*file, std::span(text).subspan(size), size);
      if (!count) return std::unexpected(count.error());
      // The file became shorter than stat said; resize then cuts off the unused zeros.
      if (*count == 0) break;
      size += *count;
    }
    text.resize(size);
    return text;
  }
  return failure(ENOENT);
}

}  // namespace tarv::native
