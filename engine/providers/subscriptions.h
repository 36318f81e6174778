// The ChatGPT and xAI subscriptions, Codex and Grok: both speak OpenAI Responses, each with its own envelope.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/backend.h"

namespace tarv::codex {

Result<std::string> encodeRequest(const ModelCallRequest& request);
// Those that may be picked. Error: InvalidCodexModelCatalog.
Result<std::vector<ModelEntry>> parseModelList(std::string_view body);
std::unique_ptr<ProviderBackend> makeBackend();

}  // namespace tarv::codex

namespace tarv::grok {

Result<std::string> encodeRequest(const ModelCallRequest& request);
// `modalities` is the list of xAI's programming interface, which alone says what a model reads; may be empty.
// Error: InvalidGrokModelCatalog.
Result<std::vector<ModelEntry>> parseModelList(std::string_view body, std::string_view modalities);
std::unique_ptr<ProviderBackend> makeBackend();

}  // namespace tarv::grok
