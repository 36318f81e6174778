/*
 * Reads a model's reply line by line, with the last heading deciding where a line goes. Lines
 * below a turn become notes on it or its calls, while the summary and the entries are gathered as
 * text. finish() then drops empty and repeated notes, cuts long ones and has the entries parsed by
 * readEntries. Only a reply in which nothing was recognized is taken whole. readLine must have
 * seen all lines before finish(), which may be called once, as it moves the notes out.
 */
#include "engine/compaction/notes/reply.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/compaction/notes/reply_lines.h"

namespace tarv::compaction {
namespace {

// The limits count bytes and apply when a note is closed, so a note may grow past them while it is
// read.
constexpr std::size_t longestTurnNote = 1200;
constexpr std::size_t longestToolNote = 300;
constexpr std::size_t longestWhole = 8192;
constexpr std::size_t longestSummary = 2400;

// Takes "None", "none." and "NONE..." alike. For a text of dots alone, find_last_not_of gives
// npos, and adding 1 wraps it to 0, which leaves an empty text and so false.
bool saysNone(std::string_view text) {
  return text::equalsIgnoreCase(text.substr(0, text.find_last_not_of('.') + 1), "none");
}

bool holds(const std::vector<std::uint64_t>& list, std::uint64_t number) {
  return std::ranges::find(list, number) != list.end();
}

struct OpenNote {
  std::uint64_t number = 0;
  std::string text;
  std::size_t limit = longestTurnNote;
};

// The first note of each number, none of them too long.
std::vector<Note> closeNotes(const std::vector<OpenNote>& open) {
  std::vector<Note> notes;
  for (const OpenNote& note : open) {
    const std::string_view text = text::trim(note.text, " ");
    // Empty notes and "none" are passed over before they take a number, so a later real note on
    // the same turn or call still counts.
    if (text.empty() || saysNone(text) || std::ranges::find(notes, note.number, &Note::number) != notes.end())
      continue;
    const std::string_view kept = utf8::prefix(text, note.limit);
    if (kept.size() < text.size())
      log::trace("context_compaction", "a compaction note was cut to {} bytes number={} bytes={}",
                 kept.size(), note.number, text.size());
    notes.push_back({note.number, std::string(kept)});
  }
  return notes;
}

std::string closeSummary(std::string_view text) {
  text = text::trim(text);
  if (saysNone(text)) return {};
  const std::string_view kept = utf8::prefix(text, longestSummary);
  if (kept.size() < text.size())
    log::trace("context_compaction", "the summary of earlier compactions was cut to {} bytes bytes={}",
               kept.size(), text.size());
  return std::string(kept);
}

class Reader {
 public:
  explicit Reader(const NotesScope& scope) : scope_(scope) {}

  void readLine(std::string_view raw) {
    const std::string_view line = text::trim(raw, " \t\r");
    // The text without marks serves to recognize the line. What is stored may be the line or the
    // raw text.
    const std::string clean = withoutMarks(line);
    // The extra trim lets "[Turn 3]:" pass as a heading.
    if (const auto turn = parseTurnHeading(text::trim(clean, " :[]"))) {
      enter(Section::turn);
      turn_ = *turn;
    } else if (const auto summary = afterEarlierHeading(clean)) {
      enter(Section::earlier);
      if (!summary->empty()) summary_.append(*summary) += '\n';
    } else if (const auto entry = afterSectionHeading(clean)) {
      enter(Section::entries);
      entries_.append(*entry) += '\n';
    } else if (section_ == Section::earlier) {
      summary_.append(line) += '\n';
    } else if (section_ == Section::entries) {
      // Kept raw, because the indent of an entry's further lines is part of its text.
      entries_.append(raw) += '\n';
    } else if (section_ == Section::turn) {
      readNote(line, clean);
    }
  }

  Notes finish(std::string_view reply, const std::vector<NoteEntry>& known, const HighestIds& highest) {
    // An unknown note shows that the model did keep to the form, only on something else, so such a
    // reply is not taken for prose.
    if (turns_.empty() && tools_.empty() && summary_.empty() && entries_.empty() && notes_.unknownNotes == 0)
      takeWhole(text::trim(reply));
    notes_.turns = closeNotes(turns_);
    notes_.tools = closeNotes(tools_);
    notes_.earlier = closeSummary(summary_);
    notes_.entries = readEntries(entries_, known, highest, notes_.repeatedEntries);
    return std::move(notes_);
  }

 private:
  enum class Section : std::uint8_t { none, turn, earlier, entries };

  void enter(Section section) {
    section_ = section;
    // Otherwise a line below the new heading could be added to a note of the old section.
    open_ = nullptr;
  }

  // Below the heading of a turn.
  void readNote(std::string_view line, std::string_view clean) {
    constexpr std::string_view between = "in between:", hyphened = "in-between:", tools = "tools:";
    if (text::startsWithIgnoreCase(clean, between) || text::startsWithIgnoreCase(clean, hyphened)) {
      // Both spellings have the same length, so one offset does for the two.
      beginTurnNote(text::trim(clean.substr(between.size()), " "));
    } else if (const auto note = parseToolNote(clean)) {
      beginToolNote(*note);
    } else if (line.empty() || text::startsWithIgnoreCase(clean, "T:") ||
               text::startsWithIgnoreCase(clean, tools)) {
      // A blank line or a tools heading ends the note; plain lines after it are dropped until
      // another note begins.
      open_ = nullptr;
    } else if (open_) {
      open_->append(" ").append(line);
    }
  }

  void beginTurnNote(std::string_view text) {
    if (turn_ == 0 ? !scope_.turnRuns : !holds(scope_.turns, turn_)) return dropNote();
    // Noted even if the text turns out to be empty or "none": the model has answered for this
    // turn, and the follow-up need not ask again.
    if (turn_ != 0 && !holds(notes_.notedTurns, turn_)) notes_.notedTurns.push_back(turn_);
    // Points into the newest element. Growing the vector moves the elements, but open_ is set anew
    // whenever one is added.
    open_ = &turns_.emplace_back(OpenNote{turn_, std::string(text), longestTurnNote}).text;
  }

  void beginToolNote(const ToolNoteLine& note) {
    // Checks both ends of a range, not the calls between them.
    if (!holds(scope_.tools, note.first) || (note.last != 0 && !holds(scope_.tools, note.last)))
      return dropNote();
    open_ = nullptr;
    // Must come before the range is put in front: "T8–T9: none" would no longer be seen as none by
    // closeNotes.
    if (saysNone(note.text)) return;
    // A range is filed under its first call, and the prefix keeps its extent readable.
    std::string text = note.last != 0 ? fmt::format("T{}–T{}: ", note.first, note.last) : "";
    text += note.text;
    open_ = &tools_.emplace_back(OpenNote{note.first, std::move(text), longestToolNote}).text;
  }

  void dropNote() {
    ++notes_.unknownNotes;
    open_ = nullptr;
  }

  // A reply without any form of its own.
  void takeWhole(std::string_view reply) {
    // The turn in progress comes first, then the last turn asked for: with turns 3 and 4, the
    // prose becomes the note on 4, and 3 still counts as missing. With no turn at all it is the
    // earlier summary.
    if (scope_.turnRuns) {
      turns_.push_back({0, std::string(reply), longestWhole});
    } else if (!scope_.turns.empty()) {
      turns_.push_back({scope_.turns.back(), std::string(reply), longestWhole});
      if (!reply.empty()) notes_.notedTurns.push_back(scope_.turns.back());
    } else {
      summary_ = reply;
    }
  }

  const NotesScope& scope_;
  Section section_ = Section::none;
  std::uint64_t turn_ = 0;       // of the section
  std::string* open_ = nullptr;  // the note that further lines go on with
  std::vector<OpenNote> turns_;
  std::vector<OpenNote> tools_;
  std::string summary_;
  std::string entries_;
  Notes notes_;
};

}  // namespace

Notes readReply(std::string_view reply, const NotesScope& scope, const std::vector<NoteEntry>& entries,
                const HighestIds& highest) {
  Reader reader(scope);
  for (std::string_view rest = reply; !rest.empty();) reader.readLine(text::next(rest, '\n'));
  return reader.finish(reply, entries, highest);
}

}  // namespace tarv::compaction
