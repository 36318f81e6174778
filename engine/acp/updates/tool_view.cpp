/*
 * Turns a tool call, and its result if there is one, into what the client shows: name, kind,
 * title, masked arguments and a short preview of the output. ToolViewer keeps one piece of state,
 * the labels of saved results. Viewing a call with a result files a label under each handle it
 * gave, and a later read of such a handle takes its title from there. Calls must therefore be
 * viewed in the order they were made. The free functions keep no state.
 */
#include "engine/acp/updates/tool_view.h"

#include "engine/base/secrets/redact.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/error_body.h"
#include "engine/conversation/tool_arguments.h"
#include "engine/tools/call_titles.h"
#include "engine/tools/result_handles.h"
#include "engine/tools/toolbox.h"

namespace tarv::acp {
namespace {

// Counted in bytes, not characters; cuts go back to the last whole character.
constexpr std::size_t previewBytes = 200;

// The saved result that a call reads.
std::optional<resultHandles::Handle> handleOf(const ToolCall& call) {
  // Calls of other tools give no handle, even if they have an argument of that name.
  const auto arguments =
      call.name == "read_tool_result" ? conversation::readArguments(call.arguments) : std::nullopt;
  const std::string* written = arguments ? json::stringMember(*arguments, "handle") : nullptr;
  return written ? resultHandles::parse(*written) : std::nullopt;
}

// The check comes after the masking, because the masked text is what goes out and it must still be
// JSON. Arguments that fail it are left out whole, and the trace tells just their size, not their
// content.
std::optional<std::string> maskedInput(const ToolCall& call) {
  std::string text = redact::redactToolArguments(call.name, call.arguments);
  if (json::parse(text)) return text;
  log::trace("acp", "event=raw_input_left_out call={} bytes={}", call.id, call.arguments.size());
  return std::nullopt;
}

// Judges the whole output before any cut, so one bad byte far behind the preview still replaces
// all of it with the note.
std::string textOrNote(std::string_view output) {
  if (utf8::isValid(output)) return std::string(output);
  log::trace("acp", "event=binary_output_left_out bytes={}", output.size());
  return "binary or non-utf8 tool output omitted";
}

// What a command has written since its last answer, with the notice on it. Nothing when the answer is none of
// the shell tool's.
std::optional<std::string> commandPreview(std::string_view answer) {
  const auto body = json::parseObject(answer);
  const std::string* output = body ? json::stringMember(*body, "output_delta") : nullptr;
  // Both members must be strings for the answer to count as the shell tool's. Otherwise the caller
  // treats it as plain text.
  if (!output || !json::stringMember(*body, "state")) return std::nullopt;
  const json::Value* cut = body->find("output_truncated");
  // Cut either here, for length, or earlier by the tool itself, which says so with a true
  // output_truncated.
  const bool truncated = output->size() > previewBytes || (cut && cut->boolean() == true);
  std::string text(json::textMember(*body, "notice"));
  if (!text.empty()) text += '\n';
  // The limit holds for the output alone; the notice before it and the mark after it come on top.
  // 300 letters become 200, a line break and the mark.
  const std::string_view kept = utf8::prefix(*output, previewBytes);
  text += kept;
  if (!truncated) return text;
  // Puts the mark on a line of its own without leaving an empty line when the output is empty or
  // already ends one.
  if (!kept.empty() && !kept.ends_with('\n')) text += '\n';
  return text += "... output truncated ...";
}

}  // namespace

// Hosted searches are asked first, as their names need not be in the table. A name found in
// neither place is `other`.
ToolCallKind toolKindOf(std::string_view name) {
  using enum ToolCallKind;
  static constexpr std::pair<std::string_view, ToolCallKind> kinds[] = {
      {"glob_files", read},     {"read_file", read},      {"file_outline", read}, {"json_query", read},
      {"git_history", read},    {"folder_tree", read},    {"diff_files", read},   {"grep_files", search},
      {"regex_search", search}, {"find_symbol", search},  {"web_search", search}, {"update_plan", think},
      {"web_fetch", fetch},     {"write_file", edit},     {"edit_file", edit},    {"shell", execute},
      {"terminal", execute},    {"run_command", execute},
  };
  if (tools::isHostedSearch(name)) return search;
  const auto found = std::ranges::find(kinds, name, [](const auto& kind) { return kind.first; });
  return found == std::end(kinds) ? other : found->second;
}

std::string_view shownToolName(std::string_view name) {
  return tools::isHostedSearch(name) ? "web_search" : name;
}

std::string outputPreview(std::string_view toolName, std::string_view output, bool failed) {
  if (toolName == "shell") {
    // An answer of another form, such as the plain text "Not executed", falls through to the
    // common path.
    if (auto text = commandPreview(output)) return std::move(*text);
  }
  std::string text = textOrNote(output);
  // A refusal is a JSON body that is passed on whole, since a cut at 200 bytes would leave it
  // unreadable. It counts just for a failed call: a tool that succeeds with the same text in its
  // output gets the usual cut.
  const bool refusal = failed && (conversation::parseErrorBody(text, "tool_permission_denied") ||
                                  conversation::parseErrorBody(text, "tool_review_held"));
  if (!refusal) text.resize(utf8::prefixLenAtBoundary(text, previewBytes));
  return text;
}

ToolCallView ToolViewer::view(const ToolCall& made, const ToolResult* result, std::string_view title) {
  // Name, title, kind and input are those of the unwrapped call, while the output below is read by
  // the name in `made`.
  const ToolCall call = toolbox::unwrapRunCall(made);
  const ToolDef* tool = ToolDef::find(setup_.tools, call.name);
  ToolCallView view{.id = call.id,
                    .name = std::string(shownToolName(call.name)),
                    .title = std::string(title),
                    .kind = toolKindOf(call.name),
                    .input = maskedInput(call),
                    .internal = tool && tool->internal};
  // The check for an empty function is needed: calling one throws.
  if (!tool && setup_.identity) view.mcp = setup_.identity(call.name);
  if (view.mcp) {
    // The identity's own title wins even over one the caller passed, and its tool name serves when
    // it has none.
    view.title = view.mcp->title.value_or(view.mcp->tool);
  } else if (title.empty()) {
    view.title = titleOf(call);
  }
  // Must come before remember(): a handle counts as unknown unless an earlier call gave it.
  if (const auto handle = handleOf(call); handle && !labels_.contains(handle->name))
    view.unknownHandle = handle->name;

  if (!result) return view;
  remember(call, *result);
  view.status = result->failed ? ToolCallStatus::failed : ToolCallStatus::completed;
  const std::string& output = result->displayOutput ? *result->displayOutput : result->output;
  // An empty output leaves content unset, so that the client gets no empty text block.
  if (!output.empty()) view.content = outputPreview(made.name, output, result->failed);
  view.file = result->file;
  return view;
}

std::string ToolViewer::titleOf(const ToolCall& call) const {
  if (const auto handle = handleOf(call)) {
    const auto source = labels_.find(handle->name);
    // The arguments can be read here, as handleOf has just found a handle in the same text. An
    // unknown source gives an empty label, and the title then has to do without it.
    const std::string about = resultHandles::readTitle(*conversation::readArguments(call.arguments),
                                                       source == labels_.end() ? "" : source->second);
    if (!about.empty())
      return redact::redactSecrets(tools::describeCall(setup_.tools, call, setup_.workspace, about));
  }
  // A tool outside the table has no description to build on, so its name is tried first.
  if (!ToolDef::find(setup_.tools, call.name)) {
    if (auto title = mcpTitles::titleFromToolName(call.name)) return std::move(*title);
  }
  // Titles quote arguments, so they are masked as the input is.
  return redact::redactSecrets(tools::describeCall(setup_.tools, call, setup_.workspace));
}

void ToolViewer::remember(const ToolCall& call, const ToolResult& result) {
  const std::string replay = result.replay ? result.replay->handle : "";
  // Most of the work is skipped for a result that saved nothing.
  if (result.outputHandle.empty() && result.imageHandle.empty() && replay.empty()) return;
  const std::string label = tools::callLabel(setup_.tools, call, setup_.workspace);
  if (label.empty()) return;
  for (const std::string& written : {result.outputHandle, result.imageHandle, replay}) {
    // One call may give up to three handles, all with the same label. Those that are empty or do
    // not parse are passed over, and a handle given again takes the newer label.
    if (const auto handle = resultHandles::parse(written)) labels_.insert_or_assign(handle->name, label);
  }
}

}  // namespace tarv::acp
