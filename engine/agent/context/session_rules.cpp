/*
 * Tracks which rule files the model has read and in which state. beginTurn drops what the last
 * turn gathered, loads the turn's own rules, then compares the stamps in the history's notes with
 * the files as they are now: a match counts as loaded, anything else as changed. load then fetches
 * the rules for tool calls, adds them to the same request_, and stamps its notes for the
 * comparison in later turns. So beginTurn comes first in each turn.
 */
#include "engine/agent/context/session_rules.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/base/system/trace.h"

namespace tarv {
namespace {

constexpr std::string_view replaces = "The rules below replace the earlier copy from the same file.\n\n";

bool contains(const std::vector<std::string>& list, const std::string& path) {
  return std::ranges::find(list, path) != list.end();
}

// Another number for each state of a file; 0 when it can't be told. Fits into 53 bits: the session's log is
// JSON.
std::uint64_t stampOf(const std::string& path, const RuleFileAccess& access) {
  std::string state;
  if (access.kind == RuleFileAccess::Kind::local) {
    const auto info = fs::statPath(fs::here, path);
    if (!info) return 0;
    // Nothing is read here, so a file saved again with the same text counts as changed.
    state = fmt::format("{} {}", info->size, info->modifiedNs);
  } else if (access.kind == RuleFileAccess::Kind::host && access.readFile) {
    const auto text = access.readFile(path, access.mostHostBytes);
    if (!text || !*text) return 0;
    state = fmt::format("{} {}", (*text)->size, (*text)->bytes);
  } else {
    return 0;
  }
  std::uint64_t stamp = 0;
  const digest::Bytes32 digest = digest::sha256(state);
  for (std::size_t at = 0; at < 8; ++at) stamp = stamp << 8 | static_cast<unsigned char>(digest[at]);
  // The mask keeps the number below 2^53, which a double holds exactly. The lowest bit is set in
  // every stamp, so none is 0, the value for a state that can't be told.
  return (stamp & 0x1ffffffffffffe) | 1;
}

}  // namespace

ProjectInstructions SessionRules::beginTurn(std::span<const ConversationFrame> history) {
  // remindedPaths is not cleared with these, so reminders already given are remembered from turn
  // to turn.
  request_.targets.clear();
  request_.loadedPaths.clear();
  request_.handledFolders.clear();
  changed_.clear();
  ProjectInstructions rules = projectRules::loadForTurn(request_);
  remember(rules);
  for (const ConversationFrame& frame : history) {
    const TurnRecord* turn = recordOf(frame);
    if (!turn) continue;
    for (const ContextNote& note : turn->contextNotes) {
      for (const ContextSource& source : note.sources) {
        const std::uint64_t now = stampOf(source.path, request_.access);
        // Later notes correct earlier ones. With notes stamped 5 and then 9 and the file now at 9,
        // the first puts the path into changed_ and the second takes it out again and marks it as
        // loaded. A stamp of 0 proves nothing and counts as changed.
        if (source.stamp != 0 && source.stamp == now) {
          std::erase(changed_, source.path);
          if (!contains(request_.loadedPaths, source.path)) request_.loadedPaths.push_back(source.path);
        } else if (!contains(changed_, source.path)) {
          log::trace("context", "event=rule_file_{} path={}", now ? "changed" : "missing", source.path);
          changed_.push_back(source.path);
        }
      }
    }
  }
  return rules;
}

FoundRules SessionRules::load(std::vector<CallTarget> targets) {
  request_.targets = std::move(targets);
  ProjectInstructions loaded = projectRules::loadForToolCall(request_);
  remember(loaded);
  FoundRules found{.notices = std::move(loaded.notices)};
  // This note has no sources, so beginTurn has nothing to compare for it later.
  if (!loaded.reminders.empty()) found.notes.push_back({.text = std::move(loaded.reminders)});
  if (loaded.text.empty()) return found;
  // One changed file is enough to put the line about replacing before the whole text.
  const bool again =
      std::ranges::any_of(loaded.loadedPaths, [this](const auto& path) { return contains(changed_, path); });
  ContextNote& note = found.notes.emplace_back();
  note.text = (again ? std::string(replaces) : std::string()) + loaded.text;
  for (const std::string& path : loaded.loadedPaths)
    note.sources.push_back({path, stampOf(path, request_.access)});
  // Moved only now, because the search in changed_ and the stamps above still need the paths.
  found.files = std::move(loaded.loadedPaths);
  return found;
}

void SessionRules::remember(const ProjectInstructions& loaded) {
  const auto add = [](std::vector<std::string>& to, const std::vector<std::string>& from) {
    to.insert(to.end(), from.begin(), from.end());
  };
  add(request_.loadedPaths, loaded.loadedPaths);
  add(request_.handledFolders, loaded.handledFolders);
  add(request_.remindedPaths, loaded.remindedPaths);
}

}  // namespace tarv
