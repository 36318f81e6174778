/*
 * Keeps the wordings for each kind of provider in one table, from which the three public functions
 * each pick a column.
 */
#include "engine/config/connections/provider_names.h"

#include <array>

namespace tarv::connections {
namespace {

struct Names {
  std::string_view display, account, brief;
};

// The kind's numeric value is the row index and is not checked, so the rows must follow the order
// of ProviderKind, with one for each value.
const Names& namesOf(ProviderKind kind) {
  static constexpr std::array<Names, 5> names{{
      {"Quorvel AI Gateway", "Quorvel AI Gateway", "Gateway"},
      {"Codex", "Codex subscription", "Codex"},
      {"Grok", "Grok subscription", "Grok"},
      {"Google", "Google", "Google"},
      {"", "Configured provider", "Configured"},
  }};
  return names[static_cast<std::size_t>(kind)];
}

}  // namespace

// A custom connection has a blank display name in the table, because its own name is used instead.
std::string displayName(const ProviderRef& provider) {
  return provider.kind == ProviderKind::custom ? provider.name : std::string(namesOf(provider.kind).display);
}

std::string_view accountLabel(ProviderKind kind) {
  return namesOf(kind).account;
}

std::string_view shortName(ProviderKind kind) {
  return namesOf(kind).brief;
}

}  // namespace tarv::connections
