/*
 * Writes the list of skills, MCP servers and tools that the model reads, and keeps that text
 * unchanged while the toolbox itself changes. prepareMenu looks for a menu given before: in
 * `held`, else in the history through restoreMenu, else in the turn's own record. With none it
 * writes one within a byte budget and stores it in the turn; otherwise it repeats the old text
 * and, if the entries' hash differs from the one noted last, adds a note. Since menu and note are
 * kept in turn records and compaction states, `held` can be rebuilt from them. Entries must come
 * sorted by kind.
 */
#include "engine/compaction/toolbox_menu.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/wyhash.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/escape.h"
#include "engine/compaction/state.h"
#include "engine/tools/toolbox.h"

namespace tarv::compaction {
namespace {

// Checked when a menu is read back from a record. It is 512 bytes above longestMenu, which is the
// room for the prefix: a longer text would not be restored.
constexpr std::size_t longestHeld = 33280;
constexpr std::uint64_t longestMenu = 32768;
// One allowance in bytes for the names of all kinds together, with two more counted per name for
// its separator.
constexpr std::size_t longestNoteNames = 3582;

// Counts toward the menu's limit and is never shortened, so it sets the least size that shrinking
// can reach.
constexpr std::string_view opening =
    "Skills, MCP servers, and tools you can use through the toolbox tool are listed below; they are not in "
    "your tool list.\nWith toolbox, open a name to read a skill or see a tool's arguments, search for what "
    "you need, or run a tool. To use an MCP server, search it with its name as server, then run what you "
    "find.\nUse named skills and clearly matching skills before substantive work, and read a selected skill "
    "completely, including its required references. A listed server is not a reason to use MCP.\n";
constexpr std::string_view changedNote =
    "The toolbox now holds something other than the toolbox menu above lists. This is what it holds now, by "
    "name; open any of them with toolbox:\n";
constexpr std::string_view emptyNote =
    "The toolbox is now empty: nothing the toolbox menu above lists can be opened or run.\n";

// Of each kind: its word in the hash, its heading, what its entries are called.
struct Section {
  std::string_view word, heading, noun;
};
// Indexed by MenuEntry::Kind, so the order must follow that enum. A changed word would change
// every hash and make stored menus look outdated.
constexpr Section sections[] = {
    {"skill", "Skills", "skills"}, {"mcp_server", "MCP servers", "MCP servers"}, {"tool", "Tools", "tools"}};

using Entries = std::span<const MenuEntry>;

// A binary search, which finds the right range only while the entries are sorted by kind.
Entries ofKind(Entries entries, std::size_t kind) {
  auto found = std::ranges::equal_range(entries, static_cast<MenuEntry::Kind>(kind), {}, &MenuEntry::kind);
  return {found.begin(), found.end()};
}

// Covers kind and name only: a new description or openAs brings no change note. The zero bytes
// keep neighbours apart, so that "ab", "c" and "a", "bc" differ. Order counts too.
std::uint64_t hashOf(Entries entries) {
  std::string text;
  for (const MenuEntry& entry : entries) {
    text.append(sections[static_cast<std::size_t>(entry.kind)].word) += '\0';
    text.append(entry.name) += '\0';
  }
  return digest::wyhash(text);
}

// One space for each run of blanks.
std::string singleSpaced(std::string_view text) {
  std::string out;
  for (char c : text) {
    // The range from \t to \r also takes in \n, \v and \f. Blanks at the start are dropped; a run
    // at the end leaves one space.
    bool blank = c == ' ' || (c >= '\t' && c <= '\r');
    if (!blank)
      out += c;
    else if (!out.empty() && out.back() != ' ')
      out += ' ';
  }
  return out;
}

void writeLine(std::string& out, const MenuEntry& entry, std::size_t descriptionLimit) {
  out += "- ";
  xml::writeEscaped(out, entry.name);
  if (!entry.openAs.empty()) out += fmt::format(" (open as {})", xml::escaped(entry.openAs));
  // An empty sentence leaves the name alone on its line, without a colon.
  auto sentence = toolSearch::firstSentence(entry.description, descriptionLimit);
  if (!sentence.text.empty()) {
    out += ": ";
    xml::writeEscaped(out, singleSpaced(sentence.text));
    if (sentence.clipped) out += "…";
  }
  out += '\n';
}

// Writes at most mostOfKind entries for each kind and then a line with the number left out: 61
// skills with a limit of 60 end in "and 1 more skills". Kinds without entries get no heading.
std::string writeMenu(Entries entries, std::size_t descriptionLimit, std::size_t mostOfKind) {
  std::string out(opening);
  out += "<toolbox>\n";
  for (std::size_t kind = 0; kind < std::size(sections); ++kind) {
    Entries listed = ofKind(entries, kind);
    if (listed.empty()) continue;
    out.append(sections[kind].heading) += '\n';
    std::size_t count = std::min(listed.size(), mostOfKind);
    for (const MenuEntry& entry : listed.first(count)) writeLine(out, entry, descriptionLimit);
    if (count < listed.size())
      out += fmt::format("- and {} more {}: find them with toolbox search\n", listed.size() - count,
                         sections[kind].noun);
  }
  return out + "</toolbox>\n";
}

// The result is in bytes. A limit that was set wins; otherwise it follows the model's window:
// 200000 tokens / 50 = 4000, times 4 gives 16000 bytes. An unknown window gives 8000.
std::uint64_t budgetOf(const MenuContents& contents) {
  if (contents.limit.source != ContextLimitSource::byDefault) return contents.limit.effectiveBytes();
  std::uint64_t window = contents.contextWindow.value_or(0);
  if (window == 0) return 8000;
  return 4 * std::clamp<std::uint64_t>(window / 50, 1, 1 << 24);
}

// Shorter descriptions first, then fewer entries, until the menu fits.
std::string fittingMenu(Entries entries, std::uint64_t limit, bool& shrunk) {
  std::size_t description = 100;
  std::size_t count = 60;
  std::string menu = writeMenu(entries, description, count);
  // Descriptions go 100, 50, 25, 12, 0; only then does the count halve: 60, 30, 15, 7, 3, 1, 0. At
  // 0 the loop ends even if the text is still over the limit, since nothing is left to cut.
  for (; menu.size() > limit && count > 0; shrunk = true) {
    if (description == 0) count /= 2;
    description = description >= 25 ? description / 2 : 0;
    menu = writeMenu(entries, description, count);
  }
  return menu;
}

std::string writeChangeNote(Entries entries) {
  if (entries.empty()) return std::string(emptyNote);
  std::string out(changedNote);
  std::size_t used = 0;
  for (std::size_t kind = 0; kind < std::size(sections); ++kind) {
    Entries listed = ofKind(entries, kind);
    if (listed.empty()) continue;
    out.append(sections[kind].heading) += ": ";
    std::size_t count = 0;
    for (; count < listed.size(); ++count) {
      std::string name = xml::escaped(listed[count].name);
      // Ends this kind only. The allowance used so far carries over, so a later kind may still
      // list names that fit.
      if (used + name.size() > longestNoteNames) break;
      used += name.size() + 2;
      out.append(count > 0 ? ", " : "") += name;
    }
    if (count < listed.size())
      out += fmt::format("{}and {} more: find them with toolbox search", count > 0 ? ", " : "",
                         listed.size() - count);
    out += '\n';
  }
  return out;
}

// A text that is too long leaves `held` as it was. Both callers come here with it empty, so a new
// menu is then written.
void hold(std::optional<HeldMenu>& held, const ToolboxMenu& menu) {
  if (menu.text.size() > longestHeld)
    log::trace("agent", "event=toolbox_menu_too_long bytes={}", menu.text.size());
  else
    held = HeldMenu{menu, menu.entriesHash};
}

void applyTurn(std::optional<HeldMenu>& held, const TurnRecord& turn, std::uint64_t compactionCount) {
  // The first menu wins; later records can only move the noted hash.
  if (!held && turn.toolboxMenu) hold(held, *turn.toolboxMenu);
  // What was noted before the latest compaction is no longer in the model's sight.
  if (held && turn.toolboxNoted && turn.toolboxNoted->compactionCount >= compactionCount)
    held->notedHash = turn.toolboxNoted->entriesHash;
}

// Searches from the end and gives 0 without a compaction, the same start value as in restoreMenu,
// so notes made before any compaction count.
std::uint64_t latestCompaction(std::span<const ConversationFrame> history) {
  for (std::size_t at = history.size(); at-- > 0;)
    if (compaction::isHandOff(history[at])) return std::get<CompactedSummary>(history[at]).compactionCount;
  return 0;
}

}  // namespace

std::optional<HeldMenu> restoreMenu(std::span<const ConversationFrame> history) {
  std::optional<HeldMenu> held;
  std::uint64_t compactionCount = 0;
  for (const ConversationFrame& frame : history) {
    if (const TurnRecord* turn = recordOf(frame)) {
      applyTurn(held, *turn, compactionCount);
    } else if (compaction::isHandOff(frame)) {
      const auto& summary = std::get<CompactedSummary>(frame);
      // The turns before a hand-off are gone from the model's view, and their menu with them. Only
      // a menu carried in the summary's state goes on.
      held.reset();
      auto state = compaction::parseState(summary.summary);
      if (state && state->toolboxMenu) hold(held, *state->toolboxMenu);
      compactionCount = summary.compactionCount;
    }
  }
  return held;
}

PreparedMenu prepareMenu(std::optional<HeldMenu>& held, const MenuContents& contents,
                         std::span<const ConversationFrame> history, TurnRecord& turn) {
  if (!held) {
    held = restoreMenu(history);
    // The turn's own record is applied last, so that a second call for the same turn finds the
    // menu or note that the first one stored.
    applyTurn(held, turn, latestCompaction(history));
  }
  std::uint64_t hash = hashOf(contents.entries);
  PreparedMenu prepared;
  if (!held) {
    std::uint64_t budget = budgetOf(contents);
    bool shrunk = false;
    std::string menu = contents.prefix;
    // An empty toolbox leaves just the prefix, yet this is held and recorded as the menu too.
    if (!contents.entries.empty())
      menu += fittingMenu(contents.entries, std::min(budget, longestMenu), shrunk);
    prepared.warning = contents.note;
    if (shrunk) {
      prepared.warning +=
          std::string(contents.note.empty() ? "" : "\n") +
          "The list of skills and tools for the model was cut to fit " +
          contextLimits::limitNote(ContextLimitKind::skillCatalog, budget, "bytes", contents.limit.source);
    }
    // Menu and noted hash start out equal, so the next turn adds no note while the entries stay
    // the same.
    held = HeldMenu{{std::move(menu), hash}, hash};
    turn.toolboxMenu = held->menu;
  } else if (hash != held->notedHash) {
    held->notedHash = hash;
    prepared.changeNote = writeChangeNote(contents.entries);
    // The compaction count dates the note: after a later compaction it no longer counts, and the
    // change is told again.
    turn.toolboxNoted = ToolboxNoted{hash, latestCompaction(history)};
  }
  prepared.text = held->menu.text;
  return prepared;
}

}  // namespace tarv::compaction
