/*
 * Reads the TARV_ variables that override settings. Most readers hand a parser to `read`, which
 * gets the trimmed text from envText and keeps three outcomes apart: nothing for an unset or blank
 * variable, an error for a refused value, or the parsed value. envSound goes its own way because
 * it has no invalid text. The table beside them ties variables to their error, notice and accepted
 * values.
 */
#include "engine/config/settings/env.h"

#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/config/connections/provider_definition.h"
#include "engine/config/connections/provider_order.h"
#include "engine/config/values/value_words.h"

namespace tarv::settings {
namespace {

constexpr std::string_view switchWords = "1, true, on, yes, 0, false, off, or no";

using Kind = SettingsNoticeKind;
// The order of the rows is the order in which problems are reported. Each row's error must be the
// one that the variable's reader passes to `read`, and the last column must agree with what its
// parser takes.
constexpr EnvOverride rows[] = {
    {"TARV_PROVIDER_ORDER", Error::InvalidProviderOrderOverride, Kind::invalidProviderOrderOverride,
     "comma-separated provider slugs (letters, digits, '-'), at most 8, with no repeats"},
    {"TARV_PROVIDER_STRICT", Error::InvalidProviderStrictOverride, Kind::invalidProviderStrictOverride,
     switchWords},
    {"TARV_REVIEW_MODEL", Error::InvalidReviewModelOverride, Kind::invalidReviewModelOverride,
     "a model id: UTF-8 text of at most 1024 bytes with no control characters"},
    {"TARV_ULTRAFAST", Error::InvalidUltrafastOverride, Kind::invalidUltrafastModeOverride, switchWords},
    {"TARV_PERMISSION_MODE", Error::InvalidPermissionModeOverride, Kind::invalidPermissionModeOverride,
     "ask, auto, or full-access"},
    {"TARV_MAX_AGENT_STEPS", Error::InvalidMaxAgentStepsOverride, Kind::invalidMaxAgentStepsOverride,
     "a whole number, or 0 for no limit"},
    {"TARV_AUTO_COMPACT_PERCENT", Error::InvalidAutoCompactPercentOverride,
     Kind::invalidAutoCompactPercentOverride, "a whole number from 10 to 80"},
};

// Reads a variable with `parse`, which answers nothing for a text that it doesn't take.
template <class T, class Parse>
Result<std::optional<T>> read(std::string_view variable, Error invalid, Parse parse) {
  const auto text = envText(variable);
  // Unset is a success that holds nothing, so the caller can fall back to settings.
  if (!text) return std::nullopt;
  std::optional<T> value = parse(*text);
  // A parser's empty answer always becomes the error, so a parser has no way to say "unset".
  if (!value) return fail(invalid);
  return value;
}

// Letter case doesn't matter, but the word must be whole: "YES" is true, while "y" gives nothing
// and so an error.
std::optional<bool> parseSwitch(std::string_view text) {
  for (const std::string_view word : {"1", "true", "on", "yes"}) {
    if (text::equalsIgnoreCase(text, word)) return true;
  }
  for (const std::string_view word : {"0", "false", "off", "no"}) {
    if (text::equalsIgnoreCase(text, word)) return false;
  }
  return {};
}

}  // namespace

std::span<const EnvOverride> envOverrides() {
  return rows;
}

// A blank value counts as unset, so an empty variable doesn't override anything.
std::optional<std::string_view> envText(std::string_view variable) {
  const std::string_view text = text::trim(env::get(variable).value_or(""));
  if (text.empty()) return {};
  return text;
}

Result<std::optional<std::vector<std::string>>> envProviderOrder() {
  return read<std::vector<std::string>>("TARV_PROVIDER_ORDER", Error::InvalidProviderOrderOverride,
                                        [](std::string_view text) {
                                          auto order = connections::parseOrder(text);
                                          // A text of commas alone, such as ",", parses to an
                                          // empty list. Emptying the optional makes `read` report
                                          // it as invalid instead of passing on an order without
                                          // providers.
                                          if (order && order->empty()) order.reset();
                                          return order;
                                        });
}

Result<std::optional<bool>> envProviderStrict() {
  return read<bool>("TARV_PROVIDER_STRICT", Error::InvalidProviderStrictOverride, parseSwitch);
}

Result<std::optional<std::string>> envReviewModel() {
  return read<std::string>("TARV_REVIEW_MODEL", Error::InvalidReviewModelOverride, [](std::string_view text) {
    return connections::validateModelId(text) ? std::optional<std::string>(text) : std::nullopt;
  });
}

Result<std::optional<bool>> envUltrafast() {
  return read<bool>("TARV_ULTRAFAST", Error::InvalidUltrafastOverride, parseSwitch);
}

Result<std::optional<PermissionMode>> envPermissionMode() {
  return read<PermissionMode>("TARV_PERMISSION_MODE", Error::InvalidPermissionModeOverride,
                              values::parseMode);
}

Result<std::optional<std::uint64_t>> envMaxAgentSteps() {
  return read<std::uint64_t>("TARV_MAX_AGENT_STEPS", Error::InvalidMaxAgentStepsOverride,
                             [](std::string_view text) {
                               const auto number = values::parseWholeNumber(text);
                               // Rewraps the number as the optional that `read` expects. Why a
                               // text was refused is dropped here, so letters and a number too
                               // large for 64 bits end in the same error.
                               return number ? std::optional(*number) : std::nullopt;
                             });
}

Result<std::optional<std::uint8_t>> envAutoCompactPercent() {
  return read<std::uint8_t>("TARV_AUTO_COMPACT_PERCENT", Error::InvalidAutoCompactPercentOverride,
                            [](std::string_view text) -> std::optional<std::uint8_t> {
                              // The upper bound goes to the parser and the lower one is checked
                              // here: 9 and 81 are refused, 10 and 80 pass. What is left fits in
                              // eight bits, so the cast loses nothing.
                              const auto number = values::parseWholeNumber(text, 80);
                              if (!number || *number < 10) return {};
                              return static_cast<std::uint8_t>(*number);
                            });
}

// There is no error to return: after "max" and the three words for off, any other text means on.
std::optional<SoundOverride> envSound() {
  const auto text = envText("TARV_SOUND");
  if (!text) return {};
  if (text::equalsIgnoreCase(*text, "max")) return SoundOverride::max;
  if (*text == "0" || text::equalsIgnoreCase(*text, "off") || text::equalsIgnoreCase(*text, "false"))
    return SoundOverride::off;
  return SoundOverride::on;
}

}  // namespace tarv::settings
