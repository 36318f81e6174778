/*
 * Connects a provider once the user has signed in, with a separate flow for each provider name.
 * connect picks the flow, which talks to the user through the given Person and leaves its result
 * in the configuration. Flows that end with a plain key go through store_key; those that need a
 * token command, or no key, go through store_signed_in. Steps are chained with TRY, so the first
 * failure ends the flow and its message reaches the caller.
 */
#include "src/accounts/connect.h"

#include "engine/base/system/process.h"
#include "engine/base/text/text.h"
#include "engine/base/version.h"
#include "src/accounts/device_code.h"
#include "src/accounts/kimi.h"
#include "src/accounts/mimo.h"
#include "src/accounts/openrouter.h"
#include "src/config/connections.h"
#include "src/config/providers.h"

namespace tarv::sign_ins {
namespace {

// What a sign-in gives in place of a key is renewed by a command of ours.
Outcome<> store_signed_in(const std::string& provider, json::Value auth, json::Value headers = {}) {
  const config::ProviderPreset* preset = config::find_preset(provider);
  if (!preset) return told("unknown provider");
  const std::string_view protocol = config::protocols[preset->protocol].id;
  auto [defaults, models] = config::builtin_model_catalog(provider, protocol);
  // The catalog may not list the preset's default model, so it gets the general defaults here.
  // This has to happen before defaults is moved into the entry below.
  if (!models.find(preset->default_model)) models.set(preset->default_model, defaults);
  json::Value entry = json::Object{{"protocol", protocol},
                                   {"base_url", preset->base_url},
                                   {"auth", std::move(auth)},
                                   {"fetch_models", true},
                                   {"tool_choice_mode", "send"},
                                   {"model_defaults", std::move(defaults)},
                                   {"model_metadata", std::move(models)}};
  if (!headers.isNull()) entry.set("headers", std::move(headers));
  // The connection is stored before the model setting that belongs to it, and use_if_none_is_ready
  // comes last, once connection, model and key are all saved.
  TRY(config::store_connection(provider, std::move(entry)));
  TRY(config::change_settings(UserPatch{.set = {{"models." + provider, preset->default_model}}}));
  TRY(config::save_provider_key(provider, config::signed_in));
  return config::use_if_none_is_ready(provider);
}

Outcome<> store_key(const std::string& provider, const SecretString& key) {
  const config::ProviderList list = config::load_providers();
  // A provider already in the list keeps its entry and only gets the new key.
  if (std::ranges::find(list.entries, provider, &config::ProviderEntry::name) == list.entries.end())
    TRY(config::add_preset_provider(provider));
  return config::save_provider_key(provider, key.view());
}

// Without them GitHub answers no token that was made for an editor.
json::Value editor_headers() {
  return json::Object{{"Editor-Version", "Tarv/" + std::string(engineVersion)},
                      {"Copilot-Integration-Id", "vscode-chat"}};
}

Outcome<> connect_copilot(const Person& person) {
  const SecretString token = TRY(github_device_sign_in(person));
  // store_signed_in saves config::signed_in as the key of copilot, so the GitHub token has to be
  // saved after it. The copilot-token command reads that key later and trades it for a Copilot
  // token.
  TRY(store_signed_in("copilot", config::token_command_auth("copilot-token"), editor_headers()));
  TRY(config::remove_provider_key("copilot"));  // with the token that belonged to the sign-in before
  return config::save_provider_key("copilot", token.view());
}

Outcome<> connect_kimi(const Person& person) {
  // The tokens are saved first, so that the kimi-token command named in the connection finds them
  // from its first run.
  TRY(kimi::save_tokens(TRY(kimi_device_sign_in(person))));
  json::Value headers = json::Object{};
  for (const auto& [name, value] : kimi::identity_headers()) headers.set(name, value);
  return store_signed_in("kimi-code", config::token_command_auth("kimi-token"), std::move(headers));
}

Outcome<> connect_mimo(const Person& person) {
  const json::Value answer = TRY(mimo::sign_in(person));
  const std::string_view key = json::textMember(answer, "sk");
  if (key.empty())
    return told("MiMo did not send a key. Check that your account has the API platform turned on.");
  TRY(store_key("mimo", SecretString(key)));
  const std::string_view address = json::textMember(answer, "url");
  // The address is optional: without an https one the connection stays as store_key left it.
  // Otherwise base_url is changed in a copy of the stored entry, which is written back whole.
  if (!address.starts_with("https://")) return {};
  json::Value connection = *config::read_settings().find("providers")->find("mimo");
  connection.set("base_url", address);
  return config::store_connection("mimo", std::move(connection));
}

// The address that a command has printed; empty when there is none.
std::string address_in(std::string_view text) {
  const std::size_t start = text.find("https://");
  if (start == text.npos) return {};
  // Without a delimiter the count is huge and substr stops at the end of the text. With the
  // address at 9 and a quote at 40, 31 characters are taken.
  return std::string(text.substr(start, text.find_first_of(" \t\r\n\"'<>", start) - start));
}

// The command prints a page to sign in on and ends; only when it says so the user is signed in.
Outcome<> connect_ollama(const Person& person) {
  constexpr int most_tries = 150;
  bool shown = false;
  // Each round runs the command anew to learn whether the user is done. 150 rounds with a 2 second
  // wait give at least five minutes.
  for (int i = 0; i < most_tries; i++) {
    process::RunOptions options;
    options.arguments = {"ollama", "signin"};
    const auto result = process::run(options);
    if (!result) return told("Install Ollama first, from ollama.com");
    const std::string output = result->output + result->errorOutput;
    if (output.contains("already signed in"))
      return store_signed_in("ollama-cloud", json::Object{{"type", "none"}});
    if (output.contains("refused") || output.contains("connect to"))
      return told("Start the Ollama app, then try again");
    const std::string page = address_in(output);
    if (page.empty()) return told("Ollama sign-in did not finish");
    // exchange gives false in the first round alone, so the page is opened once and later rounds
    // just ask again.
    if (!std::exchange(shown, true) && !person.browse(page)) return told("Could not open the browser");
    if (!wait_seconds(2, person.cancel)) return told("Sign-in was cancelled");
  }
  return told("Sign-in timed out");
}

}  // namespace

Outcome<> connect(const std::string& provider, const Person& person) {
  if (provider == "copilot") return connect_copilot(person);
  if (provider == "kimi-code") return connect_kimi(person);
  if (provider == "mimo") return connect_mimo(person);
  if (provider == "ollama-cloud") return connect_ollama(person);
  if (provider == "openrouter")
    return store_key(provider, TRY(openrouter::sign_in_loopback(person.browse, person.cancel)));
  return told("Could not sign in");
}

}  // namespace tarv::sign_ins
