/*
 * Reads and applies the choice of when a tool is offered. An argument is split into a tool and a
 * word, the tool becomes an index into movableTools, and that index later finds the choice in a
 * ToolPlacements array. The older words yield the same placements as the new ones, but carry a
 * mark from which the warning is built.
 */
#include "engine/config/values/tool_placement.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::toolPlacement {

// Tool names must match exactly, unlike the placement words, which ignore case.
std::optional<std::size_t> findTool(std::string_view name) {
  const auto tool = std::ranges::find(movableTools, name);
  if (tool == movableTools.end()) return {};
  return tool - movableTools.begin();
}

std::optional<ToolPlacementWord> parseWord(std::string_view text) {
  if (text::equalsIgnoreCase(text, "on_demand")) return ToolPlacementWord{ToolPlacement::onDemand};
  if (text::equalsIgnoreCase(text, "always")) return ToolPlacementWord{ToolPlacement::always};
  if (text::equalsIgnoreCase(text, "toolbox")) return ToolPlacementWord{ToolPlacement::onDemand, true};
  if (text::equalsIgnoreCase(text, "direct")) return ToolPlacementWord{ToolPlacement::always, true};
  return {};
}

std::string_view word(ToolPlacement placement) {
  return placement == ToolPlacement::always ? "always" : "on_demand";
}

std::string olderWordsText(std::span<const ToolPlacementArgument> arguments) {
  std::vector<std::string_view> changes;
  // Going through the placements and not the arguments names each older word once, however many
  // arguments use it.
  for (const auto& [placement, change] : {std::pair{ToolPlacement::onDemand, "toolbox is now on_demand"},
                                          std::pair{ToolPlacement::always, "direct is now always"}}) {
    const auto isOlder = [&](const ToolPlacementArgument& argument) {
      return argument.word.older && argument.word.placement == placement;
    };
    if (std::ranges::any_of(arguments, isOlder)) changes.emplace_back(change);
  }
  if (changes.empty()) return {};
  // With both words the text begins "toolbox is now on_demand, and direct is now always" and ends
  // in "words"; with one it ends in "word".
  return fmt::format("{}; tarv 0.0.24 stops taking the older word{}", fmt::join(changes, ", and "),
                     changes.size() > 1 ? "s" : "");
}

Result<ToolPlacementArgument> parseOverride(std::string_view text) {
  // The first '=' divides the text, so "shell=a=b" has the value "a=b" and fails as
  // InvalidToolPlacementValue.
  const std::size_t equals = text.find('=');
  if (equals == std::string_view::npos) return fail(Error::InvalidToolPlacementOverride);
  const std::string_view name = text::trim(text.substr(0, equals));
  const std::string_view value = text::trim(text.substr(equals + 1));
  if (name.empty() || value.empty()) return fail(Error::InvalidToolPlacementOverride);
  const auto tool = findTool(name);
  if (!tool) return fail(Error::UnknownToolPlacementTool);
  const auto word = parseWord(value);
  if (!word) return fail(Error::InvalidToolPlacementValue);
  return ToolPlacementArgument{*tool, *word};
}

ToolPlacement placementOf(const ToolPlacements& placements, std::string_view tool) {
  const auto index = findTool(tool);
  // The second test asks whether a choice was made, not which one: a stored onDemand counts as a
  // choice too.
  if (index && placements[*index]) return *placements[*index];
  return tool == "install_skill" || tool == "monitor" ? ToolPlacement::onDemand : ToolPlacement::always;
}

}  // namespace tarv::toolPlacement
