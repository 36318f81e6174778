// The model providers that the user can choose from, and what each still needs. Everything here reads and
// writes files: not for drawing code.
#pragma once

#include "src/config/keys.h"

namespace tarv::config {

enum class CredentialKind : std::uint8_t { sign_in, api_key, none };

struct ProviderEntry {
  std::string name;                     // its key in settings.json
  std::string label;                    // as users read it
  std::optional<std::string> key_hint;  // "…" and the last four characters of the key
  std::optional<std::string> base_url;
  std::optional<std::string> protocol;
  std::optional<std::string> model;
  std::optional<std::string> engine_provider;  // the engine's name of a built-in one
  bool builtin = false;
  bool ready = false;
  bool oauth = false;  // signs in inside the desktop
  CredentialKind credential = CredentialKind::none;
};

struct ProviderList {
  std::optional<std::string> active;
  std::vector<ProviderEntry> entries;
};

// The two with a sign-in of their own first, then those of settings.json.
ProviderList load_providers();
bool has_configured_provider();

struct ProtocolInfo {
  std::string_view id;
  std::string_view label;
};
inline constexpr ProtocolInfo protocols[] = {{"openai-chat-completions", "OpenAI compatible"},
                                             {"anthropic-messages", "Anthropic"},
                                             {"openai-responses", "OpenAI Responses"}};

// A service that is known by name.
struct ProviderPreset {
  std::string_view name;
  std::string_view label;
  std::string_view base_url;
  std::string_view default_model = {};
  int protocol = 0;  // an index of `protocols`
  bool needs_key = true;
};
std::span<const ProviderPreset> provider_presets();
const ProviderPreset* find_preset(std::string_view name);
// As an entry of the list that is not connected yet.
ProviderEntry preset_entry(const ProviderPreset& preset);
bool is_oauth_provider(std::string_view name);

// Refuses names and addresses that the engine would refuse, and a name that is in use for another address.
Outcome<> save_custom_provider(std::string_view name, std::string_view base_url, std::string_view protocol,
                               std::string_view default_model, bool needs_key);
Outcome<> add_preset_provider(std::string_view name);
Outcome<> remove_provider(std::string_view name);
// "provider/model", from now on.
Outcome<> select_model(std::string_view selection);
// After a provider became ready: makes it the one in use while there is no usable one.
// It gets the first model that it lists, unless one was chosen.
Outcome<> use_if_none_is_ready(std::string_view name);
Outcome<> use_any_ready_one();  // after the one in use has gone

struct ModelCatalog {
  json::Value defaults;  // what holds for all models of a provider
  json::Value models;    // what differs, by model id
};
ModelCatalog builtin_model_catalog(std::string_view name, std::string_view protocol);

}  // namespace tarv::config
