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

// Errors: TooLarge, NotJson, NotObject, UnknownField, MissingName, BadName, MissingVersion, BadVersion,
// BadDescription, BadProviders, BadMcp.
Result<ModManifest> parseManifest(std::string_view text);

// Reads mod.json in a folder, or behind a link to one, of `parent`. It must carry the name of the mod, when
// one is given.
std::expected<ModManifest, ModManifestFailure> readManifest(const fs::Folder& parent, std::string_view folder,
                                                            std::optional<std::string_view> modName);

// A whole sentence: "mod.json is missing."
std::string_view manifestFailureText(const ModManifestFailure& failure);

}  // namespace mods
}  // namespace tarv
