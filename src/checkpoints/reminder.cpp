/*
 * Tells the agent which files were undone or put back since it was last told. For each turn the
 * files undone now are compared with `told` in both directions. The result carries the new lists
 * as well; until note_told has stored them in the turns, undo_reminder gives the same text again.
 */
#include "src/checkpoints/reminder.h"

#include <set>

#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"

namespace tarv::checkpoints {

namespace {

using Paths = std::vector<std::string>;

Paths difference(const Paths& all, const Paths& without) {
  const std::set<std::string_view> left_out(without.begin(), without.end());
  Paths out;
  std::ranges::copy_if(all, std::back_inserter(out),
                       [&](const auto& path) { return !left_out.contains(path); });
  return out;
}

// A name can't end the reminder or begin a line.
std::string label(const TurnCheckpoint& turn, const std::string& folder, const std::string& path) {
  // Below the task's folder the path is shown relative to it, elsewhere in full.
  std::string text = paths::resolve({turn.root, path});
  if (paths::containsPath(folder, text)) text = paths::relative(folder, text);
  std::string out;
  for (std::size_t i = 0; i < text.size(); i++) {
    // The control characters U+0080 to U+009F are 0xc2 and a byte from 0x80 to 0x9f in UTF-8. Both
    // bytes become one '?', while © (0xc2 0xa9) passes.
    const bool is_c1 = text[i] == '\xc2' && i + 1 < text.size() && (text[i + 1] & 0xe0) == 0x80;
    const bool is_bad = is_c1 || text::isControl(text[i]) || text[i] == '<' || text[i] == '>';
    out += is_bad ? '?' : text[i];
    if (is_c1) i++;
  }
  return out;
}

std::string listed(const std::set<std::string>& labels) {
  constexpr std::size_t most = 20;
  std::string out;
  std::size_t count = 0;
  for (const std::string& each : labels) {
    if (count++ == most) break;
    out += (out.empty() ? "" : ", ") + each;
  }
  if (labels.size() > most) out += ", and " + std::to_string(labels.size() - most) + " more";
  return out;
}

}  // namespace

Reminder undo_reminder(const Turns& turns, const std::string& folder) {
  const std::string root = fs::realPathOfFolder(folder).value_or(folder);
  // Sets, so that a file changed in several turns is named once in a list.
  std::set<std::string> undone, redone;
  Reminder out;
  for (const auto& [ord, turn] : turns) {
    Paths now;
    for (const CheckpointFile& file : turn.undone.value_or(std::vector<CheckpointFile>()))
      now.push_back(file.path);
    for (const std::string& path : difference(now, turn.told)) undone.insert(label(turn, root, path));
    for (const std::string& path : difference(turn.told, now)) redone.insert(label(turn, root, path));
    // An empty list is noted too; otherwise files put back would be reported again.
    if (now != turn.told) out.told[turn.id] = std::move(now);
  }
  // Drops `told` as well: lists that differ only in their order need no note.
  if (undone.empty() && redone.empty()) return {};
  out.text = "<system-reminder>\nThe user changed files with Undo or Redo.";
  if (!undone.empty())
    out.text +=
        " Your earlier changes to these files were undone, and they are back to their previous content: " +
        listed(undone) + ".";
  if (!redone.empty())
    out.text += " Your earlier changes to these files were undone before and are now back in place: " +
                listed(redone) + ".";
  out.text += " Read them again before editing.\n</system-reminder>";
  return out;
}

void note_told(Turns& turns, const ToldFiles& told) {
  for (auto& [ord, turn] : turns) {
    if (const auto found = told.find(turn.id); found != told.end()) turn.told = found->second;
  }
}

}  // namespace tarv::checkpoints
