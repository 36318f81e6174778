#include "engine/acp/serve/mcp_questions.h"

namespace tarv {
namespace {

constexpr auto longestWait = std::chrono::minutes(10);

}  // namespace

Result<std::string> ClientQuestions::ask(const McpQuestion& question, const CancelToken& cancel) {
  using Mode = Elicitation::Mode;
  const Elicitation asked{.mode = question.isAddress ? Mode::url : Mode::form,
                          .server = question.server,
                          .toolCallId = question.toolCallId,
                          .message = question.message,
                          .params = question.params,
                          .url = question.url,
                          .host = question.host,
                          .id = question.id};
  return elicitations_.ask(asked,
                           {.deadline = std::chrono::steady_clock::now() + longestWait, .cancel = cancel});
}

}  // namespace tarv
