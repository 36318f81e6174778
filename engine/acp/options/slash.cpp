/*
 * Recognises prompts that are a single slash command, runs them and announces the commands to the
 * client. findCommand looks through the prompt's blocks for the command's text; runCommand takes
 * such a text, gives "/rename" to runRename and the table's commands to slashOutput, and sends
 * their output as a fenced answer. Cancellation is looked at before the work and again after
 * slashOutput, so a command cancelled by then shows neither output nor error.
 */
#include "engine/acp/options/slash.h"

#include "engine/acp/options/rename.h"
#include "engine/acp/options/slash_output.h"
#include "engine/acp/options/slash_table.h"
#include "engine/acp/updates/agent_text.h"
#include "engine/acp/updates/client_updates.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::acp {
namespace {

constexpr std::string_view rename = "/rename";

bool isRename(std::string_view text) {
  // The name must end there or be followed by a blank, so "/renamed" doesn't count.
  return text.starts_with(rename) &&
         (text.size() == rename.size() || text[rename.size()] == ' ' || text[rename.size()] == '\t');
}

bool isCommand(std::string_view text) {
  return text == "/compact" || isRename(text) || parseSlashCommand(text);
}

// Such a prompt goes on with a turn, or repeats one.
bool isAboutTurns(const json::Value& params) {
  const json::Value* rerun = vendorMeta(params, "rerun");
  // `rerun` counts unless it is absent, null or false; an object there counts as well.
  return vendorFlag(params, "continueRecovery") || vendorFlag(params, "freshOutput") ||
         (rerun && !rerun->isNull() && rerun->boolean() != false);
}

// As a block of code that no line of the text can end.
std::string fenced(std::string_view text) {
  // For a text of nothing but blanks the search gives npos, and npos + 1 is 0, so nothing is left.
  text = text.substr(0, text.find_last_not_of(text::blanks) + 1);
  std::size_t longest = 0, run = 0;
  for (const char c : text) {
    run = c == '`' ? run + 1 : 0;
    longest = std::max(longest, run);
  }
  // One backtick more than the longest run in the text, and at least three: a run of three gives a
  // fence of four.
  const std::string fence(std::max<std::size_t>(3, longest + 1), '`');
  return fence + "\n" + std::string(text) + "\n" + fence;
}

void writeCommand(json::JsonWriter& out, const SlashCommand& command) {
  out.beginObject().member("name", command.name).member("description", command.description);
  if (!command.hint.empty()) out.key("input").beginObject().member("hint", command.hint).endObject();
  out.endObject();
}

}  // namespace

std::optional<std::string> findCommand(const AcpServer&, const json::Value& params) {
  const json::Value* prompt = params.find("prompt");
  const json::Array* blocks = prompt ? prompt->array() : nullptr;
  if (!blocks || isAboutTurns(params)) return {};
  std::optional<std::string> command;
  for (const json::Value& block : *blocks) {
    const std::string* said = json::stringMember(block, "text");
    // One block that isn't text makes the whole prompt an ordinary one, even next to a command.
    if (!said || json::textMember(block, "type") != "text") return {};
    const std::string_view text = text::trim(*said);
    if (text.empty()) continue;
    // Blank blocks are skipped, but a second one with text rules the command out, be it a command
    // itself or not.
    if (command || !isCommand(text)) return {};
    command = text;
  }
  return command;
}

PromptOutcome runCommand(PromptContext& context, const std::string& command) {
  const PromptOutcome cancelled{.stop = StopReason::cancelled};
  if (context.cancel.cancelled()) return cancelled;
  if (isRename(command)) return runRename(context, std::string_view(command).substr(rename.size()));
  const auto call = parseSlashCommand(command);
  // "/compact" passes isCommand but has no entry in the table, so it would get this error here.
  if (!call) return {.error = RpcError(rpc::invalidParams, "Unknown command")};
  const auto output = slashOutput(context, *call);
  if (context.cancel.cancelled()) return cancelled;
  if (!output) {
    log::trace("acp", "/{} failed: {}", call->command->name, errorName(output.error()));
    return {.error = RpcError(rpc::internalError, "The command failed")};
  }
  ClientUpdates updates(context.server);
  AgentTextSink(updates, context.server.client.notices).answer(fenced(*output));
  return {};
}

void announceCommands(AcpServer& server) {
  std::string update;
  json::JsonWriter out(update);
  out.beginObject().member("sessionUpdate", "available_commands_update");
  out.key("availableCommands").beginArray();
  writeCommand(out, compactCommand);
  writeCommand(out, renameCommand);
  for (const SlashCommand& command : slashCommands()) {
    // The help text filters in the same way, so both show the same commands.
    if (isAvailable(server, command)) writeCommand(out, command);
  }
  out.endArray().endObject();
  // A failed send is only traced; the caller doesn't learn of it.
  if (const auto sent = ClientUpdates(server).send(update); !sent)
    log::trace("acp", "commands not announced: {}", errorName(sent.error()));
}

}  // namespace tarv::acp
