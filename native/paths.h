// Paths as text: nothing here asks the file system.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::paths {

bool isAbsolute(std::string_view path);

// The pieces joined with one "/" between two; empty pieces are left out.
std::string join(std::initializer_list<std::string_view> pieces);

// The pieces joined, an absolute one starting afresh, without ".", "..", empty names and a "/" at the end. A
// relative result may begin with ".."; an empty one is ".".
std::string resolve(std::initializer_list<std::string_view> pieces);

// Everything before the last name ("/" for "/a"); nothing for "/" and for a single name.
std::optional<std::string_view> parent(std::string_view path);
// The last name, without slashes after it; empty for "/".
std::string_view name(std::string_view path);

// Whether `child` is `parent` or lies below it, comparing the texts exactly. Both must be resolved.
bool containsPath(std::string_view parent, std::string_view child);

// The way from the folder `from` to `to`: "../b/c", empty for the same. Both are resolved first.
std::string relative(std::string_view from, std::string_view to);

// One name of a folder: not empty, "." or "..", and without "/" and NUL.
bool isEntryName(std::string_view name);

}  // namespace tarv::paths
