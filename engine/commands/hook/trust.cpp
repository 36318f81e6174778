/*
 * Gives and takes back the trust in a folder's hooks, and switches single hooks on or off. The
 * three commands share one pattern: begin a TrustEdit on the user's store, change it in memory,
 * and save it if something changed. trust first rules out folders that are too broad, then reads
 * the hook files again, so that what is approved is what was loaded into the context. untrust also
 * resets the approvals of the folder's servers, which are kept apart from the hook trust store.
 */
#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/json/json.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/hook/context.h"
#include "engine/config/settings/settings_update.h"

namespace tarv::hook_cli {
namespace {

using hooks::ConfiguredHook;
using hooks::Group;
using hooks::HookSet;
using hooks::Trust;

// Resolves links so that a folder reached through one is judged by where it really is. If that
// fails, the path is compared as it was given.
std::string realOr(const std::string& path) {
  return fs::realPath(path).value_or(path);
}

// Strictly inside: a folder doesn't hold itself. So with a home of /home/me, the folder /home is
// refused below, but /home/me is not refused by that rule.
bool holds(std::string_view folder, std::string_view path) {
  return folder != path && paths::containsPath(folder, path);
}

// Why a folder is too much to trust at once; empty when it is not.
std::string_view folderRefusal(const Context& context) {
  const std::string folder = realOr(context.workspace());
  const std::string engineHome = realOr(context.set.home);
  // The root comes first to get its own message, as it would also count as a folder that holds the
  // home folder.
  if (folder == "/") return "tarv doesn't trust the filesystem root as a whole.";
  if (holds(folder, realOr(context.userHome)))
    return "tarv doesn't trust a folder that holds your home folder as a whole.";
  if (paths::containsPath(engineHome, folder))
    return "tarv doesn't trust a folder inside its profile as a whole.";
  return {};
}

// What the user has yet to agree to.
struct Pending {
  // Points into the groups of the context's hook set, so a Pending must not outlive that set.
  const Group* group;
  std::vector<hooks::Hook> hooks;  // all of it, also those that stand back behind another of the same id
};

// Nothing when the file is not what it was.
std::optional<Pending> readAgain(const Group& group, const std::string& workspace) {
  // The file is read from disk once more and its digest compared with the one taken when the set
  // was loaded. A file that can't be read any more counts as changed too, and the text of the
  // problem is dropped.
  std::string problem;
  auto file = hooks::readHookFile(group.path, hooks::fileSource(group.source), workspace, problem);
  if (!file || file->sourceDigest(group.source) != group.digest) return std::nullopt;
  // The file may yield hooks of another source than this group's. They are not part of what is
  // being approved, so they are not reported as trusted.
  std::erase_if(file->hooks, [&](const hooks::Hook& hook) { return hook.source != group.source; });
  return Pending{&group, std::move(file->hooks)};
}

// Answers what is trusted from now on and was not before.
Result<std::vector<Pending>> approve(const Context& context, bool addFolder) {
  std::vector<const Group*> groups;
  for (const Group& group : context.set.groups) {
    if (group.trust != Trust::trusted) groups.push_back(&group);
  }
  std::vector<Pending> pending;
  // Nothing to approve and no folder to add: return before the trust store is even opened.
  if (groups.empty() && !addFolder) return pending;
  auto edit = TRY(hooks::TrustEdit::begin(context.userHome));
  const std::string& workspace = context.workspace();
  // All groups are read again before the store is touched. If one of three files has changed, the
  // call fails here and the other two are not approved either.
  for (const Group* group : groups) {
    auto seen = readAgain(*group, workspace);
    if (!seen) return fail(Error::HooksChanged);
    pending.push_back(std::move(*seen));
  }
  // addFolder and approve tell whether they changed the store. The |= below, unlike ||, still
  // calls approve for the remaining groups once changed is true.
  bool changed = addFolder && edit.store.addFolder(workspace);
  for (const Pending& one : pending)
    changed |= edit.store.approve(one.group->source, one.group->path, one.group->digest, workspace);
  if (changed) TRY(edit.save());
  return pending;
}

std::string trustedAsJson(const Context& context, const std::vector<Pending>& pending) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("kind", "hook_trust").key("trusted").beginArray();
  // Lists the same hooks twice: here as one flat list of ids, further down under "files" by the
  // file that holds them, with event, matcher and command.
  for (const Pending& one : pending) {
    for (const hooks::Hook& hook : one.hooks) out.value(hook.id);
  }
  out.endArray().member("file", hooks::trustPath(context.userHome)).member("folder", context.workspace());
  out.key("files").beginArray();
  for (const Pending& one : pending) {
    out.beginObject().member("path", one.group->path).key("hooks").beginArray();
    for (const hooks::Hook& hook : one.hooks) {
      out.beginObject()
          .member("id", hook.id)
          .member("event", hooks::eventName(hook.event))
          .textOrNull("matcher", hook.matcherText)
          .member("command", hooks::commandText(hook))
          .endObject();
    }
    out.endArray().endObject();
  }
  // Trusting hooks approves no servers, so this is a constant here.
  out.endArray().member("mcp", false).endObject();
  return text + '\n';
}

std::string trustedAsText(const Context& context, const std::vector<Pending>& pending) {
  const HookSet& set = context.set;
  const std::string folder = text::sanitized(set.workspace);
  std::string text;
  if (pending.empty()) text = fmt::format("No hooks in this folder wait for trust: {}\n", folder);
  if (!pending.empty()) text = fmt::format("Trusted this folder: {}\n", folder);
  for (const Pending& one : pending) {
    text += fmt::format("  {}\n", shownPath(set, one.group->path));
    for (const hooks::Hook& hook : one.hooks) {
      text += fmt::format("    {}  {}{}{}: {}\n", hook.id, hooks::eventName(hook.event),
                          hook.matcherText.empty() ? "" : " ", text::sanitized(hook.matcherText),
                          text::sanitized(hooks::commandText(hook)));
    }
  }
  if (!pending.empty())
    text += fmt::format("Saved to {}.\n", shownPath(set, hooks::trustPath(context.userHome)));
  // Programs are approved by who has read what they are.
  if (fs::exists(fs::here, paths::join({set.workspace, ".mcp.json"})))
    text += "The servers in .mcp.json are approved apart: tarv mcp list shows them.\n";
  return text;
}

// What `trust` gave: also for hooks that the user's own file holds for this folder.
bool withdraw(hooks::TrustStore& store, const std::string& workspace) {
  // Works on the store in memory and answers whether anything went, so that the caller can leave
  // out the save. Folder entries are matched by the exact path text.
  const std::size_t folders = std::erase(store.folders, workspace);
  const std::size_t approvals = std::erase_if(store.approvals, [&](const hooks::Approval& approval) {
    // An approval bound to a workspace is judged by that alone: one for /work/b stays when /work/a
    // is withdrawn. One without a workspace is matched by its path, against the three project
    // files that can hold hooks.
    if (approval.workspace) return *approval.workspace == workspace;
    for (const char* name : {".tarv/hooks.json", ".claude/settings.json", ".claude/settings.local.json"}) {
      if (approval.path == paths::join({workspace, name})) return true;
    }
    return false;
  });
  return folders + approvals > 0;
}

// Resets the folder's server approvals in the user's settings and answers whether there were any
// to drop.
Result<bool> withdrawServers(const Context& context) {
  const HomeDir home = TRY(HomeDir::open(context.userHome, HomeDir::Access::own));
  const auto changed = TRY(settings::applyPatch(
      home, ProjectMcpPatch{context.workspace(), ProjectMcpPatch::Operation::reset, "", ""}));
  return changed.droppedApprovals;
}

}  // namespace

Result<int> trust(const Context& context, const Request& request) {
  const HookSet& set = context.set;
  if (const auto refusal = folderRefusal(context); !refusal.empty())
    return refuse(context, request, "FolderRefused", refusal);
  // The folder itself is added only if it isn't trusted yet and at least one group comes with the
  // project. Hooks from the user's own file alone don't make the folder trusted.
  const bool addFolder = !set.folderTrusted && std::ranges::any_of(set.groups, [](const Group& group) {
    return comesWithProject(group.source);
  });
  const auto trusted = approve(context, addFolder);
  if (!trusted) return refuse(context, request, trusted.error());
  TRY(context.out.write(request.json ? trustedAsJson(context, *trusted) : trustedAsText(context, *trusted)));
  return commands::succeeded;
}

Result<int> untrust(const Context& context, const Request& request) {
  bool removed = false;
  {
    // The edit lives in this block, so it is gone before withdrawServers opens the same user's
    // profile. Keep the two steps apart when changing this.
    auto edit = hooks::TrustEdit::begin(context.userHome);
    if (!edit) return refuse(context, request, edit.error());
    removed = withdraw(edit->store, context.workspace());
    const Result<> saved = removed ? edit->save() : Result<>();
    if (!saved) return refuse(context, request, saved.error());
  }
  const auto servers = withdrawServers(context);
  // The hooks' trust has been saved by now and is not restored, so the message names the half that
  // was done.
  if (!servers) {
    return refuse(
        context, request, "McpTrustNotSaved",
        fmt::format("took back the hooks' trust, but could not take back the servers in .mcp.json: {}",
                    errorName(servers.error())));
  }
  // From here on removed covers hooks and servers together, while "mcp" in the JSON tells about
  // the servers alone.
  removed |= *servers;
  const std::string file = hooks::trustPath(context.userHome);
  const std::string folder = text::sanitized(context.workspace());
  std::string text;
  if (request.json) {
    json::JsonWriter(text)
        .beginObject()
        .member("kind", "hook_untrust")
        .member("folder", context.workspace())
        .member("removed", removed)
        .member("mcp", *servers)
        .member("file", file)
        .endObject();
    text += '\n';
  } else if (!removed) {
    text = fmt::format("This folder was not trusted: {}.\n", folder);
  } else {
    const std::string where = shownPath(context.set, file);
    text = *servers ? fmt::format(
                          "Removed the trust of this folder: its hooks and the servers in .mcp.json. They "
                          "wait for trust again in {}. Saved to {}.\n",
                          folder, where)
                    : fmt::format(
                          "Removed the trust of this folder: {}. Its hooks wait for trust again. Saved "
                          "to {}.\n",
                          folder, where);
  }
  TRY(context.out.write(text));
  return commands::succeeded;
}

Result<int> setState(const Context& context, const Request& request) {
  const bool disable = request.command == "disable";
  const std::string& id = request.subject;
  auto edit = hooks::TrustEdit::begin(context.userHome);
  if (!edit) return refuse(context, request, edit.error());
  // Disabling needs a hook that is configured now. Enabling also accepts an id that the store
  // still lists as disabled, so the entry of a hook that has since been deleted can be cleared.
  // This is why the store is opened before the id is judged.
  const bool known =
      std::ranges::any_of(context.set.hooks, [&](const ConfiguredHook& one) { return one.hook.id == id; });
  if (!known && (disable || !edit->store.isDisabled(context.workspace(), id)))
    return refuseUnknown(context, request);
  // Asking for the state that a hook already has changes nothing and skips the save, but is
  // answered as a success like any other.
  const bool changed = edit->store.setDisabled(context.workspace(), id, disable);
  if (const Result<> saved = changed ? edit->save() : Result<>(); !saved)
    return refuse(context, request, saved.error());

  const std::string file = hooks::trustPath(context.userHome);
  std::string text;
  if (request.json) {
    json::JsonWriter(text)
        .beginObject()
        .member("kind", "hook_state")
        .member("id", id)
        .member("disabled", disable)
        .member("file", file)
        .endObject();
    text += '\n';
  } else {
    text = fmt::format("{} hook {} for this workspace. Saved to {}.\n", disable ? "Disabled" : "Enabled",
                       text::sanitized(id), shownPath(context.set, file));
  }
  TRY(context.out.write(text));
  return commands::succeeded;
}

}  // namespace tarv::hook_cli
