/*
 * Turns a tool call and its output into what scripts read: the entry in the result and the start
 * and end events. Where the target or the entry is built, a wrapped call is unwrapped first.
 * Arguments are parsed, masked string by string, cut and written again as JSON; plain output is
 * masked and cut without parsing. Arguments or records that can't be read give an empty or missing
 * field and don't fail the call.
 */
#include "engine/commands/ask_tool_record.h"

#include <fmt/format.h>

#include "engine/base/secrets/redact.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/shell/shell_fields.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/subagent_titles.h"
#include "engine/tools/tool_paths.h"
#include "engine/tools/toolbox.h"

namespace tarv::ask {
namespace {

constexpr std::size_t longestTarget = 120;
constexpr std::size_t longestText = 4096;
constexpr std::size_t longestQuestion = 256;
// Limits how deep JSON may nest, and with it the recursion of changeTexts.
constexpr std::size_t deepest = 64;

// Where a value ends that begins at `start`, behind this quote if there is one.
std::size_t endOfValue(std::string_view text, std::size_t start, std::string_view quote) {
  // A bare value ends at a blank, quote, comma, semicolon, backslash or closing bracket: `qwerty,
  // x` gives `qwerty`.
  if (quote.empty()) return std::min(text.find_first_of(" \t\r\n\"',;\\]}", start), text.size());
  // Behind a plain quote one backslash escapes, and 2 characters are skipped. Behind \" , as in
  // JSON held in a string, an inner quote reads \\\" with two backslashes before its own, so 4 are
  // skipped.
  const std::string_view escape = std::string_view("\\\\").substr(0, quote.size());
  std::size_t at = start;
  // A newline ends the value too, so a missing closing quote masks no further than its line.
  while (at < text.size() && text[at] != '\n' && !text.substr(at).starts_with(quote))
    at += text.substr(at).starts_with(escape) ? 2 * escape.size() : 1;
  return std::min(at, text.size());
}

// As settings files and logs have them: api_key: x, token = "x". Counts of tokens are no secrets.
std::string maskAssignments(std::string_view text) {
  constexpr std::string_view masked = "[redacted]";
  std::string out;
  std::size_t done = 0;
  for (std::size_t at = text.find_first_of("=:"); at < text.size(); at = text.find_first_of("=:", at + 1)) {
    // Begins at `done`, so a name can't reach back into a value that is already masked.
    std::string_view name = text.substr(done, at - done);
    name = name.substr(0, name.find_last_not_of(" \t") + 1);
    const auto isNamePart = [](char c) { return text::isWordChar(c) || c == '-' || c == '.'; };
    name = name.substr(static_cast<std::size_t>(
        std::ranges::find_if_not(name.rbegin(), name.rend(), isNamePart).base() - name.begin()));
    std::size_t start = text.find_first_not_of(" \t", at + 1);
    if (start == text.npos) break;
    if (!redact::isSecretName(name)) continue;
    const std::string_view rest = text.substr(start);
    const std::size_t quoted = rest.starts_with("\\\"") ? 2 : rest[0] == '"' || rest[0] == '\'' ? 1 : 0;
    start += quoted;
    const std::size_t end = endOfValue(text, start, rest.substr(0, quoted));
    const std::string_view value = text.substr(start, end - start);
    // Spares a number such as the 55 of `max_tokens: 55`; with any other character the value is no
    // count.
    const bool isCount = name.size() >= 6 && text::equalsIgnoreCase(name.substr(name.size() - 6), "tokens") &&
                         value.find_first_not_of("0123456789") == value.npos;
    // A second pass must not change the text. The bare value of `token: [redacted]` ends before
    // the bracket, so without this check it would become `[redacted]]`.
    if (value.empty() || isCount || text::equalsIgnoreCase(text.substr(start, masked.size()), masked))
      continue;
    // The opening quote is copied and the closing one stays, as `end` stands on it: `'q'` becomes
    // `'[redacted]'`.
    out.append(text, done, start - done).append(masked);
    done = end;
    // The search goes on at `end`, so a sign inside the value is not taken for another assignment.
    at = end - 1;
  }
  return out.append(text, done);
}

std::optional<json::Value> readObject(std::string_view text) {
  return json::parseObject(text, deepest);
}

// Changes strings at each depth in place; member names, numbers and booleans stay.
void changeTexts(json::Value& value, const auto& change) {
  if (std::string* text = value.string()) {
    change(*text);
  } else if (json::Array* items = value.array()) {
    for (json::Value& item : *items) changeTexts(item, change);
  } else if (json::Object* members = value.object()) {
    for (json::Member& member : *members) changeTexts(member.value, change);
  }
}

void maskText(std::string& text) {
  text = maskAssignments(text);
}

void shortenText(std::string& text) {
  // Masks first, as a cut could leave part of a secret that is no longer recognized. The bytes
  // counted as missing are those of the masked text.
  maskText(text);
  const std::size_t kept = utf8::prefix(text, longestText).size();
  if (kept < text.size()) text = fmt::format("{}…[{} more bytes]", text.substr(0, kept), text.size() - kept);
}

// What a command's record says, masked.
std::string recordText(std::string_view record) {
  // The first masking works on the raw text, the second on each parsed string. A record that is no
  // object after the first gives an empty text.
  auto value = readObject(redact::redactSecrets(record));
  if (!value) return {};
  changeTexts(*value, maskText);
  return json::toText(*value);
}

AskToolCall::Result previewOf(const std::string& output) {
  const std::string masked = text::toValidUtf8(maskAssignments(redact::redactSecrets(output)));
  const std::string_view kept = utf8::prefix(masked, longestText);
  // The size is that of the raw output, while the flag compares masked lengths: output that shrank
  // by masking alone is not marked as cut.
  return {std::string(kept), output.size(), kept.size() < masked.size()};
}

std::string firstQuestion(const json::Value& arguments) {
  const json::Value* questions = arguments.find("questions");
  // Must outlive the pointers below, which lead into it when the questions came as a string of
  // JSON.
  std::optional<json::Value> parsed;
  if (questions && questions->string()) {
    if (auto value = json::parse(*questions->string(), deepest)) parsed = std::move(*value);
    questions = parsed ? &*parsed : nullptr;
  }
  const json::Array* list = questions ? questions->array() : nullptr;
  const std::string* question =
      list && !list->empty() ? json::stringMember(list->front(), "question") : nullptr;
  return question ? std::string(utf8::prefix(text::trim(*question), longestQuestion)) : "";
}

// What ended a command, by its record.
std::string_view commandFailure(const json::Value& record) {
  const auto isSet = [&](std::string_view name) {
    const json::Value* value = record.find(name);
    return value && value->boolean() == true;
  };
  // The first match wins: a record with both timed_out and a signal is reported as timeout.
  if (isSet("termination_indeterminate")) return "termination_indeterminate";
  if (isSet("output_incomplete")) return "output_incomplete";
  if (isSet("timed_out")) return "timeout";
  if (const json::Value* signal = record.find("signal"); signal && !signal->isNull()) return "signal";
  const json::Value* code = record.find("exit_code");
  return code && code->integer().value_or(0) != 0 ? "nonzero_exit" : "command_failed";
}

// The tool's own word for its failure.
std::optional<std::string> toolFailure(std::string_view output) {
  const auto parsed = readObject(output);
  const json::Value* error = parsed ? parsed->find("error") : nullptr;
  const std::string* tool = error ? json::stringMember(*error, "tool") : nullptr;
  const std::string* code = error ? json::stringMember(*error, "code") : nullptr;
  const bool told = tool && *tool == "shell" && code && text::isName(*code, 64);
  // Output may be any text, so a code counts only if the error names the shell tool and the code
  // passes isName; the caller has a general word for the rest.
  return told ? std::optional(*code) : std::nullopt;
}

void explainShellFailure(AskToolCall& call, const ToolOutput& output, ToolOutcome outcome) {
  // A denial comes first, so it is reported as rejected whatever the output or the record says.
  if (outcome == ToolOutcome::denied) {
    call.errorCategory = call.errorCode = "rejected";
  } else if (const auto record = readObject(output.commandRecord)) {
    call.errorCategory = "command_failed";
    call.errorCode = commandFailure(*record);
  } else {
    call.errorCategory = "tool_failed";
    call.errorCode = toolFailure(output.text).value_or("tool_failed");
  }
}

}  // namespace

std::string callTarget(std::span<const ToolDef> tools, const ToolCall& call, std::string_view workspace) {
  const ToolCall inner = toolbox::unwrapRunCall(call);
  auto arguments = readObject(inner.arguments);
  if (arguments) arguments = conversation::unwrapRequestArgs(std::move(*arguments));
  const ToolDef* tool = ToolDef::find(tools, inner.name);
  if (!arguments || !tool) return {};
  std::string target;
  if (tool->webSearch) {
    target = tools::describeWebSearch(*arguments);
  } else if (tool->kind == ToolKind::subagent) {
    const auto summary = agentsTool::summarizeCall(inner, {agentsTool::CallOutcome::State::working});
    if (summary) target = summary->text;
  } else if (tool->kind == ToolKind::command || tool->kind == ToolKind::plainCommand) {
    target = tools::normalizeWorkingDirPrefix(
        tools::callSummary(SummaryField::command, *arguments).value_or(""), workspace);
  } else {
    target = tools::callTitle(tool->summaryField, *arguments).value_or("");
    if (tool->summaryField == SummaryField::path) target = toolPaths::displayPath(workspace, target);
  }
  return redact::shortened(target, longestTarget);
}

std::optional<std::string> argumentsPreview(const ToolCall& call) {
  auto arguments = readObject(call.arguments);
  if (!arguments) return std::nullopt;
  // Parsed a second time because the redaction returns text. The first parse turns away what was
  // no object before it.
  arguments = readObject(redact::redactToolArguments(call.name, call.arguments));
  if (!arguments) return std::nullopt;
  changeTexts(*arguments, shortenText);
  return json::toText(*arguments);
}

AskToolCall recordCall(const ToolCall& call, const ToolOutput& output, ToolOutcome outcome) {
  // The name comes from the inner call and the id from the outer one, by which scripts can match
  // this entry with the events.
  const ToolCall inner = toolbox::unwrapRunCall(call);
  AskToolCall record{.name = inner.name,
                     .failed = outcome != ToolOutcome::completed,
                     .callId = call.id,
                     .arguments = argumentsPreview(inner),
                     .result = previewOf(output.text),
                     .commandRecord = recordText(output.commandRecord)};
  auto arguments = readObject(inner.arguments);
  if (arguments) arguments = conversation::unwrapRequestArgs(std::move(*arguments));
  if (inner.name == "shell") {
    const auto action = arguments ? shell::readAction(arguments->find("action")) : std::nullopt;
    if (action) record.action = shell::actionWords[static_cast<std::size_t>(*action)];
    if (record.failed) explainShellFailure(record, output, outcome);
  } else if (inner.name == "ask_user_question" && arguments) {
    record.question = firstQuestion(*arguments);
  }
  return record;
}

std::string writeToolStart(const ToolCall& call, std::string_view target, std::int64_t startedAtMs) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("type", "tool_start").member("call_id", call.id).member("name", call.name);
  // Written raw because the preview is JSON already; arguments that are no object become null.
  out.member("target", target).key("arguments").raw(argumentsPreview(call).value_or("null"));
  writeTime(out, "started_at", startedAtMs);
  out.endObject();
  return line += '\n';
}

std::string writeToolEnd(const ToolCall& call, ToolOutcome outcome, std::string_view reason,
                         std::int64_t startedAtMs, std::int64_t endedAtMs) {
  // Indexed by the outcome's number, so the order must be that of ToolOutcome.
  constexpr std::string_view words[] = {"completed", "denied", "cancelled", "failed", "deferred"};
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("type", "tool_end").member("call_id", call.id).member("name", call.name);
  out.member("status", words[static_cast<std::size_t>(outcome)]);
  if (outcome != ToolOutcome::completed && !reason.empty())
    out.member("error", utf8::prefix(redact::redactSecrets(reason), longestText));
  writeTime(out, "ended_at", endedAtMs);
  writeDuration(out, startedAtMs, endedAtMs);
  out.endObject();
  return line += '\n';
}

}  // namespace tarv::ask
