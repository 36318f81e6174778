/*
 * Puts two kinds of question to the user through one JSON-RPC request, session/request_permission:
 * whether a tool call may run, and the agent's own questions with answers to pick from. Both
 * functions write the parameters with a JsonWriter, wait in server.requests.ask() and read the
 * reply through chosen(). Both need an open session in the server. An error of ask() goes straight
 * to the caller, while a reply that selects nothing is no error: it refuses the call, or ends the
 * questions without answers.
 */
#include "engine/acp/serve/user_questions.h"

#include <fmt/format.h>

#include "engine/acp/updates/update_texts.h"

namespace tarv::acp {
namespace {

using json::JsonWriter;

constexpr std::string_view method = "session/request_permission";

void writeOption(JsonWriter& out, std::string_view id, std::string_view name, std::string_view kind) {
  out.beginObject().member("optionId", id).member("name", name).member("kind", kind).endObject();
}

// The call as its card shows it, with what is asked about it.
json::Value describe(const ApprovalRequest& request, const ToolCall& call, ToolViewer& viewer) {
  // Rendered as an update and parsed back, so the request shows the call as the updates do. Should
  // the text not parse, an empty json::Value takes its place.
  json::Value card =
      json::parse(updates::toolCall(viewer.view(call, nullptr, request.title))).value_or(json::Value());
  card.remove("sessionUpdate");
  card.remove("_meta");
  json::Array content;
  for (const std::string& each : {request.body, request.explanation}) {
    // The second text brings its own paragraph break, but only if the first is there: body "A" and
    // explanation "B" give "A" and "\n\nB", an empty body gives just "B".
    const json::Object text{{"type", "text"}, {"text", content.empty() ? each : "\n\n" + each}};
    if (!each.empty()) content.push_back(json::Object{{"type", "content"}, {"content", text}});
  }
  if (!content.empty()) card.set("content", std::move(content));
  return card;
}

// The option that the user chose; nothing when they chose none.
std::optional<std::string> chosen(const std::optional<json::Value>& answer) {
  const json::Value* outcome = answer ? answer->find("outcome") : nullptr;
  // The reply nests the name: {"outcome": {"outcome": "selected", "optionId": "q1"}}. Any other
  // shape counts as no choice.
  if (!outcome || json::textMember(*outcome, "outcome") != "selected") return std::nullopt;
  const std::string* id = json::stringMember(*outcome, "optionId");
  return id ? std::optional(*id) : std::nullopt;
}

// "q2" is the third label; what follows "__text__:" are the user's own words.
std::string answerText(const AskQuestion& question, const std::string& id) {
  constexpr std::string_view ownWords = "__text__:";
  // Tested before the labels: a user who types "q0" arrives as "__text__:q0" and isn't taken for
  // the first label.
  if (id.starts_with(ownWords)) return id.substr(ownWords.size());
  for (std::size_t at = 0; at < question.options.size(); ++at) {
    if (id == fmt::format("q{}", at)) return question.options[at].label;
  }
  // An id that fits no option, such as "q7" among three, becomes the answer as it stands.
  return id;
}

}  // namespace

Result<ApprovalDecision> requestPermission(AcpServer& server, const ApprovalRequest& request,
                                           const ToolCall& call, std::span<const ToolDef> tools,
                                           const CancelToken& cancel) {
  ToolViewer viewer({.tools = tools, .workspace = server.session->settings.workspace});
  std::string params;
  JsonWriter out(params);
  out.beginObject().member("sessionId", server.session->id());
  out.member("toolCall", describe(request, call, viewer)).key("options").beginArray();
  writeOption(out, "allow_once", "Allow once", "allow_once");
  writeOption(out, "allow_always", "Allow for this session", "allow_always");
  writeOption(out, "reject_once", "Reject", "reject_once");
  out.endArray().endObject();

  const auto id = chosen(TRY(server.requests.ask(method, params, cancel)));
  // Just these two ids let the call run. A rejection, no choice and an unknown id all end in the
  // refusal below.
  if (id == "allow_once") return ApprovalDecision{.answer = ApprovalAnswer::once};
  if (id == "allow_always") return ApprovalDecision{.answer = ApprovalAnswer::session};
  return ApprovalDecision{.answer = ApprovalAnswer::refused};
}

Result<AskAnswers> askQuestions(AcpServer& server, const std::vector<AskQuestion>& questions,
                                const CancelToken& cancel) {
  // Shared by all calls in the process, so no two questions get the same toolCallId: the first two
  // are "question-1-0" and "question-2-1".
  static std::atomic<std::uint64_t> asked = 0;
  std::vector<std::string> answers;
  for (const AskQuestion& question : questions) {
    std::string params;
    JsonWriter out(params);
    out.beginObject().member("sessionId", server.session->id()).key("toolCall").beginObject();
    out.member("toolCallId", fmt::format("question-{}-{}", ++asked, answers.size()));
    out.member("title", question.text).member("kind", "other").member("status", "pending");
    out.key("_meta").beginObject().key("tarv").beginObject().member("question", true);
    out.member("index", answers.size()).member("count", questions.size());
    out.endObject().endObject().endObject().key("options").beginArray();
    // The kind is the same for every answer; the id alone tells them apart, and answerText() turns
    // it back into the label.
    for (std::size_t at = 0; at < question.options.size(); ++at)
      writeOption(out, fmt::format("q{}", at), question.options[at].label, "allow_once");
    out.endArray().endObject();

    const auto id = chosen(TRY(server.requests.ask(method, params, cancel)));
    // One question left unanswered drops the answers already given.
    if (!id) return std::nullopt;
    answers.push_back(answerText(question, *id));
  }
  return answers;
}

}  // namespace tarv::acp
