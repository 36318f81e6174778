/*
 * Turns the JSON array of a relay's finished turns into typed legs and keeps their order. Control
 * runs from the array through a reader for one entry to small helpers, which give nothing or an
 * empty list when a member is missing or of another kind. A teammate out of range or an unknown
 * outcome discards the entry, while the other members fall back to defaults.
 */
#include "src/crew/relay_leg.h"

namespace tarv::crew {
namespace {

// The position of a word is cast to LegOutcome, so the order must match the enum: "blocked" at
// index 2 becomes LegOutcome::blocked.
constexpr std::string_view outcomes[] = {"passed", "no-verdict", "blocked", "failed", "stopped"};

std::optional<std::uint64_t> number(const json::Value& object, std::string_view key) {
  const json::Value* value = object.find(key);
  return value ? value->unsignedInteger() : std::nullopt;
}

const json::Array& list(const json::Value& object, std::string_view key) {
  // Static, so that the reference returned for a missing list stays valid after the call.
  static const json::Array none;
  const json::Value* value = object.find(key);
  return value && value->array() ? *value->array() : none;
}

LegTool read_tool(const json::Value& value) {
  // Gives a null value past the end or when the tool is no array: ["read"] becomes the name
  // "read", an empty target and completed false.
  const auto at = [&](std::size_t i) {
    return value.array() && i < value.array()->size() ? (*value.array())[i] : json::Value();
  };
  const json::Value name = at(0), target = at(1);
  return {name.string() ? *name.string() : "", target.string() ? *target.string() : "",
          at(2).boolean().value_or(false)};
}

std::optional<RelayLeg> read_leg(const json::Value& value, std::size_t teammates) {
  const auto mate = number(value, "mate");
  const auto* outcome = std::ranges::find(outcomes, json::textMember(value, "state"));
  // With two teammates, 0 and 1 are accepted and 2 is not. This check also keeps the cast below
  // within the enum.
  if (!mate || *mate >= teammates || outcome == std::end(outcomes)) return {};
  const std::string_view pass = json::textMember(value, "pass");
  RelayLeg leg{.mate = *mate,
               .pass = pass == "fix"       ? PassKind::fix
                       : pass == "recheck" ? PassKind::recheck
                                           : PassKind::forward,
               .state = static_cast<LegOutcome>(outcome - std::begin(outcomes)),
               .ms = number(value, "ms").value_or(0),
               .note = std::string(json::textMember(value, "note")),
               .problem = std::string(json::textMember(value, "problem")),
               .result = std::string(json::textMember(value, "result")),
               .tokens_in = number(value, "tokens_in").value_or(0),
               .tokens_out = number(value, "tokens_out").value_or(0)};
  // Entries that are no strings are skipped here, whereas an unreadable tool below still adds an
  // empty LegTool.
  for (const json::Value& file : list(value, "files")) {
    if (file.string()) leg.files.push_back(*file.string());
  }
  for (const json::Value& tool : list(value, "tools")) leg.tools.push_back(read_tool(tool));
  return leg;
}

}  // namespace

std::vector<RelayLeg> read_relay_legs(const json::Value& legs, std::size_t teammates) {
  std::vector<RelayLeg> read;
  if (!legs.array()) return read;
  for (const json::Value& value : *legs.array()) {
    if (auto leg = read_leg(value, teammates)) read.push_back(std::move(*leg));
  }
  return read;
}

}  // namespace tarv::crew
