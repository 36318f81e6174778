#include "engine/tools/dispatch.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/conversation/tool_def.h"
#include "engine/tools/line_diff.h"
#include "engine/tools/mutation.h"
#include "engine/tools/read_registry.h"
#include "engine/tools/tool_paths.h"
#include "engine/tools/toolbox.h"

namespace tarv::tools {
namespace {

constexpr std::size_t maxDiffBytes = 4u << 20;

ToolRunResult refusal(std::string text) {
  return {.output = ToolOutput::failure(std::move(text)), .ran = false};
}

ToolRunResult rejected(const fileMutation::Rejection& rejection) {
  ToolRunResult result = refusal(rejection.text());
  result.displayText = rejection.shortText();
  return result;
}

bool mayWriteWithoutApproval(const ToolContext& context, const ApprovedTarget& target) {
  return !target.outsideWorkspace ||
         std::ranges::any_of(context.addedFolders, [&](const std::string& folder) {
           return paths::containsPath(folder, target.path);
         });
}

Shared<FilePresentation> presentation(const ToolContext& context, const PreparedFileMutation& mutation) {
  const std::string_view before = mutation.before ? std::string_view(*mutation.before) : "";
  const auto change = lineDiff::compute(before, mutation.after);
  FilePresentation file{.path = toolPaths::displayPath(context.workspaceRoot, mutation.target.path),
                        .edited = mutation.before.has_value(),
                        .lines = lineDiff::fold(change, maxDiffBytes),
                        .additions = change.additions,
                        .deletions = change.deletions};
  return file;
}

Result<ToolRunResult> changeFile(ToolContext& context, const ToolCall& call,
                                 const FileMutationRequest& request, const FileMutationAuthority& authority) {
  PreparedFileMutation* mutation = authority.approved;
  fileMutation::Prepared prepared;
  if (!mutation) {
    if (!authority.withoutApproval) return refusal("file mutation execution requires prepared approval");
    prepared = fileMutation::prepare(call, request, context.workspaceRoot, nullptr, true);
    if (!prepared && prepared.error().error != Error::None) return fail(prepared.error().error);
    if (!prepared) return refusal(std::move(prepared.error().text));
    mutation = prepared->get();
    if (!mayWriteWithoutApproval(context, mutation->target))
      return refusal("file mutation execution requires prepared approval");
    if (auto unseen = context.reads ? context.reads->refusal(*mutation) : std::nullopt)
      return refusal(std::move(*unseen));
  }
  const std::string path =
      text::truncateWithEllipsis(mutation->target.outsideWorkspace
                                     ? mutation->target.path
                                     : toolPaths::displayPath(context.workspaceRoot, mutation->target.path),
                                 4096);
  if (mutation->before == mutation->after) {
    auto verified = fileMutation::verify(call, *mutation);
    if (!verified) return rejected(verified.error());
    return ToolRunResult{.output = ToolOutput::success(fmt::format(
                             "No changes to {}; it already contains the requested content", path))};
  }
  auto committed = fileMutation::commit(call, *mutation, context.control.cancel);
  if (!committed) return rejected(committed.error());
  if (context.reads) context.reads->committed(*mutation);
  return ToolRunResult{
      .output = ToolOutput::success(
          fmt::format("{} {} ({} bytes)", mutation->edit ? "edited" : "wrote", path, mutation->after.size())),
      .file = presentation(context, *mutation)};
}

}  // namespace

ToolRunResult unsupportedTool(std::span<const ToolDef> tools, std::string_view name) {
  const auto answer = [](TwoFormText text) {
    ToolRunResult result = refusal(std::move(text.text));
    result.displayText = std::move(text.displayText);
    return result;
  };
  if (name.starts_with("mcp_")) {
    TwoFormText text = TwoFormText::naming(
        "{} is not one of the tools in this request. Open it with toolbox to see its arguments, then call "
        "toolbox with run: \"{}\" and those arguments.",
        name);
    text.displayText = mcpTitles::titleFromToolName(name).value_or("an MCP tool") +
                       " wasn't in this request's tools, so tarv didn't run it.";
    text.displayText[0] = text::toUpper(text.displayText[0]);
    return answer(std::move(text));
  }
  const auto shell = std::ranges::find(tools, ToolKind::command, &ToolDef::kind);
  if (name == "bash" && shell != tools.end())
    return refusal(fmt::format("Unsupported tool: bash. Use {} instead.", shell->name()));
  return answer(TwoFormText::naming("Unsupported tool: {}", name));
}

std::optional<std::string> checkAvailability(ToolContext& context, const ToolCall& call) {
  if (call.name == "vision" && !context.vision) return "Unsupported tool: vision";
  const ToolDef* tool = ToolDef::find(context.tools, call.name);
  if (!tool) return std::nullopt;
  if (tool->kind == ToolKind::command) {
    auto request = tool->parse(context, call.arguments);
    if (request && (*request)->needsTerminal())
      return R"({"error":{"tool":"shell","code":"unsupported_host","retryable":false}})";
  }
  return std::nullopt;
}

Result<ToolRunResult> dispatchCall(ToolContext& context, const ToolCall& call,
                                   const FileMutationAuthority& authority) {
  TRY(context.control.check());
  context.displayText.clear();
  context.modelNote.clear();
  context.receipt.reset();
  context.usage = {};
  const ToolDef* tool = ToolDef::find(context.tools, call.name);
  if (!tool) return unsupportedTool(context.tools, call.name);
  if (auto unavailable = checkAvailability(context, call)) return refusal(std::move(*unavailable));

  auto request = tool->parse(context, call.arguments);
  if (!request) return ToolRunResult{.output = std::move(request.error()), .ran = false};
  if (auto mistake = (*request)->check(context)) return refusal(std::move(*mistake));
  if (const FileMutationRequest* change = (*request)->fileMutation())
    return changeFile(context, call, *change, authority);
  ToolRunResult result;
  result.output = TRY((*request)->run(context));
  result.displayText = context.displayText;
  result.modelNote = context.modelNote;
  result.usage = context.usage;
  result.wholeFileRead = context.receipt && context.receipt->wholeContent;
  return result;
}

}  // namespace tarv::tools
