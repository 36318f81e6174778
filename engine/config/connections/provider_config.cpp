/*
 * Finds connections by name and computes the SHA-256 digest that identifies one. digestOf feeds
 * the fields in a fixed order and takes the auth part as a function, which gives two forms:
 * addAuth for new digests and addWholeAuth for recognising older ones. The bytes fed here must
 * stay as they are, or sessions pinned earlier no longer match their connection.
 */
#include "engine/config/connections/provider_config.h"

#include "engine/base/digest/digest.h"
#include "engine/base/text/text.h"

namespace tarv::connections {
namespace {

// Writes the length as 8 bytes, highest first, before the text. Without it "ab", "c" and "a", "bc"
// would give the same digest.
void addField(digest::Sha256& sha, std::string_view text) {
  char size[8];
  for (int i = 0; i < 8; ++i) size[i] = static_cast<char>(std::uint64_t{text.size()} >> (56 - 8 * i));
  sha.update({size, 8}).update(text);
}

// The desktop keeps the connection's key, and the engine asks it by one of these commands.
bool asksDesktop(const ConfiguredProvider& provider) {
  // The size is tested first, as index 1 exists only when the program has an argument.
  return provider.auth == ConnectionAuth::command && provider.authCommand.size() > 1 &&
         text::isOneOf(provider.authCommand[1], {"provider-key", "kimi-token", "copilot-token"});
}

void addWholeAuth(digest::Sha256& sha, const ConfiguredProvider& provider) {
  switch (provider.auth) {
    case ConnectionAuth::none:
      addField(sha, "none");
      break;
    case ConnectionAuth::bearer:
      addField(sha, "bearer");
      addField(sha, provider.authEnv);
      break;
    case ConnectionAuth::command: {
      addField(sha, "command");
      const auto count = static_cast<std::uint32_t>(provider.authCommand.size());
      // The count goes in lowest byte first, unlike the lengths in addField: two entries give 2,
      // 0, 0, 0.
      const char bytes[4] = {static_cast<char>(count), static_cast<char>(count >> 8),
                             static_cast<char>(count >> 16), static_cast<char>(count >> 24)};
      sha.update({bytes, 4});
      for (const std::string& argument : provider.authCommand) addField(sha, argument);
      break;
    }
  }
}

// Where the user's key is kept may change, and the desktop may stand elsewhere after an update.
void addAuth(digest::Sha256& sha, const ConfiguredProvider& provider) {
  // Renaming the variable of a bearer key, or moving from it to a desktop command, therefore keeps
  // the digest.
  if (provider.auth == ConnectionAuth::bearer || asksDesktop(provider)) return addField(sha, "key");
  addWholeAuth(sha, provider);
}

digest::Bytes32 digestOf(const ConfiguredProvider& provider,
                         void (*auth)(digest::Sha256& sha, const ConfiguredProvider& provider)) {
  digest::Sha256 sha;
  sha.update("tarv-configured-provider-v1");
  addField(sha, provider.name);
  addField(sha, protocolName(provider.protocol));
  addField(sha, provider.baseUrl);
  auth(sha, provider);
  // Added only for a mod, so the same endpoint gets another digest in settings than in a mod.
  if (provider.modFolder) addField(sha, *provider.modFolder);
  return sha.finish();
}

}  // namespace

std::string_view protocolName(Protocol protocol) {
  switch (protocol) {
    case Protocol::openaiChatCompletions:
      return "openai-chat-completions";
    case Protocol::openaiResponses:
      return "openai-responses";
    case Protocol::anthropicMessages:
      return "anthropic-messages";
  }
  return {};
}

const ConfiguredProvider* findConfiguredProvider(const std::vector<ConfiguredProvider>& providers,
                                                 std::string_view name) {
  for (const ConfiguredProvider& provider : providers) {
    if (provider.name == name) return &provider;
  }
  return nullptr;
}

std::array<std::uint8_t, 32> configuredProviderDigest(const ConfiguredProvider& provider) {
  return digestOf(provider, addAuth);
}

bool isConnectionOf(const ConfiguredProvider& provider, const std::array<std::uint8_t, 32>& digest) {
  return digest == configuredProviderDigest(provider) || digest == digestOf(provider, addWholeAuth);
}

}  // namespace tarv::connections
