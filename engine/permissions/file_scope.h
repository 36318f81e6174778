// Which files a rule or a grant reaches, and those that are nobody's to change unasked.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "engine/permissions/rules.h"

namespace tarv::permissions {

// A file as rules see it: its path in the workspace, and as `parts` the folders above it.
RuleSubject fileSubject(std::string_view kind, std::string_view toolName, std::string_view workspace,
                        std::string_view path);

// Why no file tool writes there at all; nothing for ordinary places.
std::optional<std::string_view> protectedPlace(std::string_view path, std::string_view controlDir);
// Whether a path is one of the folders or lies below one.
bool liesInAny(std::span<const std::string> folders, std::string_view path);
// Files that make programs run, such as git hooks and shell start-up files, and tarv's own, such as its
// settings; not a workspace that lies among those. They are never covered by a folder's grant.
bool isSensitiveTarget(std::string_view path, std::span<const std::string> workspaces);

// "/work/**": everything below the folder.
std::string folderPattern(std::string_view folder);
bool folderGrantCovers(std::string_view pattern, std::string_view path);

}  // namespace tarv::permissions
