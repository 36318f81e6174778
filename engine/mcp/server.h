// One configured MCP server of a session: started when somebody needs it, started again after it has failed,
// stopped when nobody has needed it for long. Any thread may call.
#pragma once

#include "engine/mcp/authorizer.h"
#include "engine/mcp/client/connection.h"
#include "engine/mcp/launch.h"
#include "engine/mcp/tools/tool.h"

namespace tarv {

using McpToolList = std::vector<McpTool>;

namespace mcp {

using ShareProgram = std::function<Result<std::unique_ptr<Channel>>(const Command&, Inbox&)>;

class Server {
 public:
  struct Session {  // the same for all servers of one; outlives them
    Surroundings surroundings;
    std::string capabilities;  // JSON text
    McpAuthorizer* authorizer = nullptr;
    mcp_tools::ToolNames& names;
    std::function<void(std::string_view server, std::string_view elicitationId)> addressDone;
    std::function<void(std::string_view server)> toolsChanged = {};
    // The way to a program that runs once for all sessions. Empty, or an error: each session runs its own.
    ShareProgram share = {};
  };
  Server(McpServerConfig config, Session& session);

  const McpServerConfig& config() const { return config_; }
  McpServerStatus status() const;

  // Starts the server if need be. Without tools: why, as a clause; empty after a cancel.
  std::expected<std::shared_ptr<const McpToolList>, std::string> tools(const CancelToken& cancel);
  // The same on a thread of its own. False when it isn't worth waiting for: it has failed before, or somebody
  // has waited long enough.
  bool beginLoading();
  void awaitLoading(std::chrono::steady_clock::time_point end, const CancelToken& cancel);
  // Those of the last list, without asking anybody; null when there was none yet.
  std::shared_ptr<const McpToolList> knownTools() const;
  std::string instructions() const;

  // ServerFull: it already runs as many calls as it takes.
  Result<CallEnd> call(const McpTool& tool, std::string_view arguments, const CallWatch& watch,
                       const CancelToken& cancel);

  // Ends it when it was not needed since then.
  void stopIfIdle(std::chrono::steady_clock::time_point since);
  void beginStop();
  void waitStopped(std::chrono::steady_clock::time_point deadline);

 private:
  using Time = std::chrono::steady_clock::time_point;
  using Started = std::expected<std::shared_ptr<Connection>, Connection::StartProblem>;
  // After each failure in a row the next try waits longer.
  struct Retry {
    std::uint32_t failures = 0;
    Time at;
    void failed();
  };

  // The connection that runs, or a new one.
  Started connect(const CancelToken& cancel);
  Started start(const CancelToken& cancel);
  Result<std::unique_ptr<Channel>> openChannel(Inbox& inbox);
  std::shared_ptr<Connection> running() const;  // mutex_ held
  std::string describeFailure(const Connection::StartProblem& problem, Connection& connection) const;
  McpToolList readTools(const std::vector<json::Value>& entries);

  const McpServerConfig config_;
  Session& session_;
  const std::optional<HeldBack> held_;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::shared_ptr<Connection> connection_;  // the last one; it may have ended
  bool starting_ = false;
  bool stopped_ = false;
  bool greetOlderWay_ = false;  // it dies when it is greeted in the newer one
  Retry start_, list_;
  std::string problem_;  // of the last start, or the last list
  bool needsLogin_ = false;
  std::size_t calls_ = 0;
  Time lastUsed_;
  std::shared_ptr<const McpToolList> tools_;
  std::shared_ptr<Connection> listedBy_;  // the connection that gave them
  Time listExpires_;
  std::atomic<bool> toolsStale_ = false;
  std::size_t leftOut_ = 0;
  std::timed_mutex listing_;             // one list at a time
  bool loading_ = false, slow_ = false;  // on the loader; and nobody waits for it any more
  CancelSource end_;
  std::jthread loader_;  // last: it uses the rest
};

}  // namespace mcp
}  // namespace tarv
