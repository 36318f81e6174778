/*
 * Runs one workspace command from its arguments to an exit code. The arguments are parsed before
 * any settings are read, so a mistyped command touches nothing. After that the state is loaded,
 * changed if a change was asked for, and printed from a View, which the JSON and the text form
 * share. A list and a change differ only in whether the View carries an outcome. Errors are
 * reported where they occur, and the exit code tells usage errors from refused or uncertain
 * updates.
 */
#include "engine/commands/workspace.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/workspace_change.h"

namespace tarv {
namespace {

using workspace::Operation;

// Matches the exact lower-case words. "list" is not among them, because parseArgs deals with it
// before it asks here.
std::optional<Operation> operationOf(std::string_view word) {
  if (word == "add") return Operation::add;
  if (word == "remove") return Operation::remove;
  if (word == "clear") return Operation::clear;
  return {};
}

// Nothing: only a list is asked for.
Result<std::optional<workspace::Change>> parseArgs(const CommandCall& call) {
  // These are views, and the Change made from them keeps views too, so the text of the arguments
  // must outlive it.
  std::vector<std::string_view> words;
  args::ArgCursor cursor(call.command.flags, call.args);
  while (true) {
    const auto arg = cursor.next();
    if (!arg) return fail(Error::InvalidWorkspaceArgs);
    // A failed result is a bad argument; a good result with nothing in it is the end of the
    // arguments.
    if (!*arg) break;
    if ((*arg)->positional()) words.push_back((*arg)->text);
  }
  // Only a lone "list" counts. "list x" goes on to operationOf, which doesn't know the word, and
  // ends as invalid arguments.
  if (words.empty() || (words.size() == 1 && words[0] == "list")) return std::nullopt;
  const auto operation = operationOf(words[0]);
  // An unknown word leaves operation empty, which compares unequal to clear. It gets 2 here, and
  // the next check turns it down whatever the number of words.
  const std::size_t expected = operation == Operation::clear ? 1 : 2;
  // The test of the last word catches an empty path, as in add "". For clear the last word is
  // "clear" itself, so it can't fail there.
  if (!operation || words.size() != expected || words.back().empty())
    return fail(Error::InvalidWorkspaceArgs);
  return workspace::Change{words[0], *operation, expected == 2 ? words[1] : std::string_view()};
}

// The reasons for load and apply errors as the user reads them. Errors without a case of their
// own, such as InvalidSettingsFormat, get the general text.
std::string_view explain(Error error) {
  switch (error) {
    case Error::DurablePathUnsafe:
    case Error::PrivateStatePermissionsUnsupported:
      return "settings path is unsafe";
    case Error::HomeNotSet:
      return "HOME is not set to an absolute path";
    case Error::InvalidPath:
      return "path is invalid";
    case Error::PathNotFound:
      return "directory does not exist";
    case Error::NotDirectory:
      return "path is not a directory";
    case Error::UnknownAdditionalDirectory:
      return "directory is not configured as an additional workspace";
    case Error::PrimaryDirectory:
      return "the primary workspace cannot be added or removed";
    case Error::TooManyDirectories:
      return "additional directory limit reached";
    case Error::SettingsStoreUnavailable:
      return "settings are unavailable";
    default:
      return "workspace update failed";
  }
}

// What the printers show. It borrows the state and the outcome, so both must live until show
// returns. A null update means a list, and then the printers leave out the fields about a change.
struct View {
  const workspace::State& state;
  std::string_view action = "list";
  std::string_view path = {};
  const workspace::Outcome* update = nullptr;
};

std::string asJson(const View& view) {
  const WorkspaceDirectories& directories = view.state.directories;
  std::string text;
  json::JsonWriter out(text);
  // "changed" is there for a list too, as false. After a change it is true if the saved list or
  // the active folders differ from before.
  out.beginObject()
      .member("kind", "workspace")
      .member("action", view.action)
      .member("changed", view.update && (view.update->savedChanged || view.update->runtimeChanged))
      .member("primary_directory", view.state.primary)
      .member("saved_suppressed", directories.savedSuppressed)
      .member("limit", std::uint64_t{workspaceDirs::mostDirectories});
  if (view.update) {
    out.textOrNull("path", view.path)
        .member("saved_changed", view.update->savedChanged)
        .member("runtime_changed", view.update->runtimeChanged)
        .member("launch_flag_can_restore", false);  // the command takes no --add-dir
  }
  out.key("additional_directories").beginArray();
  for (const auto& entry : directories.entries) {
    out.beginObject()
        .member("path", entry.path)
        .member("saved", entry.saved)
        .member("command_line", entry.commandLine)
        .member("available", entry.available)
        .member("active", entry.active)
        .endObject();
  }
  out.endArray().endObject();
  return text + "\n";
}

std::string asText(const View& view) {
  const WorkspaceDirectories& directories = view.state.directories;
  std::string out = fmt::format("[workspace] primary={}\n[workspace] saved_suppressed={} limit={}\n",
                                text::sanitized(view.state.primary), directories.savedSuppressed,
                                workspaceDirs::mostDirectories);
  if (view.update) {
    // The space belongs to the path, so that clear, which has none, prints "clear
    // saved_changed=..." with a single space, and add prints "add x saved_changed=...".
    const std::string path = view.path.empty() ? "" : " " + text::sanitized(view.path);
    out += fmt::format("[workspace] {}{} saved_changed={} runtime_changed={} launch_flag_can_restore=false\n",
                       view.action, path, view.update->savedChanged, view.update->runtimeChanged);
  }
  out += directories.entries.empty() ? "[workspace] additional directories: (none)\n"
                                     : "[workspace] additional directories:\n";
  for (const auto& entry : directories.entries) {
    out += fmt::format(" - {} saved={} command_line={} available={} active={}\n", text::sanitized(entry.path),
                       entry.saved, entry.commandLine, entry.available, entry.active);
  }
  return out;
}

// A failed write is passed on as an error, so success is returned only after the output was
// written.
Result<int> show(const CommandCall& call, const View& view) {
  TRY(call.out.write(commands::wantsJson(call) ? asJson(view) : asText(view)));
  return commands::succeeded;
}

}  // namespace

Result<int> runWorkspace(const CommandCall& call) {
  const auto change = parseArgs(call);
  if (!change && commands::wantsJson(call)) {
    TRY(commands::reportFailure(call, change.error(), "invalid arguments"));
    return commands::usageError;
  }
  if (!change) return commands::reportUsageError(call, change.error());

  // Returns the exit code as a good result, because the user has been told by then. Only a failure
  // to write the report itself goes up as an error.
  const auto refuse = [&](Error error) -> Result<int> {
    TRY(commands::reportFailure(call, error, explain(error)));
    return commands::failed;
  };
  const auto before = workspace::load();
  if (!before) return refuse(before.error());
  // Notices from the settings are told first and don't stop the command, whether it lists or
  // changes.
  for (const SettingsNotice& notice : before->notices)
    TRY(commands::tellFailure(call, settings::noticeText(notice)));
  // There are two layers here: the Result was checked above, and the optional inside it is empty
  // for a list.
  if (!*change) return show(call, {.state = *before});
  const auto outcome = workspace::apply(*before, **change);
  if (!outcome) return refuse(outcome.error());
  // The settings were written, but perhaps not durably. This counts as a failure, and the report
  // with the reloaded state's description takes the place of the normal output.
  if (!outcome->uncertain.empty()) {
    TRY(commands::reportFailure(call, Error::SettingsCommitIndeterminate, outcome->uncertain));
    return commands::failed;
  }
  // Shows the state as reloaded after the change, while the path is the one the user typed and not
  // the resolved one.
  return show(
      call, {.state = outcome->now, .action = (**change).word, .path = (**change).path, .update = &*outcome});
}

}  // namespace tarv
