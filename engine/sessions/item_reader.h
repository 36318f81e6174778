// Reads the items of a log back into the records of a conversation.
#pragma once

#include "engine/conversation/frame.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions::items {

// Each reads the data of one kind of item. BadBody when a member that the kind needs is missing or wrong.
Result<UserInput> readInput(const RawFields& fields);

struct AssistantItem {
  std::string text;
  Shared<ProviderReplay> replay;
  bool standalone = false;  // a model step of its own
};
Result<AssistantItem> readAssistant(const RawFields& fields);
Result<Shared<ProviderReplay>> readReplay(const RawFields& fields);  // its member "provider_replay"
Result<ToolCall> readCall(const RawFields& fields);
// The output is the preview until the saved one is read back.
Result<ToolResult> readResult(const RawFields& fields);
Result<FilePresentation> readFilePresentation(const RawFields& fields);
// Adds the lines that the user reviewed to the file that a result shows.
Result<> readReview(const RawFields& fields, FilePresentation& file);
Result<ContextNote> readNote(const RawFields& fields);
Result<ModelCallRecord> readModelCall(const RawFields& fields);

struct EndItem {
  std::vector<FileChange> files;
  std::optional<TurnSummary> summary;
};
Result<EndItem> readEnd(const RawFields& fields);
// The turn is left as it is; what the item says of its end is filled in.
Result<EndItem> readInterruption(const RawFields& fields, InterruptedTurn& turn);

}  // namespace tarv::sessions::items
