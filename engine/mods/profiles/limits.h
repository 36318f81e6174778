// Which tools and MCP servers an agent is left by its profile, and by those of the agents that started it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/mods/profiles/profile.h"

namespace tarv::profiles {

// A name is in a list of patterns that holds it or "*", unless the list also holds it behind a "!".
bool isListed(const std::vector<std::string>& patterns, std::string_view name);

class Limits {
 public:
  // From here on the profile's lists must allow a name, too.
  void add(const Profile& profile);

  // The toolbox comes with whatever is reached through it.
  bool allowsTool(std::string_view name) const;
  bool allowsServer(std::string_view name) const;
  bool limitsServers() const { return !servers_.empty(); }

 private:
  std::vector<std::vector<std::string>> tools_;
  std::vector<std::vector<std::string>> servers_;
};

}  // namespace tarv::profiles
