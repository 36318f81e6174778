// Puts the questions of the agent and of MCP servers to the person at the terminal.
#pragma once

#include "engine/base/system/output.h"
#include "engine/conversation/question.h"
#include "engine/mcp/elicitation/screen.h"
#include "engine/mcp/questions.h"

namespace tarv {

class TerminalQuestions final : public McpQuestions, private mcp_elicit::Screen {
 public:
  explicit TerminalQuestions(output::Sink& screen) : screen_(screen) {}

  bool takesForms() const override;
  bool takesAddresses() const override { return takesForms(); }
  Result<std::string> ask(const McpQuestion& question, const CancelToken& cancel) override;
  // An empty line cancels. Errors: Cancelled, TerminalHungUp, McpInputTimedOut.
  Result<AskAnswers> ask(const std::vector<AskQuestion>& questions, const CancelToken& cancel);

 private:
  Result<std::optional<mcp_elicit::Reply>> ask(const std::string& prompt,
                                               const std::vector<mcp_elicit::Option>& options,
                                               const CancelToken& cancel) override;
  bool openBrowser(const std::string& url) override;

  output::Sink& screen_;
  std::mutex asking_;  // one question at a time, whichever call it belongs to
};

}  // namespace tarv
