// The text of settings.json: a plain file of at most 64 KiB that no other user may write.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/base/files/home.h"
#include "engine/base/json/json.h"

namespace tarv::settings {

inline constexpr std::size_t mostFileBytes = 65536;
inline constexpr std::string_view fileName = "settings.json";

struct HomeFile {
  // Nothing when there is no such file, or no home folder.
  std::optional<std::string> text;
  bool repaired = false;  // others could write the file, and now can't
};

// A home folder opened to repair or to own makes the file private; one opened to read refuses a file that is
// not. Errors: StreamTooLong, DurablePathUnsafe (a link, folder or device),
// PrivateStatePermissionsUnsupported ...
Result<HomeFile> readHomeFile(const HomeDir& home);

// The name of a folder's entry among those of "workspaces", which may be written in another way: "~/project",
// "/home/me/project/", or through a link. Without an entry the folder itself.
std::string workspaceKey(const json::Value& workspaces, std::string_view workspace,
                         std::optional<std::string_view> userHome);
// Null pointer when there is none.
const json::Value* findWorkspaceEntry(const json::Value& workspaces, std::string_view workspace,
                                      std::optional<std::string_view> userHome);

// Without the byte order mark that some editors put first.
std::string withoutMark(std::string text);

// "~/.tarv/settings.json" or "$TARV_HOME/settings.json", as messages name the file.
std::string fileLabel();

}  // namespace tarv::settings
