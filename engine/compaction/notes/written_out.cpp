/*
 * Writes a request for notes as one text that holds the turns themselves, and shrinks it until it
 * fits a token limit. writeOutRequest has a Writer build the whole text, estimates its tokens and,
 * when it is too long, lowers a cap and builds it again from the full sources. The texts of the
 * turns are cut first; what earlier compactions left is cut only after their cap has reached 0.
 * With a FollowUp the text holds only the turns near the missing ones and asks for just what the
 * first notes left out.
 */
#include "engine/compaction/notes/written_out.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/tokens.h"
#include "engine/compaction/notes/clip.h"

namespace tarv::compaction {
namespace {

using Kind = TurnPart::Kind;

constexpr std::uint64_t uncut = ~0ull;

// Both are limits for each single text, not for a sum.
struct Caps {
  std::uint64_t parts = uncut;  // of the turns' own texts
  std::uint64_t notes = uncut;  // of what earlier compactions left
};

// Keeps references to the batch and the follow-up, so both must outlive it. One Writer serves all
// rounds, and only the caps and the output change between them.
class Writer {
 public:
  Writer(const Batch& batch, const FollowUp* followUp) : batch_(batch), followUp_(followUp) {}

  // The turns near a missing one are needed to understand it.
  bool takes(std::size_t turn) const {
    if (!followUp_) return true;
    return std::ranges::any_of(followUp_->missing, [&](const TurnWork* missing) {
      // The pointers in missing must point into batch_.turns, since the index comes from their
      // distance to its start.
      const auto at = static_cast<std::size_t>(missing - batch_.turns.data());
      // With turn 5 missing, turns 3 to 7 are taken. Adding on both sides keeps the unsigned
      // numbers from wrapping below 0 for the first two turns. An empty missing list takes no turn
      // at all.
      return turn + 2 >= at && turn <= at + 2;
    });
  }

  std::string write(const Caps& caps) {
    caps_ = caps;
    out_.clear();
    writeEarlier();
    std::size_t leftOut = 0;
    for (std::size_t at = 0; at < batch_.turns.size(); ++at) {
      if (!takes(at)) {
        ++leftOut;
        continue;
      }
      // A run of skipped turns becomes one mark in front of the next turn taken, and the count
      // starts again at 0. The call after the loop covers a run at the end.
      writeLeftOut(std::exchange(leftOut, 0));
      writeTurn(batch_.turns[at]);
    }
    writeLeftOut(leftOut);
    if (followUp_)
      writeFollowUp();
    else
      writeInstructions(out_, batch_, NotesForm::writtenOut);
    return out_;
  }

  // Whether the text holds the earlier compacted conversation.
  bool showsLedger() const { return batch_.ledger && (!followUp_ || followUp_->earlierMissing); }

 private:
  void block(std::string_view label, std::string_view text, std::uint64_t cap, std::string_view saved = {}) {
    out_ += fmt::format("{}\n{}\n\n", label, clipText(text, cap, saved));
  }

  // While the ledger is shown, the entries and summary of the earlier state are not written as
  // well. Only a follow-up then has entries to list, those from the first notes; in a first
  // request the heading is dropped with the empty list.
  void writeEarlier() {
    if (showsLedger()) {
      block(fmt::format("[The earlier compacted conversation, to summarize; it is saved whole as L{}]",
                        batch_.ledger->number),
            batch_.ledger->text, caps_.notes);
      return writeEntries("[Rules, facts, decisions and status your notes added]", false);
    }
    writeEntries("[Rules, facts, decisions and status so far]", true);
    if (!batch_.earlier.earlier.empty()) block("[Earlier summary]", batch_.earlier.earlier, caps_.notes);
  }

  void writeEntries(std::string_view heading, bool old) {
    std::string entries;
    const auto add = [&](const std::vector<NoteEntry>& list) {
      for (const NoteEntry& entry : list) entries += clipText(entry.text, caps_.notes) + "\n";
    };
    if (old) add(batch_.earlier.entries);
    if (followUp_) add(followUp_->first.entries);
    if (!entries.empty()) out_ += fmt::format("{}\n{}\n", heading, entries);
  }

  void writeLeftOut(std::size_t count) {
    if (count == 1) out_ += "[1 turn is left out here]\n\n";
    if (count > 1) out_ += fmt::format("[{} turns are left out here]\n\n", count);
  }

  void writeTurn(const TurnWork& turn) {
    // The turn in progress has no number and so no name under which a cut text could be found
    // again.
    const std::string saved = batch_.saved && turn.number != 0 ? fmt::format("M{}", turn.number) : "";
    if (turn.number != 0)
      out_ += fmt::format("[Turn {}]\n", turn.number);
    else
      out_ += "[Turn in progress]\n";
    block(turn.number != 0 ? "[User]" : "[User, this message stays in the conversation after the summary]",
          turn.input->user, caps_.parts, saved);
    if (turn.continues) writeEarlierPart(*turn.continues, saved);
    for (std::size_t at = 0; at < turn.input->parts.size(); ++at)
      writePart(turn.input->parts[at], turn.partNumbers[at], saved);
  }

  // These texts come from an earlier compaction, so they fall under the cap for notes and are cut
  // only after the turns' own texts.
  void writeEarlierPart(const OpenTurn& part, std::string_view saved) {
    if (!part.work.empty()) block("[Earlier part of this turn, summarized]", part.work, caps_.notes);
    for (const std::string& user : part.users)
      block("[User, added while the assistant worked]", user, caps_.notes, saved);
    if (part.firstTool != 0)
      out_ += fmt::format("[Its tools so far: T{} to T{}]\n\n", part.firstTool, part.lastTool);
  }

  void writePart(const TurnPart& part, std::uint64_t number, std::string_view turnSaved) {
    const std::string saved = batch_.saved && number != 0 ? fmt::format("T{}", number) : "";
    switch (part.kind) {
      case Kind::added:
        return block("[User, added while the assistant worked]", part.text, caps_.parts, turnSaved);
      case Kind::answer:
        if (!part.text.empty()) block("[Assistant]", part.text, caps_.parts, turnSaved);
        return;
      case Kind::engine:
        return block("[From tarv, not the user]", part.text, caps_.parts, turnSaved);
      case Kind::call:
        return block(fmt::format("[Tool call T{}: {}]", number, part.toolName), part.text, caps_.parts,
                     saved);
      case Kind::result:
        // Written without block, whose blank line would come between the result and the sentence
        // on where it is saved.
        out_ += fmt::format("[Tool result T{}: {}]\n{}\n", number, part.toolName,
                            clipText(part.text, caps_.parts, saved));
        if (!part.savedAs.empty())
          out_ +=
              fmt::format("The whole result is saved as {}; open it with read_tool_result.", part.savedAs);
        out_ += "\n";
    }
  }

  void writeFollowUp() {
    // earlierMissing requires a batch with a ledger. Here 0 stands for a ledger that need not be
    // asked for.
    const std::uint64_t ledger = followUp_->earlierMissing ? batch_.ledger->number : 0;
    // With no turn missing, the summary of the earlier conversation is all that is left to ask
    // for, and neither turn headings nor IDs are needed.
    if (followUp_->missing.empty()) {
      out_ +=
          "Your notes left out the summary of the earlier compacted conversation. Write only that now, under "
          "this heading:\n\n";
      return writeEarlierSection(out_, ledger, NotesForm::writtenOut);
    }
    out_ +=
        "Your notes on the turns above left some out. Write the notes for only these turns now, each heading "
        "followed by its notes:\n\n";
    for (const TurnWork* turn : followUp_->missing) writeTurnHeading(out_, *turn, NotesForm::writtenOut);
    out_ +=
        "\nUnder each heading, In between: with what the assistant did before its final reply, then a line "
        "for every tool call, starting with its ID, on why it was used and what it showed.\n\nThen any new "
        "entries from those turns under the same sections, each starting with its ID and the turn or tool "
        "call it comes from.";
    // The highest IDs are carried from the earlier state through its entries to those of the first
    // notes, so the model is told of the IDs from both before it adds new ones.
    writeHighestIds(out_, highestIds(followUp_->first.entries,
                                     highestIds(batch_.earlier.entries, batch_.earlier.highest)));
    if (ledger != 0) {
      out_ +=
          " Your notes also left out the summary of the earlier compacted conversation; after the entries, "
          "write it under this heading:\n\n";
      writeEarlierSection(out_, ledger, NotesForm::writtenOut);
      out_ += "Write only these notes.";
    } else {
      out_ += " Write only these notes.";
    }
  }

  const Batch& batch_;
  const FollowUp* const followUp_;
  Caps caps_;
  std::string out_;
};

// Measures only the turns that the writer takes, since the others add nothing to the text.
std::uint64_t longestPart(const Batch& batch, const Writer& writer) {
  std::size_t longest = 0;
  for (std::size_t at = 0; at < batch.turns.size(); ++at) {
    if (!writer.takes(at)) continue;
    longest = std::max(longest, batch.turns[at].input->user.size());
    for (const TurnPart& part : batch.turns[at].input->parts) longest = std::max(longest, part.text.size());
  }
  return longest;
}

// Reads the first turn without a check, so the batch must hold at least one.
std::uint64_t longestNote(const Batch& batch, const Writer& writer) {
  std::size_t longest = writer.showsLedger() ? batch.ledger->text.size() : batch.earlier.earlier.size();
  for (const NoteEntry& entry : batch.earlier.entries) longest = std::max(longest, entry.text.size());
  if (const auto& before = batch.turns.front().continues) {
    longest = std::max(longest, before->work.size());
    for (const std::string& user : before->users) longest = std::max(longest, user.size());
  }
  return longest;
}

// Starts from the longest text when the cap is above it, as half of an uncut cap would still cut
// nothing. With a longest text of 10000 bytes the caps run 5000, 2500, 1250, 625, 312, 0. The drop
// to 0 below 512 ends the series soon.
std::uint64_t halved(std::uint64_t cap, std::uint64_t longest) {
  cap = std::min(cap, longest);
  return cap < 512 ? 0 : cap / 2;
}

}  // namespace

std::string writeOutRequest(const Batch& batch, std::string_view system, std::uint64_t tokenLimit,
                            const FollowUp* followUp) {
  Writer writer(batch, followUp);
  Caps caps;
  while (true) {
    std::string text = writer.write(caps);
    // The system prompt counts against the same limit, though it isn't part of the returned text.
    const std::uint64_t tokens = text::estimateTokens(system) + text::estimateTokens(text);
    if (tokens <= tokenLimit) return text;
    // The notes are cut only after the parts, so 0 here means that both caps are used up. The text
    // is then returned although it is over the limit; the trace is the only sign of it.
    if (caps.notes == 0) {
      log::trace("context_compaction", "ledger request over its limit after clipping tokens={} limit={}",
                 tokens, tokenLimit);
      return text;
    }
    if (caps.parts != 0)
      caps.parts = halved(caps.parts, longestPart(batch, writer));
    else
      caps.notes = halved(caps.notes, longestNote(batch, writer));
  }
}

}  // namespace tarv::compaction
