// Which tool of which MCP server stands behind the names that the model calls. Kept with the session: its
// calls are told the same when the server is gone.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"

namespace tarv {

namespace sessions {
class Session;
}

struct ToolIdentity {
  std::string server;
  std::string tool;
  std::optional<std::string> title;  // as the server gives it

  bool operator==(const ToolIdentity&) const = default;
};

// Any thread may use it.
class ToolIdentities {
 public:
  std::optional<ToolIdentity> find(std::string_view name) const;
  // What is news is written into the session's log. A failure is traced.
  void remember(sessions::Session& session, std::string_view name, ToolIdentity identity);
  // As the session's log has them.
  void load(std::string_view record);

 private:
  using Entry = std::pair<std::string, ToolIdentity>;

  mutable std::mutex mutex_;
  std::vector<Entry> entries_;
};

}  // namespace tarv
