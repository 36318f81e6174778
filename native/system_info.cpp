/*
 * Asks the kernel for the machine's names and the environment for the user's language.
 */
#include "native/system_info.h"

#include <sys/utsname.h>

#include <cstdlib>

namespace tarv::native {

namespace {

utsname names() {
  utsname found{};
  ::uname(&found);
  return found;
}

}  // namespace

std::string architecture() {
  return names().machine;
}
std::string hostName() {
  return names().nodename;
}

std::optional<std::string> uiLanguage() {
  const char* list = std::getenv("LANGUAGE");
  // An empty first entry counts as none: ":de" gives nothing.
  if (!list || !*list || *list == ':') return std::nullopt;
  std::string_view languages = list;
  // "de_DE:en" gives "de_DE"; without a colon, the whole text is taken.
  return std::string(languages.substr(0, languages.find(':')));
}

}  // namespace tarv::native
