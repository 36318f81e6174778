/*
 * Applies one patch to the parsed settings document, in memory. applyToDocument first brings older
 * key names up to date in the document and in each workspace's entry, then hands over to the
 * `apply` for the kind of patch, which may fill an EditReport on the way. Edits happen in place
 * and a later step can still fail, so after an error the document may be half changed and must not
 * be saved. Patches for a workspace get their entry from workspaceEntry, which creates it if
 * needed, and end with pruneEntry, which takes it out again if it is empty.
 */
#include "engine/config/settings/settings_edit.h"

#include <algorithm>

#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/settings_file.h"
#include "engine/config/settings/settings_keys.h"
#include "engine/config/values/mcp_approvals.h"
#include "engine/config/values/shortcuts.h"
#include "engine/config/values/workspace_dirs.h"

namespace tarv::settings {
namespace {

// The key path's value gone, and its parent when that is left empty. False when there was none.
bool unsetKeyPath(json::Value& object, std::string_view written) {
  // `head` and `rest` are views into this string, so it must live as long as they do.
  const std::string path = matchKnownKey(written);
  const auto [head, rest] = splitKeyPath(path);
  if (rest.empty()) {
    const bool removed = object.remove(head);
    // The bound flag goes together with `fast_mode`. Its removal stands left of `||` so that it
    // runs even when `fast_mode` itself was found.
    return (head == "fast_mode" && object.remove("fast_mode_model_bound")) || removed;
  }
  json::Value* parent = object.find(head);
  if (!parent || !parent->object()) return false;
  // A chord may be written in several ways.
  const bool removed = std::erase_if(*parent->object(), [&](const json::Member& member) {
    // Compares the plain text first, then the chords, so a shortcut is found even if the file
    // spells it differently from the patch.
    return member.key == rest || shortcuts::sameKeyPath("shortcuts." + member.key, path);
  });
  if (!removed) return false;
  if (parent->object()->empty()) object.remove(head);
  return true;
}

// Preferences of which older versions kept many values in workspaces' entries: a copy of the file is made
// before they are moved away, under this name.
constexpr std::pair<std::string_view, std::string_view> snapshots[] = {
    {"model", "model"},
    {"permission_mode", "permission_mode"},
    {"effort", "effort"},
    {"fast_mode", "fast_mode"},
    {"ultrafast_mode", "ultrafast_mode"},
    {"slash_menu_categories", "slash_menu_categories"},
    {"collapse_tool_calls", "collapse_tool_calls"},
    {"update_channel", "update_channel"},
    {"prompt_history.enabled", "prompt_history_enabled"},
    {"status_line.context", "statusline_context"},
    {"status_line.session", "statusline_session"},
    {"session_titles", "session_titles"},
};

// Whether setting the preference for the user takes it out of the workspaces' entries, so that it counts
// there too.
bool countsEverywhere(std::string_view path) {
  const auto [head, rest] = splitKeyPath(path);
  const SettingsKey* key = findKey(head);
  // Keys meant to differ between workspaces, and maps with free keys, stay in the entries. An
  // unknown key does too.
  if (!key || key->perWorkspace || key->keyedMap) return false;
  const SettingsSubKey* subKey = key->findSubKey(rest);
  return head == "model" || head == "permission_mode" || key->settable || (subKey && !subKey->globalOnly);
}

// The object under a key; anything else there gives way to an empty one.
json::Value& objectField(json::Value& object, std::string_view key) {
  // A caller that must not lose a value of another kind has to test for it first, as setModel and
  // addShortcut do.
  json::Value* field = object.find(key);
  return field && field->object() ? *field : object.set(key, json::Object());
}

// Hands the document and every workspace's entry to `edit`.
template <class Edit>
void forEachLevel(json::Value& document, Edit edit) {
  edit(document);
  // Looked up only after the document was edited, as `edit` may add or remove members and so move
  // this one.
  json::Value* workspaces = document.find("workspaces");
  if (!workspaces || !workspaces->object()) return;
  for (json::Member& entry : *workspaces->object()) {
    if (entry.value.object()) edit(entry.value);
  }
}

void removeSubKey(json::Value& object, std::string_view key, std::string_view subKey) {
  json::Value* parent = object.find(key);
  if (!parent || !parent->object()) return;
  // The parent goes only if this removal emptied it; one that was empty before stays.
  if (parent->remove(subKey) && parent->object()->empty()) object.remove(key);
}

// Brings a key's older name to the current one, whose members win.
void renameOlderKey(json::Value& object, const SettingsKey& key) {
  const json::Value* found = object.find(key.name);
  if (!found) return;
  // Copied before the key is removed, since `found` points into the object. The current key is
  // looked up after the removal for the same reason.
  json::Value older = *found;
  object.remove(key.name);
  json::Value* current = object.find(key.olderNameOf);
  if (!older.object()) {
    if (!current) object.set(key.olderNameOf, std::move(older));
    return;
  }
  if (older.object()->empty()) return;
  json::Value& target = objectField(object, key.olderNameOf);
  // Fills gaps only: older `{a: 1, b: 2}` merged into current `{b: 3}` gives `{b: 3, a: 1}`.
  for (json::Member& member : *older.object()) {
    if (!target.find(member.key)) target.set(member.key, std::move(member.value));
  }
}

void bringUpToDate(json::Value& object) {
  for (const SettingsKey& key : keyTable()) {
    if (!key.olderNameOf.empty()) renameOlderKey(object, key);
  }
  // These two keys are dropped with their values, at whatever level they stand.
  object.remove("input_appearance");
  object.remove("maxxing_mode");
}

Result<> setModel(json::Value& document, std::string_view provider, const json::Value& model) {
  json::Value* models = document.find("models");
  // Refused here because objectField would replace the odd value and lose it.
  if (models && !models->object()) return fail(Error::InvalidSettingsFormat);
  objectField(document, "models").set(provider, model);
  // A key that is the older form of `models.<provider>` is removed, so that the document does not
  // hold two answers for the same provider.
  for (const SettingsKey& key : keyTable()) {
    if (!key.olderFormOf.empty() && splitKeyPath(key.olderFormOf).rest == provider) document.remove(key.name);
  }
  return {};
}

// Never overwrites: a chord that is already bound is refused, even for the same action. The stored
// shortcuts must all parse first, since one that cannot be read could be the same chord.
Result<> addShortcut(json::Value& document, std::string_view chord, const json::Value& action) {
  json::Value* stored = document.find("shortcuts");
  if (stored && !stored->object()) return fail(Error::ShortcutsMalformed);
  if (stored) {
    const auto bindings = shortcuts::parse(*stored);
    if (!bindings) return fail(Error::ShortcutInvalid);
    const auto added = chords::parse(chord);
    for (const ShortcutBinding& binding : *bindings) {
      // Compares parsed chords, not texts, so another spelling of a bound chord is caught as well.
      if (added == binding.chord) return fail(Error::ShortcutOccupied);
    }
  }
  objectField(document, "shortcuts").set(chord, action);
  return {};
}

// `models` and `shortcuts` have rules of their own. Other paths are set directly, under their head
// if they have two parts; the head's object is created when it is missing.
Result<> setValue(json::Value& document, const json::Member& member) {
  const auto [head, rest] = splitKeyPath(member.key);
  if (head == "models") return setModel(document, rest, member.value);
  if (head == "shortcuts") return addShortcut(document, rest, member.value);
  (rest.empty() ? document : objectField(document, head)).set(rest.empty() ? head : rest, member.value);
  return {};
}

// Takes what the patch settles for everywhere out of the workspaces' entries.
Result<> sweepWorkspaces(json::Value& document, const UserPatch& patch, EditReport& report) {
  json::Value* workspaces = document.find("workspaces");
  if (!workspaces) return {};
  if (!workspaces->object()) return fail(Error::InvalidSettingsFormat);

  std::vector<std::string> emptied;
  for (json::Member& entry : *workspaces->object()) {
    if (!entry.value.object()) continue;
    std::uint64_t moved = 0;
    for (const json::Member& member : patch.set) {
      // The gateway's model is set under `models` for the user, but in a workspace's entry it is
      // looked for as `model`.
      const std::string_view path = member.key == "models.gateway" ? "model" : std::string_view(member.key);
      if (!countsEverywhere(path)) continue;
      if (unsetKeyPath(entry.value, path)) {
        ++moved;
        for (const auto& [moving, snapshot] : snapshots) {
          // Several workspaces can hold the same preference; its name is reported once, while
          // movedCount counts each value taken out.
          const bool told =
              std::ranges::find(report.movedPreferences, snapshot) != report.movedPreferences.end();
          if (moving == path && !told) report.movedPreferences.push_back(snapshot);
        }
      }
      // Counts as a value of its own: an entry with `model`, `effort` and this flag, under a patch
      // that sets both preferences, adds 3 to movedCount and 1 to touchedWorkspaces.
      if (path == "model" && entry.value.remove("fast_mode_model_bound")) ++moved;
    }
    // Unsetting does not ask countsEverywhere: the path is removed from each entry that has it.
    for (const std::string& path : patch.unset) moved += unsetKeyPath(entry.value, path);
    report.movedCount += moved;
    report.touchedWorkspaces += moved > 0;
    // Collected and removed after the loop, as removing here would disturb the members being
    // walked. An entry that was already empty is left alone.
    if (moved > 0 && entry.value.object()->empty()) emptied.push_back(entry.key);
  }
  for (const std::string& key : emptied) workspaces->remove(key);
  return {};
}

Result<> apply(json::Value& document, const UserPatch& patch, EditReport& report) {
  // Sets come before unsets. A path in both ends up unset, and unsetting a chord does not free it
  // for a set in the same patch, which fails with ShortcutOccupied.
  for (const json::Member& member : patch.set) TRY(setValue(document, member));
  for (const std::string& path : patch.unset) unsetKeyPath(document, path);
  return sweepWorkspaces(document, patch, report);
}

// Removes the workspace's entry, and then `workspaces`, when nothing is left in them.
void pruneEntry(json::Value& document, std::string_view workspace) {
  json::Value* workspaces = document.find("workspaces");
  if (!workspaces) return;
  const std::string key = workspaceKey(*workspaces, workspace, env::homeDir());
  const json::Value* entry = workspaces->find(key);
  // An entry that still holds something, or is no object, is kept.
  if (!entry || !entry->object() || !entry->object()->empty()) return;
  workspaces->remove(key);
  if (workspaces->object()->empty()) document.remove("workspaces");
}

void putList(json::Value& object, std::string_view key, const std::vector<std::string>& texts) {
  // An empty list is written as no key at all, which lets pruneEntry find the entry empty.
  if (texts.empty()) {
    object.remove(key);
  } else {
    object.set(key, json::Array(texts.begin(), texts.end()));
  }
}

Result<> apply(json::Value& document, const WorkspaceDirectoryPatch& patch, EditReport&) {
  using Operation = WorkspaceDirectoryPatch::Operation;
  constexpr std::string_view key = "additional_directories";
  json::Value& entry = *TRY(workspaceEntry(document, patch.workspace));
  std::vector<std::string> texts;
  // Clearing skips the stored value, so it also gets rid of a list that the other operations
  // refuse as malformed.
  if (const json::Value* stored = entry.find(key); stored && patch.operation != Operation::clear) {
    if (!stored->array()) return fail(Error::InvalidSettingsFormat);
    for (const json::Value& item : *stored->array()) {
      if (!item.string()) return fail(Error::InvalidSettingsFormat);
      texts.push_back(*item.string());
    }
  }
  // A saved text may lead to the folder by another way.
  const auto isDirectory = [&](const std::string& text) {
    // A text that no longer resolves can still be matched by its exact spelling.
    const auto resolved = workspaceDirs::resolveForRemoval(patch.workspace, text);
    return text == patch.directory || (resolved && resolved->path == patch.directory);
  };
  // Removes every text that leads to the folder, not just the first; adding does nothing when one
  // already does.
  if (patch.operation == Operation::remove) std::erase_if(texts, isDirectory);
  if (patch.operation == Operation::add && std::ranges::none_of(texts, isDirectory))
    texts.push_back(patch.directory);
  putList(entry, key, texts);
  pruneEntry(document, patch.workspace);
  return {};
}

bool isOfClass(std::string_view permission, PermissionPatch::Class ruleClass) {
  using Class = PermissionPatch::Class;
  const bool browsing = permission == "url" || permission == "open_url" || permission == "browser_navigate";
  const bool fetching = permission == "web_fetch";
  switch (ruleClass) {
    case Class::all:
      return true;
    case Class::commands:
      return permission == "bash";
    case Class::tools:
      // Tools are what the other classes leave over. `*` is kept out as well, so only `all` takes
      // it.
      return !browsing && !fetching && permission != "bash" && permission != "*";
    case Class::browsing:
      return browsing;
    case Class::fetching:
      return fetching;
  }
  return false;
}

// The member whose name is the text but for blanks around it.
json::Member* findTrimmed(json::Value& object, std::string_view name) {
  // `object` must hold an object. The first match wins, and the stored spelling stays available
  // through its key.
  for (json::Member& member : *object.object()) {
    if (text::trim(member.key) == text::trim(name)) return &member;
  }
  return nullptr;
}

std::uint64_t countRules(const json::Value& rules) {
  // A single word such as `"ask"` counts as one rule, an object as many as it has members.
  return rules.object() ? rules.object()->size() : 1;
}

Result<> apply(json::Value& document, const PermissionPatch& patch, EditReport& report) {
  using Operation = PermissionPatch::Operation;
  json::Value& level = patch.workspace ? *TRY(workspaceEntry(document, *patch.workspace)) : document;
  json::Value* stored = level.find("permission");
  if (stored && !stored->object()) return fail(Error::InvalidSettingsFormat);

  if (patch.operation == Operation::set) {
    // Indexed by the action, so the order must match that of its enum.
    constexpr const char* words[] = {"allow", "ask", "deny"};
    json::Value& permission = objectField(level, "permission");
    json::Member* rules = findTrimmed(permission, patch.permission);
    json::Value& target = rules ? rules->value : permission.set(patch.permission, json::Object());
    // A single word stood for every subject.
    if (!target.object()) target = json::Object{{"*", target}};
    json::Member* rule = findTrimmed(target, patch.pattern);
    // Reuses the key as stored, so a pattern that differs only in outer blanks changes its rule
    // instead of adding a second.
    target.set(rule ? rule->key : patch.pattern, words[static_cast<int>(patch.action)]);
  } else if (stored) {
    std::vector<std::string> emptied;
    for (json::Member& member : *stored->object()) {
      if (patch.operation == Operation::removeClass) {
        if (!isOfClass(text::trim(member.key), patch.ruleClass)) continue;
        report.removedRules += countRules(member.value);
        emptied.push_back(member.key);
      } else if (text::trim(member.key) == text::trim(patch.permission)) {
        json::Member* rule = member.value.object() ? findTrimmed(member.value, patch.pattern) : nullptr;
        // A single word is the rule for `*`, so only that pattern removes it, and the whole
        // permission goes with it.
        const bool single = !member.value.object() && text::trim(patch.pattern) == "*";
        if (!rule && !single) continue;
        ++report.removedRules;
        // The key is copied because it belongs to the member about to be removed.
        if (rule) member.value.remove(std::string(rule->key));
        // `single` is tested first, since a single word has no object to ask for its size.
        if (single || member.value.object()->empty()) emptied.push_back(member.key);
      }
    }
    for (const std::string& key : emptied) stored->remove(key);
    if (stored->object()->empty()) level.remove("permission");
  }
  if (patch.workspace) pruneEntry(document, *patch.workspace);
  return {};
}

Result<> apply(json::Value& document, const ProjectMcpPatch& patch, EditReport& report) {
  using Operation = ProjectMcpPatch::Operation;
  json::Value& entry = *TRY(workspaceEntry(document, patch.workspace));
  McpApprovals approvals = TRY(values::readProjectMcpApprovals(&entry));
  const auto move = [&](std::vector<std::string>& from, std::vector<std::string>& to) {
    std::erase(from, patch.server);
    // Added at most once, so repeating an approval or rejection changes nothing in the lists.
    if (std::ranges::find(to, patch.server) == to.end()) to.push_back(patch.server);
  };
  switch (patch.operation) {
    case Operation::approve:
      move(approvals.rejected, approvals.approved);
      // The earlier digest goes first, so an approval given without one does not keep that of an
      // earlier approval.
      approvals.digests.erase(patch.server);
      if (!patch.digest.empty()) approvals.digests[patch.server] = patch.digest;
      break;
    case Operation::reject:
      move(approvals.approved, approvals.rejected);
      approvals.digests.erase(patch.server);
      break;
    case Operation::approveAll:
      // The lists stay as they are, and approvals of single servers are still there after a
      // withdrawal.
      approvals.approveAll = true;
      break;
    case Operation::withdrawApproveAll:
      approvals.approveAll = false;
      break;
    case Operation::reset:
      // Read before the approvals are cleared. Rejections alone do not count as dropped approvals.
      report.droppedApprovals = approvals.approveAll || !approvals.approved.empty();
      approvals = {};
      break;
  }
  // All four keys are written back from `approvals` whatever the operation was, and those with
  // nothing to say are removed.
  putList(entry, "enabledMcpjsonServers", approvals.approved);
  putList(entry, "disabledMcpjsonServers", approvals.rejected);
  json::Object digests;
  for (const auto& [server, digest] : approvals.digests) digests.push_back({server, digest});
  if (digests.empty()) {
    entry.remove("approvedMcpjsonEntries");
  } else {
    entry.set("approvedMcpjsonEntries", std::move(digests));
  }
  if (approvals.approveAll) {
    entry.set("enableAllProjectMcpServers", true);
  } else {
    entry.remove("enableAllProjectMcpServers");
  }
  pruneEntry(document, patch.workspace);
  return {};
}

Result<> apply(json::Value& document, const ConnectionPatch& patch, EditReport&) {
  json::Value& connections = objectField(document, "providers");
  if (patch.definition) {
    connections.set(patch.name, *patch.definition);
    return {};
  }
  connections.remove(patch.name);
  // The model saved for the connection goes with it, and `models` too when that was its last
  // member.
  removeSubKey(document, "models", patch.name);
  if (json::textMember(document, "provider") != patch.name) return {};
  if (connections.object()->empty()) {
    document.remove("provider");
  } else {
    document.set("provider", std::string(connections.object()->front().key));
  }
  return {};
}

}  // namespace

Result<EditReport> applyToDocument(json::Value& document, const SettingsPatch& patch) {
  EditReport report;
  if (const UserPatch* user = std::get_if<UserPatch>(&patch)) {
    // Before the older names are merged, or a value would come back from there.
    for (const std::string& written : user->unset) {
      const std::string path = matchKnownKey(written);
      const auto [head, rest] = splitKeyPath(path);
      for (const SettingsKey& key : keyTable()) {
        if (key.olderNameOf != head) continue;
        forEachLevel(document, [&](json::Value& level) {
          // A path of one part removes the whole older key; a longer one takes out only its
          // sub-key.
          rest.empty() ? void(level.remove(key.name)) : removeSubKey(level, key.name, rest);
        });
      }
    }
  }
  // Runs before the patch because the edits look for values under their current names.
  forEachLevel(document, bringUpToDate);
  TRY(std::visit([&](const auto& kind) { return apply(document, kind, report); }, patch));
  return report;
}

// The pointer leads into the document and holds only until members around it are added or removed.
// Values that are no objects are refused, not replaced. Callers that may leave a new entry empty
// should call pruneEntry afterwards.
Result<json::Value*> workspaceEntry(json::Value& document, std::string_view workspace) {
  json::Value* workspaces = document.find("workspaces");
  if (!workspaces) workspaces = &document.set("workspaces", json::Object());
  if (!workspaces->object()) return fail(Error::InvalidSettingsFormat);
  const std::string key = workspaceKey(*workspaces, workspace, env::homeDir());
  json::Value* entry = workspaces->find(key);
  if (!entry) entry = &workspaces->set(key, json::Object());
  if (!entry->object()) return fail(Error::InvalidSettingsFormat);
  return entry;
}

}  // namespace tarv::settings
