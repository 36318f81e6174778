// What a mod will add to tarv, as the user sees it before it is installed or changed.
#pragma once

#include <expected>
#include <string>
#include <vector>

#include "engine/config/connections/provider_config.h"
#include "engine/mcp/server_entry.h"
#include "engine/mods/contents.h"
#include "engine/mods/manifest.h"
#include "engine/mods/source.h"

namespace tarv::mod_cli {

struct Summary {
  ModManifest manifest;
  std::vector<ConfiguredProvider> providers;
  std::vector<McpServerConfig> servers;
  mods::ModContents contents;
  std::optional<digest::Bytes32> digest;

  bool runsProgram() const;
};

// Of the files in a folder, which get the place of the mod's in `modsPath`. What is wrong with them is a
// sentence.
std::expected<Summary, std::string> summarize(const std::string& modsPath, const std::string& folder,
                                              std::optional<std::string_view> name);

// One header that a connection or a server sends, and the variable that fills it; empty for a fixed value.
struct SentHeader {
  std::string name;
  std::string variable;

  bool operator==(const SentHeader&) const = default;
};
std::vector<SentHeader> sentBy(const ConfiguredProvider& provider);
std::vector<SentHeader> sentBy(const McpServerConfig& server);

// Whole lines: all of it, or only what stands below the description.
std::string describe(const Summary& summary, const mods::SourceRecord& source);
std::string describeContents(const Summary& summary);

// What an update changes that the user has to agree to: a sentence for each.
std::vector<std::string_view> newPowers(const Summary& installed, const Summary& next);

}  // namespace tarv::mod_cli
