// The tools that a server lists, kept until they may have changed.
#include "engine/base/system/trace.h"
#include "engine/mcp/server.h"
#include "native/threads.h"

namespace tarv::mcp {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Calls take turns on listing_, so those who waited find the result of the one before. An empty
// error text means cancelled, not failed.
std::expected<std::shared_ptr<const McpToolList>, std::string> Server::tools(const CancelToken& cancel) {
  std::unique_lock one(listing_, std::defer_lock);
  // Waits in slices of 100 ms, since a plain lock would not notice the cancel.
  while (!one.try_lock_for(milliseconds(100))) {
    if (cancel.cancelled()) return std::unexpected("");
  }
  {
    std::lock_guard lock(mutex_);
    const bool sleeps = !connection_ && !starting_ && problem_.empty();  // nobody needed it for long
    // The kept list is enough here: connecting would wake the server only to ask it again.
    if (tools_ && sleeps && !toolsStale_) return tools_;
  }
  const Started started = connect(cancel);
  if (!started) return std::unexpected(started.error().reason);
  const std::shared_ptr<Connection>& connection = *started;
  {
    std::lock_guard lock(mutex_);
    const auto now = steady_clock::now();
    // A list counts only for the connection that gave it; a new connection is asked again.
    if (tools_ && listedBy_ == connection && !toolsStale_ && now < listExpires_) return tools_;
    // After a failed listing the last problem is repeated until list_.at, without asking the
    // server.
    if (now < list_.at) return std::unexpected(problem_);
  }
  // Cleared before the request: a mark set while the answer is under way then survives, and the
  // next call lists again.
  toolsStale_ = false;
  constexpr std::uint32_t longest = 60'000;
  const Patience patience{.quietMs = longest, .overallMs = longest};
  const auto list = connection->listTools(patience, cancel);
  if (!list && cancel.cancelled()) return std::unexpected("");
  if (!list) {
    std::lock_guard lock(mutex_);
    list_.failed();
    problem_ = list.error();
    return std::unexpected(list.error());
  }
  auto tools = std::make_shared<const McpToolList>(readTools(list->tools));
  std::lock_guard lock(mutex_);
  list_ = {};
  problem_.clear();
  leftOut_ = list->tools.size() - tools->size();
  tools_ = std::move(tools);
  listedBy_ = connection;
  listExpires_ = list->validFor ? steady_clock::now() + *list->validFor : Time::max();
  return tools_;
}

bool Server::beginLoading() {
  std::lock_guard lock(mutex_);
  if (!loading_ && !stopped_) {
    loader_ = native::tryThread([this] {
      (void)tools(end_.token());
      // beginLoading() holds mutex_ until it has set loading_, so even a quick loader clears it
      // only afterwards.
      std::lock_guard done(mutex_);
      loading_ = slow_ = false;
      changed_.notify_all();
    });
    loading_ = loader_.joinable();
  }
  // Tells whether waiting is worthwhile: not once a wait has run out on this load, nor while
  // failures are counted.
  return loading_ && !slow_ && start_.failures == 0 && list_.failures == 0;
}

void Server::awaitLoading(Time end, const CancelToken& cancel) {
  std::unique_lock lock(mutex_);
  while (loading_ && steady_clock::now() < end && !cancel.cancelled())
    changed_.wait_for(lock, milliseconds(50));
  // A cancelled wait says nothing about the server's speed, so only one that ran out marks it
  // slow.
  slow_ = loading_ && !cancel.cancelled();
}

McpToolList Server::readTools(const std::vector<json::Value>& entries) {
  McpToolList tools;
  tools.reserve(entries.size());
  for (const json::Value& entry : entries) {
    auto tool = mcp_tools::readTool(entry);
    auto name = tool ? session_.names.assign(config_.name, tool->name) : fail(tool.error());
    if (!name) {
      log::trace("mcp", "event=tool_left_out server={} tool={} error={}", config_.name,
                 json::textMember(entry, "name"), errorName(name.error()));
      continue;
    }
    tool->modelName = std::move(*name);
    tools.push_back(std::move(*tool));
  }
  return tools;
}

std::shared_ptr<const McpToolList> Server::knownTools() const {
  std::lock_guard lock(mutex_);
  return tools_;
}

}  // namespace tarv::mcp
