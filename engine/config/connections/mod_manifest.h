// mod.json: how a mod names itself and what it offers.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/files/files.h"
#include "engine/base/json/json.h"

namespace tarv {

struct ModManifest {
  std::string name;
  std::string version;
  std::string description;
  std::optional<json::Value> providers;  // objects of at most 32 members
  std::optional<json::Value> mcp;
};

struct ModManifestFailure {
  enum class Kind : std::uint8_t {
    folderMissing,
    folderUnopenable,
    manifestMissing,
    manifestInaccessible,
    manifestUnreadable,
    notRegularFile,
    tooLarge,
    invalid,  // `error` names the broken rule
    nameMismatch,
  };
  Kind kind;
  Error error = Error::None;
};

namespace mods {

// Whether the text can name a mod: 1 to 64 lowercase letters, digits and "-", the first no "-".
bool isValidName(std::string_view name);

// Errors: TooLarge, NotJson, NotObject, UnknownField, MissingName, BadName, MissingVersion, BadVersion,
// BadDescription, BadProviders, BadMcp.
Result<ModManifest> parseManifest(std::string_view text);

// Reads the manifest of the mod in a folder (or behind a link) of `modsFolder`, which must carry the same
// name.
std::expected<ModManifest, ModManifestFailure> readManifest(const fs::Folder& modsFolder,
                                                            std::string_view name);

// A whole sentence: "mod.json is missing."
std::string_view manifestFailureText(const ModManifestFailure& failure);

}  // namespace mods
}  // namespace tarv
