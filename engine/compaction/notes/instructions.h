// What a model is asked for when it is to write notes on turns.
#pragma once

#include "engine/compaction/notes/batch.h"

namespace tarv::compaction {

// Asked behind the conversation itself, or behind the turns written out as text.
enum class NotesForm : std::uint8_t { afterConversation, writtenOut };

// The system text of every such request.
std::string notesSystemPrompt(std::string_view extraInstructions);

void writeInstructions(std::string& out, const Batch& batch, NotesForm form);
// "Turn 4 (T12–T15)", in the conversation's form with how it begins and its calls.
void writeTurnHeading(std::string& out, const TurnWork& turn, NotesForm form);
void writeEarlierSection(std::string& out, std::uint64_t ledger, NotesForm form);
void writeHighestIds(std::string& out, const HighestIds& highest);

}  // namespace tarv::compaction
