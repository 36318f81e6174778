#include "engine/config/values/mcp_approvals.h"

#include <algorithm>

namespace tarv::values {
namespace {

Result<std::vector<std::string>> readNames(const json::Value* value) {
  std::vector<std::string> names;
  if (!value) return names;
  if (!value->array()) return fail(Error::McpConfigInvalidStringArray);
  for (const json::Value& item : *value->array()) {
    if (!item.string()) return fail(Error::McpConfigInvalidStringArray);
    if (item.string()->empty()) return fail(Error::InvalidProjectMcpChoices);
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
  const auto rejected = [&](const std::string& name) {
    return std::ranges::find(approvals.rejected, name) != approvals.rejected.end();
  };
  std::ranges::copy_if(approvals.approved, std::back_inserter(approvals.overlap), rejected);
  std::erase_if(approvals.approved, rejected);
  return approvals;
}

}  // namespace tarv::values
