// The process's environment, and the questions that the whole engine asks of it.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::env {

using Map = std::map<std::string, std::string, std::less<>>;

// An empty value counts as set. The view lasts as long as the process.
std::optional<std::string_view> get(std::string_view name);

// All variables, to be changed and given to a child.
Map all();

// Forgets a variable, for this process and its children. Only at start-up, before any thread runs.
void remove(const char* name);

// "1", "on", "yes" or "true", in any letter case, blanks around it allowed: isTruthy(get("TARV_TRACE")).
bool isTruthy(std::optional<std::string_view> value);
// A switch that is on unless the variable is "0", "no", "off" or "false".
bool flagDefaultOn(std::string_view name);

// The user's home folder: HOME when it is absolute, else the account's; always absolute.
std::optional<std::string> homeDir();

}  // namespace tarv::env
