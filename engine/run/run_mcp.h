// The MCP servers of a run, as its toolbox reaches them.
#pragma once

#include <list>
#include <set>

#include "engine/mcp/manager.h"
#include "engine/mcp/questions.h"
#include "engine/mcp/sign_in/login_keeper.h"
#include "engine/mods/installed.h"
#include "engine/run/run_base.h"
#include "engine/tools/toolbox_host.h"

namespace tarv {

class RunMcp final : public McpToolbox {
 public:
  // Whether the permission rules leave any use of the tool. All lent.
  using Allowed = std::function<bool(std::string_view modelName)>;
  // Has no servers until the configuration is read.
  RunMcp(const RunBase& base, std::vector<McpServerConfig> requested, McpQuestions* questions,
         Allowed allowed);

  // Which servers the user and the project have now, besides those that the client has requested.
  void readConfiguration();

  McpManager& manager() { return manager_; }
  // For the servers of a subagent that is left only some of them.
  const std::vector<McpServerConfig>& requested() const { return requested_; }
  McpQuestions* questions() const { return questions_; }
  // A tool that a server has listed before; starts none.
  std::optional<McpManager::Found> known(std::string_view modelName) const;
  // "Everything to echo", of such a tool.
  std::optional<std::string> titleOf(std::string_view modelName) const;

  // Why there is no tool of this name, when a single server could have it and is of no use; else empty.
  std::string whyMissing(std::string_view name) const;

  std::vector<std::string> servers() const override;
  Result<std::string> search(const Search& search, const ToolContext& context) override;
  Result<std::optional<Tool>> find(std::string_view name, const ToolContext& context) override;
  bool mayOpen(std::string_view name) override { return allowed_(name); }
  Result<std::optional<ToolOutput>> run(std::string_view name, std::string_view arguments,
                                        ToolContext& context) override;

  // The tools of servers whose client wants them before the model at all times, as many as the user's limit
  // allows. Starts these servers; those that take long come with a later turn.
  struct AlwaysOffered {
    std::vector<ToolDef> tools;
    std::vector<std::string> notices;  // what is missing, and why
  };
  AlwaysOffered alwaysOffered(const CancelToken& cancel);

 private:
  static std::string trouble(const mcp::Server& server);
  Result<std::string> answer(const McpManager::Found& tool, const json::Value& params,
                             const ToolContext& context, const CancelToken& withdrawn);

  const RunBase& base_;
  const std::vector<McpServerConfig> requested_;
  McpQuestions* const questions_;
  const Allowed allowed_;
  struct Offered {
    McpTool tool;
    json::Value schema;
    ToolText text;
  };
  std::mutex mutex_;
  std::list<Offered> offered_;  // what the rows point to; stays as long as this
  std::set<std::string> told_;
  McpLoginKeeper logins_;
  std::shared_ptr<const mods::PinnedSet> mods_;  // whose programs run
  McpManager manager_;
};

}  // namespace tarv
