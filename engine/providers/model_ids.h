// What a model id tells by itself: its family, its version, and what the maker's gateway can do with it.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tarv::modelIds {

struct Version {
  std::uint32_t major = 0;
  std::uint32_t minor = 0;
  auto operator<=>(const Version&) const = default;
};

// "4.6", "12", "5.6-luna": the text must begin with the number.
std::optional<Version> parseDottedVersion(std::string_view text);
// The first segment between dashes that begins with a digit: "opus-4-6", "4.6"; a date is no minor version.
std::optional<Version> parseVersion(std::string_view text);

// Without regard to ASCII case, and with no letter or digit on either side.
bool containsToken(std::string_view id, std::string_view token);
// "gpt-" followed at once by a number of at least `minimum`, anywhere in the id.
bool familyNumberAtLeast(std::string_view id, std::string_view family, std::uint32_t minimum);

// Ids with or without their route ("openai/gpt-6", "gpt-6"): Claude from 4.6 and GPT from 6.
bool isCurrentFrontierModel(std::string_view id);
bool isOpenAiOrAnthropicModel(std::string_view id);

// The rest holds for ids of the maker's gateway only, "route/model".
bool acceptsEffortUpdates(std::string_view id);

enum class CompactionStyle : std::uint8_t { anthropic, openai };
std::optional<CompactionStyle> compactionStyle(std::string_view id);

struct RouteTraits {
  std::optional<std::uint32_t> contextWindow;
  bool fast = false;
  bool xai = false;
};
RouteTraits routeTraits(std::string_view id);

}  // namespace tarv::modelIds
