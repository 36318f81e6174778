/*
 * Decides whether an agent may use a tool or server by asking each list gathered from its profile
 * and those above it. One list that refuses is enough, so adding a profile can only narrow what is
 * allowed.
 */
#include "engine/mods/profiles/limits.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::profiles {
namespace {

constexpr std::string_view alwaysInToolbox[] = {"capability_search", "mcp_select_tool", "skill"};
constexpr std::string_view mayBeInToolbox[] = {"install_skill", "monitor",     "json_query",
                                               "diff_files",    "git_history", "folder_tree"};

bool excludes(const std::vector<std::string>& patterns, std::string_view name) {
  return std::ranges::any_of(patterns, [&](std::string_view pattern) {
    // A lone "!" excludes nothing.
    return pattern.size() > 1 && pattern[0] == '!' && pattern.substr(1) == name;
  });
}

bool holds(const std::vector<std::string>& patterns, std::string_view name) {
  return std::ranges::find(patterns, name) != patterns.end();
}

// Beyond the plain patterns, the toolbox and its tools bring each other along. With {"toolbox"},
// "skill" is allowed, being in alwaysInToolbox, but "json_query" must be listed itself. With
// {"json_query"} the toolbox is allowed, but not "skill".
bool allows(const std::vector<std::string>& tools, std::string_view name) {
  if (isListed(tools, name)) return true;
  const auto listed = [&](std::string_view each) { return isListed(tools, each); };
  if (name == "toolbox") {
    return !excludes(tools, name) &&
           (std::ranges::any_of(alwaysInToolbox, listed) || std::ranges::any_of(mayBeInToolbox, listed));
  }
  return text::isOneOf(name, alwaysInToolbox) && !excludes(tools, name) && !excludes(tools, "toolbox") &&
         (holds(tools, "toolbox") || holds(tools, "*"));
}

}  // namespace

bool isListed(const std::vector<std::string>& patterns, std::string_view name) {
  return (holds(patterns, "*") || holds(patterns, name)) && !excludes(patterns, name);
}

void Limits::add(const Profile& profile) {
  // A profile without a list adds nothing, while an empty list is added and refuses every name.
  if (profile.tools) tools_.push_back(*profile.tools);
  if (profile.mcpServers) servers_.push_back(*profile.mcpServers);
}

bool Limits::allowsTool(std::string_view name) const {
  // Without lists this is true, so an agent with no limits may use every tool.
  return std::ranges::all_of(tools_, [&](const auto& tools) { return allows(tools, name); });
}

bool Limits::allowsServer(std::string_view name) const {
  return std::ranges::all_of(servers_, [&](const auto& servers) { return isListed(servers, name); });
}

}  // namespace tarv::profiles
