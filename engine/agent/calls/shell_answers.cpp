/*
 * Picks single facts out of a shell call's JSON answer, its arguments or the record kept of a
 * command. Most of the functions go through readWith, which parses only where the quoted member
 * name occurs. Text that does not parse or lacks the member ends in a neutral value: nullopt,
 * false, 0, an empty string or, for newOutput, the answer itself. No state is kept, so the order
 * of calls does not matter.
 */
#include "engine/agent/calls/shell_answers.h"

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_arguments.h"

namespace tarv::shellAnswers {
namespace {

using json::textMember;

// Members of an answer are looked for only where their name occurs: answers may be long.
std::optional<json::Value> readWith(std::string_view name, std::string_view text) {
  // A hit may be a nested member or a mere value, so callers still look the member up after
  // parsing.
  return text.contains(name) ? json::parseObject(text) : std::nullopt;
}

std::optional<json::Value> argumentsOf(const ToolCall& call) {
  return call.name == "shell" ? conversation::readArguments(call.arguments) : std::nullopt;
}

}  // namespace

std::string errorCode(std::string_view answer) {
  const auto body = readWith("\"error\"", answer);
  const json::Value* error = body ? body->find("error") : nullptr;
  return std::string(error ? textMember(*error, "code") : "");
}

bool startedAndRuns(const ToolCall& call, std::string_view answer) {
  const auto body = readWith("\"running\"", answer);
  const auto arguments = body ? argumentsOf(call) : std::nullopt;
  // Arguments are read only when there is a body, so this one test covers both before *body is
  // used.
  if (!arguments || textMember(*body, "state") != "running") return false;
  const std::string_view action = textMember(*arguments, "action");
  return action.empty() || action == "run";
}

bool onlyWaits(const ToolCall& call) {
  const auto arguments = argumentsOf(call);
  return arguments && textMember(*arguments, "action") == "interact" &&
         textMember(*arguments, "chars").empty();
}

std::string newOutput(std::string_view answer) {
  const auto body = readWith("\"output_delta\"", answer);
  const std::string* output = body ? json::stringMember(*body, "output_delta") : nullptr;
  // An output_delta that is present but empty gives an empty string, not the whole answer.
  return output ? *output : std::string(answer);
}

std::uint64_t duration(std::string_view answer) {
  const auto body = readWith("\"duration_ms\"", answer);
  const json::Value* time = body ? body->find("duration_ms") : nullptr;
  return time ? time->unsignedInteger().value_or(0) : 0;
}

std::string notice(std::string_view answer) {
  const auto body = readWith("\"notice\"", answer);
  const std::string_view whole = body ? textMember(*body, "notice") : "";
  std::string kept;
  for (std::string_view lines = whole; !lines.empty();) {
    const std::string_view line = text::next(lines, '\n');
    if (line.empty() || line.starts_with("shell snapshot unavailable ")) continue;
    kept.append(kept.empty() ? "" : "\n").append(line);
  }
  return kept;
}

std::string logFile(std::string_view commandRecord) {
  const auto record = readWith("\"output_file\"", commandRecord);
  const std::string_view kind = record ? textMember(*record, "kind") : "";
  if (kind != "command" && kind != "foreground") return {};
  const std::string_view path = textMember(*record, "output_file");
  // Without a slash rfind gives npos, and npos + 1 wraps to 0: the whole path is then the name.
  const std::string_view name = path.substr(path.rfind('/') + 1);
  // "/tmp/tarv-command-7.log" gives "tarv-command-7.log"; "tarv-command-7.stdout.log" also ends in
  // ".log" and has to be ruled out by itself.
  const bool log = name.starts_with("tarv-command-") && name.ends_with(".log") &&
                   !name.ends_with(".stdout.log") && !name.ends_with(".stderr.log");
  return log ? std::string(name) : "";
}

std::optional<std::size_t> countRequestProblems(std::string_view answer) {
  if (!answer.contains("\"invalid_")) return std::nullopt;  // most answers, and long ones
  const auto body = json::parse(answer);
  const json::Value* error = body ? body->find("error") : nullptr;
  const std::string* code = error ? json::stringMember(*error, "code") : nullptr;
  if (!code) return std::nullopt;
  const auto list = [&](std::string_view name) {
    const json::Value* value = error->find(name);
    return value ? value->array() : nullptr;
  };
  if (*code == "invalid_action_fields") {
    const json::Array* fields = json::stringMember(*error, "action") ? list("invalid_fields") : nullptr;
    // An empty list gives 0, which still counts as a refusal for callers that test only whether
    // there is a value.
    return fields ? std::optional(fields->size()) : std::nullopt;
  }
  const json::Value* executed = error->find("executed");
  const json::Array* problems = list("problems");
  // A member "executed" that is no boolean differs from false as well, so only an explicit false
  // passes.
  if (*code != "invalid_shell_request" || !executed || executed->boolean() != false || !problems ||
      problems->empty() ||
      !std::ranges::all_of(*problems, [](const json::Value& one) { return one.string(); }))
    return std::nullopt;
  return problems->size();
}

}  // namespace tarv::shellAnswers
