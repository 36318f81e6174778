/*
 * Keeps the names and default sizes of the limits in one table, and reads, overlays and words
 * their settings. A limit's kind is also its index into rows and into a ContextLimitTable, so
 * names, defaults and settings are matched by position alone. An override goes through
 * parseOverride, which uses parseName and parseValue, and then through apply. effectiveBytes gives
 * the number that holds in the end.
 */
#include "engine/config/values/context_limits.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/config/values/value_words.h"

namespace tarv {
namespace {

struct Row {
  std::string_view name;
  std::uint64_t bytes;
};

// In the order of ContextLimitKind. A row out of place would compile, yet give a kind the name and
// default of another.
constexpr std::array<Row, 11> rows = {{
    {"skill_description_bytes", 1024},
    {"skill_catalog_bytes", 16384},
    {"skill_chunk_bytes", 20480},
    {"skill_file_bytes", 1048576},
    {"mcp_description_bytes", 1024},
    {"mcp_search_result_bytes", 16384},
    {"mcp_server_instructions_bytes", 2048},
    {"mcp_selected_schema_bytes", 65536},
    {"project_instruction_file_bytes", 65536},
    {"project_instructions_total_bytes", 131072},
    {"image_adapter_output_bytes", 20480},
}};

constexpr std::uint64_t ceiling = 64 << 20;

}  // namespace

// Neither "off" nor a large number gets past 64 << 20 = 67108864: 100000000 is cut to that, while
// 4096 and 0 stay as they are.
std::uint64_t ContextLimitSetting::effectiveBytes() const {
  return off ? ceiling : std::min(value, ceiling);
}

namespace contextLimits {

ContextLimitTable defaults() {
  ContextLimitTable table;
  for (std::size_t i = 0; i < rows.size(); ++i) table[i].value = rows[i].bytes;
  return table;
}

std::string_view name(ContextLimitKind kind) {
  return rows[static_cast<std::size_t>(kind)].name;
}

std::optional<ContextLimitKind> parseName(std::string_view text) {
  const auto row = std::ranges::find(rows, text, &Row::name);
  if (row == rows.end()) return {};
  // The distance from the first row is the kind: "skill_chunk_bytes" is at 2, which is skillChunk.
  return static_cast<ContextLimitKind>(row - rows.begin());
}

Result<ContextLimitSetting> parseValue(std::string_view text) {
  if (text::equalsIgnoreCase(text, "off")) return ContextLimitSetting{.off = true};
  const auto number = values::parseWholeNumber(text);
  if (!number) return fail(Error::InvalidContextLimitValue);
  return ContextLimitSetting{.value = *number};
}

Result<ContextLimitArgument> parseOverride(std::string_view text) {
  // Splits at the first '='; a second one lands in the value, so "skill_file_bytes=1=2" fails with
  // InvalidContextLimitValue.
  const std::size_t equals = text.find('=');
  if (equals == std::string_view::npos) return fail(Error::InvalidContextLimitOverride);
  const std::string_view key = text::trim(text.substr(0, equals));
  const std::string_view value = text::trim(text.substr(equals + 1));
  if (key.empty() || value.empty()) return fail(Error::InvalidContextLimitOverride);
  const auto kind = parseName(key);
  if (!kind) return fail(Error::UnknownContextLimit);
  const ContextLimitSetting setting = TRY(parseValue(value));
  return ContextLimitArgument{*kind, setting.value, setting.off};
}

void apply(ContextLimitTable& table, const ContextLimitArgument& argument) {
  // Replaces the whole setting, so an earlier "off" doesn't outlive a later number.
  table[static_cast<std::size_t>(argument.kind)] = {argument.value, argument.off,
                                                    ContextLimitSource::commandLine};
}

std::string limitNote(ContextLimitKind kind, std::uint64_t count, std::string_view unit,
                      ContextLimitSource source) {
  // In the order of ContextLimitSource, which is the index.
  constexpr std::string_view phrases[] = {"set by default", "set in your settings",
                                          "set in this workspace's settings", "set on the command line"};
  if (count == 1 && unit.ends_with('s')) unit.remove_suffix(1);
  return fmt::format("{} {}, the {} limit {}", count, unit, name(kind), phrases[static_cast<int>(source)]);
}

std::string changeHint(ContextLimitKind kind) {
  return fmt::format("; change it with --context-limit {}=BYTES|off", name(kind));
}

std::string_view sourceWord(ContextLimitSource source) {
  constexpr std::string_view words[] = {"compiled default", "global settings", "workspace settings",
                                        "command line"};
  return words[static_cast<int>(source)];
}

}  // namespace contextLimits
}  // namespace tarv
