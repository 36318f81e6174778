/*
 * Looks up variables by walking the process's own environ array, and reads switches and the home
 * folder from what it finds. get() returns views into that array, while all() copies the entries
 * into a map that can be changed freely.
 */
#include "engine/base/system/env.h"

#include <algorithm>
#include <cstdlib>

#include "engine/base/files/home.h"
#include "engine/base/text/text.h"
#include "native/folders.h"
#include "native/paths.h"

// POSIX leaves this declaration to the program.
extern char** environ;

namespace tarv::env {

namespace {

bool isOneOf(std::string_view value, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words,
                             [&](std::string_view word) { return text::equalsIgnoreCase(value, word); });
}

}  // namespace

std::optional<std::string_view> get(std::string_view name) {
  for (char** entry = environ; entry && *entry; ++entry) {
    std::string_view text = *entry;
    // The '=' must follow the name directly, or TARV_SWITC would match TARV_SWITCH.
    if (text.size() > name.size() && text[name.size()] == '=' && text.starts_with(name)) {
      return text.substr(name.size() + 1);
    }
  }
  return std::nullopt;
}

Map all() {
  Map variables;
  for (char** entry = environ; entry && *entry; ++entry) {
    std::string_view text = *entry;
    auto equals = text.find('=');
    // The first of two entries with the same name stays, which is also the one that get() finds.
    if (equals != text.npos) variables.emplace(text.substr(0, equals), text.substr(equals + 1));
  }
  return variables;
}

void remove(const char* name) {
  ::unsetenv(name);
}

bool isTruthy(std::optional<std::string_view> value) {
  return value && isOneOf(text::trim(*value), {"1", "on", "yes", "true"});
}

bool flagDefaultOn(std::string_view name) {
  auto value = get(name);
  // An empty or unfamiliar value leaves the switch on. Blanks aren't trimmed here, unlike in
  // isTruthy.
  return !value || !isOneOf(*value, {"0", "no", "off", "false"});
}

std::optional<std::string> homeDir() {
  if (auto home = native::homeFolder()) return home;
  auto engineHome = home::override();
  if (!engineHome) return std::nullopt;
  // Without a user home, the folder that holds the engine's own home stands in.
  return std::string(paths::parent(*engineHome).value_or("/"));
}

}  // namespace tarv::env
