// How the folder of installed mods is laid out, and the names in it:
//
//   NAME                    a link to a copy: the mod is on; NAME.off: the user switched it off
//   .store/NAME-ID/         the copies; none changes once a link leads there
//   .locks/NAME             locked by whoever changes the mod
//   .locks/pins/NAME-ID     locked, shared, by everybody who reads the copy
//
// A change makes a new copy and swaps the link in one step, so that nobody ever reads half a mod.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/files/files.h"

namespace tarv::mods {

// The folder itself, of the user with this home. It exists once a mod has been installed.
std::string folderPath(std::string_view userHome);

// Whether the text can name a mod: 1 to 64 lowercase letters, digits and "-", the first no "-".
bool isValidName(std::string_view name);

std::string disabledLinkName(std::string_view name);                 // NAME.off
std::string copyName(std::string_view name, std::string_view id);    // NAME-ID
std::string linkTarget(std::string_view name, std::string_view id);  // .store/NAME-ID
std::string newId();                                                 // 16 lowercase hexadecimal digits
bool isId(std::string_view text);

// The ID in a name NAME-ID of this mod; nothing for any other name.
std::optional<std::string_view> idOfCopy(std::string_view copy, std::string_view name);
// The ID of the copy that a link of this mod leads to; nothing when it leads anywhere else.
std::optional<std::string_view> idOfTarget(std::string_view target, std::string_view name);

// What stands at the two places of a mod, not followed; no value when nothing does.
struct Links {
  std::optional<fs::FileKind> on;
  std::optional<fs::FileKind> off;
};
Result<Links> findLinks(const fs::Folder& modsFolder, std::string_view name);

// Opens the private folder .locks or .locks/pins, and makes it when it is missing.
Result<fs::Folder> openLocks(const fs::Folder& modsFolder);
Result<fs::Folder> openPins(const fs::Folder& modsFolder);

}  // namespace tarv::mods
