// Google's own models: the wire form of its Interactions API, and what is known of the models without asking.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/config/connections/model_entry.h"
#include "engine/providers/event_stream.h"
#include "engine/providers/wire.h"

namespace tarv::gemini {

Result<std::string> encodeRequest(const ModelCallRequest& request);

ModelCallOutcome decodeStream(net::ByteSource& body, const ModelCallRequest& request,
                              const providers::Secrets& secrets);

// Signed thoughts go back as they came, or not at all.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay, bool keepReasoning);

// The level to ask for, nothing for an automatic effort. Error: UnsupportedGoogleThinkingLevel.
Result<std::optional<std::string_view>> resolveThinkingLevel(std::string_view model,
                                                             const std::optional<ReasoningEffort>& effort);

// The models that tarv knows, the preferred one first.
std::vector<ModelEntry> builtinModels();
// Null for one that it doesn't know; the id may be an alias.
const ModelEntry* findBuiltinModel(std::string_view id);
// Of one page of Google's list those that talk, added to `models`. Gives the token of the next page, empty
// after the last. Error: GoogleModelListMalformed.
Result<std::string> addListedModels(std::string_view page, std::vector<ModelEntry>& models);
// The preferred one first.
void sortModels(std::vector<ModelEntry>& models);

}  // namespace tarv::gemini
