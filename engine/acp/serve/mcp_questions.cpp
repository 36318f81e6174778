#include "engine/acp/serve/mcp_questions.h"

#include "engine/mcp/elicitation/dialog.h"

namespace tarv {
namespace {

constexpr auto longestWait = std::chrono::minutes(10);
constexpr int mostTries = 3;  // until the answers fit the form

}  // namespace

Result<std::string> ClientQuestions::ask(const McpQuestion& question, const CancelToken& cancel) {
  using Mode = Elicitation::Mode;
  if (!question.isAddress) TRY(mcp_elicit::readForm(*question.params.find("requestedSchema")));
  const Elicitation asked{.mode = question.isAddress ? Mode::url : Mode::form,
                          .server = question.server,
                          .toolCallId = question.toolCallId,
                          .message = question.message,
                          .params = question.params,
                          .url = question.url,
                          .host = question.host,
                          .id = question.id};
  const CallControl control{.deadline = std::chrono::steady_clock::now() + longestWait, .cancel = cancel};
  for (int tries = 0; tries < mostTries; ++tries) {
    const std::string answer = TRY(elicitations_.ask(asked, control));
    if (question.isAddress || mcp_elicit::checkAnswer(question, *json::parse(answer))) return answer;
  }
  return fail(Error::RetryLimitExceeded);
}

}  // namespace tarv
