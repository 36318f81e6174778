/*
 * Reads a workspace's stored choices about project servers and answers whether a given server may
 * run. readProjectMcpApprovals fills the lists, and of() weighs them: rejection first, then
 * approval of all, then approval by name together with the digest stored for it. An absent field
 * keeps its default, while one of the wrong type fails the whole read.
 */
#include "engine/config/values/mcp_approvals.h"

#include <algorithm>

namespace tarv {

McpApprovals::Choice McpApprovals::of(const std::string& server, const std::string& digest) const {
  const auto holds = [&](const std::vector<std::string>& names) {
    return std::ranges::find(names, server) != names.end();
  };
  if (holds(rejected)) return Choice::rejected;
  // Comes before the digest check, so with approveAll a changed entry is approved as well.
  if (approveAll) return Choice::approved;
  if (!holds(approved)) return Choice::undecided;
  // People who write the name into their settings by hand mean whatever the project has under it.
  const auto then = digests.find(server);
  // With "a1" stored for the server, the digest "a1" gives approved and "b2" gives undecided.
  return then == digests.end() || then->second == digest ? Choice::approved : Choice::undecided;
}

namespace values {
namespace {

Result<std::vector<std::string>> readNames(const json::Value* value) {
  std::vector<std::string> names;
  if (!value) return names;
  if (!value->array()) return fail(Error::McpConfigInvalidStringArray);
  for (const json::Value& item : *value->array()) {
    if (!item.string()) return fail(Error::McpConfigInvalidStringArray);
    if (item.string()->empty()) return fail(Error::InvalidProjectMcpChoices);
    // Drops repeats and keeps the order of first mention.
    if (std::ranges::find(names, *item.string()) == names.end()) names.push_back(*item.string());
  }
  return names;
}

}  // namespace

Result<McpApprovals> readProjectMcpApprovals(const json::Value* entry) {
  McpApprovals approvals;
  if (!entry) return approvals;
  if (!entry->object()) return fail(Error::InvalidProjectMcpChoices);
  approvals.approved = TRY(readNames(entry->find("enabledMcpjsonServers")));
  approvals.rejected = TRY(readNames(entry->find("disabledMcpjsonServers")));
  if (const json::Value* all = entry->find("enableAllProjectMcpServers")) {
    if (!all->boolean()) return fail(Error::InvalidProjectMcpChoices);
    approvals.approveAll = *all->boolean();
  }
  if (const json::Value* digests = entry->find("approvedMcpjsonEntries")) {
    if (!digests->object()) return fail(Error::InvalidProjectMcpChoices);
    for (const json::Member& digest : *digests->object()) {
      if (!digest.value.string()) return fail(Error::InvalidProjectMcpChoices);
      approvals.digests[digest.key] = *digest.value.string();
    }
  }
  const auto rejected = [&](const std::string& name) {
    return std::ranges::find(approvals.rejected, name) != approvals.rejected.end();
  };
  // Must run before the erase below, or there would be no overlap left to find. Approved [a, b]
  // with rejected [b] gives overlap [b] and approved [a].
  std::ranges::copy_if(approvals.approved, std::back_inserter(approvals.overlap), rejected);
  std::erase_if(approvals.approved, rejected);
  return approvals;
}

}  // namespace values
}  // namespace tarv
