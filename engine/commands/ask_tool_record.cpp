#include "engine/commands/ask_tool_record.h"

#include <fmt/format.h>

#include "engine/base/display_text.h"
#include "engine/base/redact.h"
#include "engine/base/text.h"
#include "engine/base/utf8.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/shell/shell_fields.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/tool_paths.h"
#include "engine/tools/toolbox.h"

namespace tarv::ask {
namespace {

constexpr std::size_t longestTarget = 120;
constexpr std::size_t longestText = 4096;
constexpr std::size_t longestQuestion = 256;
constexpr std::size_t deepest = 64;

std::string_view cut(std::string_view text, std::size_t limit) {
  return text.substr(0, utf8::prefixLenAtBoundary(text, limit));
}

std::optional<json::Value> readObject(std::string_view text) {
  auto value = json::parse(text, deepest);
  return value && value->object() ? std::optional(std::move(*value)) : std::nullopt;
}

void shortenTexts(json::Value& value) {
  if (std::string* text = value.string()) {
    const std::size_t kept = cut(*text, longestText).size();
    if (kept < text->size())
      *text = fmt::format("{}…[{} more bytes]", text->substr(0, kept), text->size() - kept);
  } else if (json::Array* items = value.array()) {
    for (json::Value& item : *items) shortenTexts(item);
  } else if (json::Object* members = value.object()) {
    for (json::Member& member : *members) shortenTexts(member.value);
  }
}

AskToolCall::Result previewOf(const std::string& output) {
  const std::string masked = text::toValidUtf8(redact::redactSecrets(output));
  const std::string_view kept = cut(masked, longestText);
  return {std::string(kept), output.size(), kept.size() < masked.size()};
}

std::string firstQuestion(const json::Value& arguments) {
  const json::Value* questions = arguments.find("questions");
  std::optional<json::Value> parsed;
  if (questions && questions->string()) {
    if (auto value = json::parse(*questions->string(), deepest)) parsed = std::move(*value);
    questions = parsed ? &*parsed : nullptr;
  }
  const json::Array* list = questions ? questions->array() : nullptr;
  const std::string* question =
      list && !list->empty() ? json::stringMember(list->front(), "question") : nullptr;
  return question ? std::string(cut(text::trim(*question), longestQuestion)) : "";
}

// What ended a command, by its record.
std::string_view commandFailure(const json::Value& record) {
  const auto isSet = [&](std::string_view name) {
    const json::Value* value = record.find(name);
    return value && value->boolean() == true;
  };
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
  const auto fits = [](char c) { return text::isWordChar(c) || c == '-'; };
  if (!tool || *tool != "shell" || !code || code->empty() || code->size() > 64) return std::nullopt;
  return std::ranges::all_of(*code, fits) ? std::optional(*code) : std::nullopt;
}

void explainShellFailure(AskToolCall& call, const ToolOutput& output, ToolOutcome outcome) {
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
  if (arguments) arguments = tools::unwrapRequestArgs(std::move(*arguments));
  const ToolDef* tool = ToolDef::find(tools, inner.name);
  if (!arguments || !tool) return {};
  std::string target;
  if (tool->webSearch) {
    target = tools::describeWebSearch(*arguments);
  } else if (tool->kind == ToolKind::command || tool->kind == ToolKind::plainCommand) {
    target = tools::normalizeWorkingDirPrefix(
        tools::callSummary(SummaryField::command, *arguments).value_or(""), workspace);
  } else {
    target = tools::callTitle(tool->summaryField, *arguments).value_or("");
    if (tool->summaryField == SummaryField::path) target = toolPaths::displayPath(workspace, target);
  }
  return text::truncateWithEllipsis(redact::redactSecrets(target), longestTarget);
}

std::optional<std::string> argumentsPreview(const ToolCall& call) {
  auto arguments = readObject(call.arguments);
  if (!arguments) return std::nullopt;
  arguments = readObject(redact::redactToolArguments(call.name, call.arguments));
  if (!arguments) return std::nullopt;
  shortenTexts(*arguments);
  return json::toText(*arguments);
}

AskToolCall recordCall(const ToolCall& call, const ToolOutput& output, ToolOutcome outcome) {
  const ToolCall inner = toolbox::unwrapRunCall(call);
  AskToolCall record{.name = inner.name,
                     .failed = outcome != ToolOutcome::completed,
                     .callId = call.id,
                     .arguments = argumentsPreview(inner),
                     .result = previewOf(output.text),
                     .commandRecord = redact::redactSecrets(output.commandRecord)};
  auto arguments = readObject(inner.arguments);
  if (arguments) arguments = tools::unwrapRequestArgs(std::move(*arguments));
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
  out.member("target", target).key("arguments").raw(argumentsPreview(call).value_or("null"));
  writeTime(out, "started_at", startedAtMs);
  out.endObject();
  return line += '\n';
}

std::string writeToolEnd(const ToolCall& call, ToolOutcome outcome, std::string_view reason,
                         std::int64_t startedAtMs, std::int64_t endedAtMs) {
  constexpr std::string_view words[] = {"completed", "denied", "cancelled", "failed", "deferred"};
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("type", "tool_end").member("call_id", call.id).member("name", call.name);
  out.member("status", words[static_cast<std::size_t>(outcome)]);
  if (outcome != ToolOutcome::completed && !reason.empty())
    out.member("error", cut(redact::redactSecrets(reason), longestText));
  writeTime(out, "ended_at", endedAtMs);
  writeDuration(out, startedAtMs, endedAtMs);
  out.endObject();
  return line += '\n';
}

}  // namespace tarv::ask
