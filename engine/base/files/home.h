// The engine's home folder: $TARV_HOME, else ~/.tarv. Nothing else knows these two names.
#pragma once

#include "engine/base/files/files.h"
#include "native/paths.h"

namespace tarv {

namespace home {

// Start-up checks TARV_HOME once and records it here; an absolute path without a "/" at its end.
void setOverride(std::string path);
std::optional<std::string_view> override();
// Makes TARV_HOME the home folder. Answers why it can't be; empty when all is well.
std::string_view useEnvironment();

// "$TARV_HOME" or "~/.tarv", as messages name the folder.
std::string_view homeWord();

}  // namespace home

namespace fs {

// The text with every "~/.tarv" turned into "$TARV_HOME" when that names the folder.
std::string abbreviateHome(std::string_view text);

}  // namespace fs

// The home folder joined with the parts: resolveHomeFolder(userHome, {"settings.json"}).
std::string resolveHomeFolder(std::string_view userHome, std::initializer_list<std::string_view> parts = {});

// The open home folder, proved to be a real folder that others can't write.
struct HomeDir {
  enum class Access : std::uint8_t {
    read,    // a missing folder gives a HomeDir with only its path; one open to others is refused
    repair,  // the same, but one open to others is made private
    own,     // for writers of private state: created when missing, and always private
  };
  // Errors: DurablePathUnsafe (a link or no folder), PrivateStatePermissionsUnsupported, FileNotFound (`own`
  // without the folder above it).
  static Result<HomeDir> open(std::string_view userHome, Access access);

  // Holds the folder, or a file in it, to what `access` asks. True: others could write it, and now can't.
  // Error: PrivateStatePermissionsUnsupported.
  static Result<bool> keepPrivate(const fs::File& file, Access access);

  explicit operator bool() const { return static_cast<bool>(folder); }

  fs::Folder folder;  // not open when the home folder is missing
  std::string path;
  Access access = Access::read;
  bool repaired = false;  // others could write here, and now can't
};

}  // namespace tarv
