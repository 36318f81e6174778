// Custom connections: model providers that a user describes in settings.json, or a mod in its mod.json.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv {

enum class Protocol : std::uint8_t { openaiChatCompletions, openaiResponses, anthropicMessages };
enum class ConnectionAuth : std::uint8_t { none, bearer, command };
// The request field that carries the output limit on openai-chat-completions.
enum class OutputLimitField : std::uint8_t { maxTokens, maxCompletionTokens };

// An extra request header whose value is read from an environment variable when a request is sent.
struct HeaderBinding {
  std::string name;
  std::string env;   // the variable that holds its value
  std::string text;  // the value itself, in place of a variable
};

// An extra member of request bodies; the value is compact JSON text.
struct RequestField {
  std::string key;
  std::string valueJson;
};

struct EffortRequest {
  std::string effort;
  std::vector<RequestField> fields;  // sent when this effort is chosen
};

// What a definition says about one model, or about all of its models when `id` is empty.
struct ModelSpec {
  std::string id;
  std::optional<std::vector<RequestField>> request;
  std::vector<EffortRequest> reasoningEfforts;  // at most 16, in the order of the file
  std::optional<std::uint32_t> contextWindow;
  std::optional<std::uint32_t> maxOutputTokens;  // smaller than contextWindow
  std::optional<bool> supportsToolUse;
  std::optional<bool> supportsVision;
  std::optional<OutputLimitField> outputLimitField;
};

struct ConnectionTimeouts {
  std::optional<std::uint32_t> connectMs;
  std::optional<std::uint32_t> firstResponseMs;
  std::optional<std::uint32_t> stallMs;
};

struct ConfiguredProvider {
  std::string name;     // its key in the `providers` object
  std::string baseUrl;  // without a final "/"
  Protocol protocol = Protocol::openaiChatCompletions;
  ConnectionAuth auth = ConnectionAuth::none;
  std::string authEnv;                   // bearer: the variable that holds the key
  std::vector<std::string> authCommand;  // command: the program, then its arguments
  std::optional<std::string> reviewerModel;
  std::optional<std::string> titleModel;
  std::optional<std::string> visionModel;
  std::vector<HeaderBinding> headers;
  std::optional<ModelSpec> modelDefaults;
  std::vector<ModelSpec> modelMetadata;
  ConnectionTimeouts timeouts;
  bool sendToolChoice = false;
  bool fetchModels = false;
  std::optional<std::string> modFolder;  // both only for a connection that comes from a mod
  std::optional<std::string> modName;
};

struct ConfiguredProviderSet {
  std::vector<ConfiguredProvider> providers;
  std::vector<std::string> warnings;  // texts of what was left out while reading
};

namespace connections {

// "openai-chat-completions", "openai-responses" or "anthropic-messages".
std::string_view protocolName(Protocol protocol);

// Null pointer when there is none of that name.
const ConfiguredProvider* findConfiguredProvider(const std::vector<ConfiguredProvider>& providers,
                                                 std::string_view name);

// Pins a session, and a token that a command gave, to one endpoint and its authorisation: it changes with the
// protocol, the URL, the auth part and the mod's folder, and with nothing else. Of a key that the user gave
// it does not matter where it is kept.
std::array<std::uint8_t, 32> configuredProviderDigest(const ConfiguredProvider& provider);
// Whether a session was pinned to this connection, also by an earlier version, whose digests held all of the
// auth part.
bool isConnectionOf(const ConfiguredProvider& provider, const std::array<std::uint8_t, 32>& digest);

}  // namespace connections
}  // namespace tarv
