// The folders that the system sets aside for this user and this program.
#pragma once

#include <optional>
#include <string>

namespace tarv::native {

// HOME when it is absolute, else the account's home folder.
std::optional<std::string> homeFolder();
// TMPDIR, TMP or TEMP, the first that is absolute, else /tmp.
std::string tempFolder();
// SHELL when it is absolute, else the account's login shell; empty when the account has none.
std::string loginShell();
// The program that runs, also after another file took its place.
std::string ownExecutable();
// What starts this program again at another time: itself, or the packed image (AppImage) that it came in.
std::string installedProgram();

}  // namespace tarv::native
