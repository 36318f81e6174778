// What the request encoders of all wire forms share.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/config/connections/provider_config.h"
#include "engine/providers/call.h"
#include "engine/providers/request_rules.h"

namespace tarv::providers {

// What a custom connection's settings say about requests to one model.
struct WireOptions {
  std::vector<RequestField> fields;  // further members of the body, those of the reasoning effort last
  bool effortFound = false;          // the connection has fields for the requested effort
  bool sendToolChoice = false;
  bool reasons = false;  // the model offers reasoning efforts
  OutputLimitField outputLimit = OutputLimitField::maxTokens;
  std::optional<std::uint32_t> contextWindow;
};

// An empty body with room for the texts of the request: a long conversation is written without moving it.
std::string emptyBody(const ModelCallRequest& request);

// A JSON writer that keeps bodies with images from being built twice.
class BodyWriter : public json::JsonWriter {
 public:
  explicit BodyWriter(std::string& body) : JsonWriter(body), body_(body) {}

  // A string of base64 after `prefix`, both free of anything to escape.
  void encoded(std::string_view prefix, std::string_view base64);

 private:
  std::string& body_;
};

void writeFields(json::JsonWriter& w, const std::vector<RequestField>& fields);
void writeSchema(json::JsonWriter& w, const ToolDeclaration& tool);
// "data:image/png;base64,"
std::string dataUrlPrefix(std::string_view mediaType);

// ProviderBackend::filterReplay for one wire form.
using ReplayFilter = Result<std::optional<std::string>> (*)(const ProviderReplay& replay,
                                                            const std::vector<ToolCall>& calls, bool keepText,
                                                            bool keepReasoning);

struct WireImage {
  std::string mediaType;
  std::string base64;
};
// All images that a user message sends: its own, and with the last user message those already verified.
// Errors: those of images::loadImage.
Result<std::vector<WireImage>> messageImages(const ModelMessage& message, const ModelCallRequest& request,
                                             Messages messages);

// The images of a tool result that go with it: none when the result is a refusal to run the tool.
const std::vector<ToolImage>& resultImages(const ModelMessage& message);

}  // namespace tarv::providers
