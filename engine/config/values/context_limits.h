// The eleven limits on how many bytes of certain texts may enter a model's context.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv {

enum class ContextLimitKind : std::uint8_t {
  skillDescription,
  skillCatalog,
  skillChunk,
  skillFile,
  mcpDescription,
  mcpSearchResult,
  mcpServerInstructions,
  mcpSelectedSchema,
  projectInstructionFile,
  projectInstructionsTotal,
  imageAdapterOutput,
};

enum class ContextLimitSource : std::uint8_t { byDefault, global, workspace, commandLine };

struct ContextLimitSetting {
  std::uint64_t value = 0;
  bool off = false;
  ContextLimitSource source = ContextLimitSource::byDefault;

  // What holds in the end: "off" still means 64 MiB.
  std::uint64_t effectiveBytes() const;
};

// One for each kind, in the order of ContextLimitKind.
using ContextLimitTable = std::array<ContextLimitSetting, 11>;
// What one settings object sets.
using ContextLimitOverrides = std::array<std::optional<ContextLimitSetting>, 11>;

// One --context-limit argument.
struct ContextLimitArgument {
  ContextLimitKind kind;
  std::uint64_t value = 0;
  bool off = false;
};

namespace contextLimits {

ContextLimitTable defaults();
std::string_view name(ContextLimitKind kind);
std::optional<ContextLimitKind> parseName(std::string_view text);

// A number of bytes or "off". Error: InvalidContextLimitValue.
Result<ContextLimitSetting> parseValue(std::string_view text);
// NAME=BYTES or NAME=off. Errors: InvalidContextLimitOverride, UnknownContextLimit, InvalidContextLimitValue.
Result<ContextLimitArgument> parseOverride(std::string_view text);

// Lays arguments over a table; the last one of a limit stands.
void apply(ContextLimitTable& table, const ContextLimitArgument& argument);

// "4096 bytes, the skill_file_bytes limit set in your settings". The unit is "bytes" or "characters".
std::string limitNote(ContextLimitKind kind, std::uint64_t count, std::string_view unit,
                      ContextLimitSource source);
// "; change it with --context-limit skill_file_bytes=BYTES|off"
std::string changeHint(ContextLimitKind kind);
// The source as records name it: "compiled default", "global settings" ...
std::string_view sourceWord(ContextLimitSource source);

}  // namespace contextLimits
}  // namespace tarv
