// Which models the client is offered: those of every provider that the user can reach.
#pragma once

#include "engine/acp/server.h"

namespace tarv::acp {

// Asks the providers for lists that are missing or old, all at once, waits for them so long, and offers what
// there is. Not while a prompt runs.
void refreshModels(AcpServer& server, std::chrono::milliseconds wait);

// Whether a list that was awaited then has come since.
bool hasModelNews(const AcpServer& server);

// "Codex subscription", or the connection's own name.
std::string groupName(const ProviderRef& provider);

// A group that offers this model; null when there is none.
const ModelGroup* findModel(const Pickers& pickers, std::string_view model);

}  // namespace tarv::acp
