/*
 * Turns the state of a compaction into the text block that stands for the removed turns.
 * renderBlock appends the parts to one string in a fixed order: what came before, the turns, the
 * turn in progress, the notes, the capabilities used and the saved records. A part without content
 * writes nothing, not even its title, and the parts before the closing lines end with a blank
 * line, so any of them can drop out. expandSummary leads from a stored summary to the same block.
 */
#include "engine/compaction/block.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "engine/base/text/text.h"

namespace tarv::compaction {
namespace {

// This promises exact messages and final replies, so renderTurn has to copy both unchanged.
constexpr std::string_view head =
    "<compacted_conversation>\n"
    "This is the earlier part of this conversation, compacted. The user's messages and the assistant's final "
    "replies shown here are exact. What the assistant did in between is summarized, and each tool call has a "
    "line saying what it was and what it showed.\n\n";
constexpr std::string_view checkNote =
    "A note or entry marked [check: ...] says something code could not confirm in the saved turns and tool "
    "calls; confirm it there before relying on it.\n";

template <class... T>
void add(std::string& out, fmt::format_string<T...> format, T&&... arguments) {
  fmt::format_to(std::back_inserter(out), format, std::forward<T>(arguments)...);
}

// A template because saved and open turns are different types with the same tool fields. Lines are
// preferred; without them only the range is given, so 7 to 9 becomes "T7–T9". A firstTool of 0
// means that the turn called no tools, and nothing is written.
template <class Turn>
void renderTools(std::string& out, std::string_view title, const Turn& turn) {
  if (!turn.tools.empty()) {
    add(out, "{}:\n", title);
    for (const ToolLine& tool : turn.tools)
      add(out, "  T{} {}{}{}\n", tool.number, tool.line, tool.why.empty() ? "" : ": ", tool.why);
    out += '\n';
  } else if (turn.firstTool != 0) {
    add(out, "{}: ", title);
    writeIdRange(out, 'T', turn.firstTool, turn.lastTool);
    out += "\n\n";
  }
}

void renderNotes(std::string& out, const std::vector<NoteEntry>& entries) {
  // Collected in a pass of its own, because a note is usually replaced by a later one. If two
  // notes replace the same id, the later one is named. The views point into the entries.
  std::map<std::string_view, std::string_view> replacedBy;
  for (const NoteEntry& entry : entries)
    for (std::string_view id : replacedIds(entry.text)) replacedBy[id] = entry.id;

  // The first letter of an id picks the section, and S and O share one. A note whose letter is in
  // none of them, such as X1, is not shown.
  constexpr std::pair<std::string_view, std::string_view> sections[] = {{"Rules of the session:", "R"},
                                                                        {"Facts of the session:", "F"},
                                                                        {"Decisions:", "D"},
                                                                        {"Status and open:", "SO"}};
  for (const auto& [title, kinds] : sections) {
    bool any = false;
    for (const NoteEntry& entry : entries) {
      if (entry.id.empty() || !kinds.contains(entry.id[0])) continue;
      // The title is written with the first note that fits, so a section without notes leaves no
      // trace.
      if (!std::exchange(any, true)) add(out, "{}\n", title);
      out += entry.text;
      // A replaced note stays in the block and is only marked, so D3 followed by a D4 that
      // replaces it reads "... (replaced by D4)".
      if (auto by = replacedBy.find(entry.id); by != replacedBy.end())
        add(out, " (replaced by {})", by->second);
      out += '\n';
    }
    if (any) out += '\n';
  }
}

// Looks at notes, summarized work and the reasons of tool lines. Messages and final replies are
// left out, so a mark that is merely quoted there doesn't bring in the explanation.
bool hasCheckMark(const State& state) {
  auto marked = [](std::string_view text) { return text.contains(" [check: "); };
  auto workMarked = [&](const auto& turn) {
    return marked(turn.work) ||
           std::ranges::any_of(turn.tools, [&](const ToolLine& tool) { return marked(tool.why); });
  };
  return std::ranges::any_of(state.entries, [&](const NoteEntry& entry) { return marked(entry.text); }) ||
         std::ranges::any_of(state.turns, workMarked) || (state.open && workMarked(*state.open));
}

void renderSaved(std::string& out, const State& state) {
  struct Kind {
    std::string_view one, several;
    char letter;
    std::uint64_t count;
  };
  // The ids of each kind are taken to run from 1 to the count without gaps, so the count is also
  // the last id.
  const Kind kinds[] = {{"turn", "turns", 'M', state.turnCount},
                        {"tool call", "tool calls", 'T', state.toolCount},
                        {"earlier compaction", "earlier compactions", 'L', state.ledgerCount}};
  std::vector<std::string> parts;
  std::vector<std::string> examples;
  for (const Kind& kind : kinds) {
    if (kind.count == 0) continue;
    std::string part = fmt::format("{} ", kind.count == 1 ? kind.one : kind.several);
    writeIdRange(part, kind.letter, 1, kind.count);
    parts.push_back(std::move(part));
    // The last id serves as the example: 12 turns give "M12".
    examples.push_back(fmt::format("{}{}", kind.letter, kind.count));
  }
  if (parts.empty()) return;
  // Joins as "a", "a and b" or "a, b and c". It takes the last text out of the list, so the list
  // must not be empty and is used up afterwards.
  auto joined = [](std::vector<std::string>& texts, std::string_view lastWord) {
    std::string last = std::move(texts.back());
    texts.pop_back();
    return texts.empty() ? last : fmt::format("{} {} {}", fmt::join(texts, ", "), lastWord, last);
  };
  std::string all = joined(parts, "and");
  add(out,
      "Saved word for word: {}. Search them by text, or open one by its ID (like {}), with "
      "read_tool_result.\n",
      all, joined(examples, "or"));
}

// One saved turn of the block.
void renderTurn(std::string& out, const SavedTurn& turn) {
  // A turn numbered 0 gets no heading, and its speakers stand without a number.
  if (turn.number != 0) add(out, "Turn {}\n", turn.number);
  for (std::size_t i = 0; i < turn.users.size(); ++i) {
    writeSpeaker(out, "User", turn.number);
    // The first message opened the turn; the others came while it ran and are labelled so.
    add(out, "{}:\n{}\n\n", i > 0 ? ", added while the assistant worked" : "", turn.users[i]);
  }
  if (!turn.work.empty()) {
    writeSpeaker(out, "Assistant", turn.number);
    add(out, ", in between:\n{}\n\n", turn.work);
  }
  renderTools(out, "Tools", turn);
  if (!turn.final.empty()) {
    writeSpeaker(out, "Assistant", turn.number);
    add(out, ", final reply:\n{}\n\n", turn.final);
  }
}

}  // namespace

// Looks for the word at each position and in any case, then reads ids until a token isn't one.
// "(replaces D3 and D9)." gives D3, skips "and", and cuts "D9)." down to D9. The results are views
// into the text, which must outlive them.
std::vector<std::string_view> replacedIds(std::string_view text) {
  constexpr std::string_view word = "replaces ";
  constexpr std::string_view delimiters = " ,;";
  std::vector<std::string_view> ids;
  for (std::size_t at = 0; at + word.size() <= text.size(); ++at) {
    if (!text::equalsIgnoreCase(text.substr(at, word.size()), word)) continue;
    std::string_view rest = text.substr(at + word.size());
    while (true) {
      // At the end of the text the search finds nothing and returns npos; the minimum turns that
      // into the length, since removing more than there is would be undefined.
      rest.remove_prefix(std::min(rest.find_first_not_of(delimiters), rest.size()));
      std::string_view token = rest.substr(0, rest.find_first_of(delimiters));
      // The whole token goes before its closing punctuation is trimmed; otherwise the next round
      // would start at ")." and end the list.
      rest.remove_prefix(token.size());
      while (!token.empty() && std::string_view(").]").contains(token.back())) token.remove_suffix(1);
      if (token == "and") continue;
      // An id is one of these letters and at least one digit. Anything else ends this list,
      // including the empty token at the end of the text.
      if (token.size() < 2 || !std::string_view("DFORS").contains(token[0]) ||
          !std::ranges::all_of(token.substr(1), text::isDigit))
        break;
      ids.push_back(token);
    }
  }
  return ids;
}

void writeIdRange(std::string& out, char kind, std::uint64_t first, std::uint64_t last) {
  add(out, "{}{}", kind, first);
  if (first < last) add(out, "\u2013{}{}", kind, last);
}

void writeSpeaker(std::string& out, std::string_view label, std::uint64_t number) {
  out += label;
  if (number != 0) add(out, " {}", number);
}

void writeAddedMessage(std::string& out, std::string_view message) {
  add(out, "User, added while the assistant worked:\n{}\n\n", message);
}

std::string renderBlock(const State& state, bool withTurns) {
  std::string out(head);
  // With earlier compactions saved, the old summary is only the short form of them. Without any it
  // is all there is, and gets a title of its own.
  if (state.ledgerCount != 0) {
    out += "Earlier compactions are saved whole as ";
    writeIdRange(out, 'L', 1, state.ledgerCount);
    out +=
        ", with their exact messages, notes and entries; open one with read_tool_result when the work needs "
        "it.";
    if (!state.earlier.empty()) add(out, " In short:\n{}", state.earlier);
    out += "\n\n";
  } else if (!state.earlier.empty()) {
    add(out, "Earlier summary:\n{}\n\n", state.earlier);
  }
  // Only the saved turns depend on withTurns; the turn in progress is written either way.
  if (withTurns)
    for (const SavedTurn& turn : state.turns) renderTurn(out, turn);
  if (state.open) {
    out += "Turn in progress, whose first user message follows this:\n";
    // These are the messages added later. The one that began the turn stays in the conversation
    // behind the block.
    for (const std::string& message : state.open->users) writeAddedMessage(out, message);
    if (!state.open->work.empty()) add(out, "Assistant, in between so far:\n{}\n\n", state.open->work);
    renderTools(out, "Its tools so far", *state.open);
  }
  renderNotes(out, state.entries);
  if (!state.used.empty()) {
    out += "Skills and MCP tools used:\n";
    for (const UsedCapability& used : state.used) {
      add(out, "- {} {}: ", used.mcp ? "MCP tool" : "skill", used.name);
      if (used.calls == 1)
        add(out, "1 call, T{}\n", used.firstTool);
      else
        add(out, "{} calls, first T{}, last T{}\n", used.calls, used.firstTool, used.lastTool);
    }
    out += '\n';
  }
  if (hasCheckMark(state)) out += checkNote;
  if (state.saved) renderSaved(out, state);
  out += "</compacted_conversation>\n";
  return out;
}

std::optional<std::string> expandSummary(std::string_view summary) {
  if (!hasMarker(summary)) return std::nullopt;
  if (auto state = parseState(summary)) return renderBlock(*state);
  // Drops the first line, which holds the marker. If there were no line break, npos + 1 would wrap
  // to 0 and the whole text would be returned.
  return std::string(summary.substr(summary.find('\n') + 1));
}

}  // namespace tarv::compaction
