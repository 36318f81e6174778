/*
 * Stores provider keys and hands them out again on request. Saving a key also rewrites a
 * connection with "bearer" authentication, so that it runs this program to get the key. That run
 * ends in provider_key_command, which reads keys.json anew and prints the key as JSON. A later key
 * therefore needs no further change to the connection.
 */
#include "src/config/keys.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/system/output.h"
#include "engine/base/text/text.h"
#include "native/folders.h"
#include "src/config/connections.h"
#include "src/config/providers.h"

namespace tarv::config {

Keys read_keys() {
  Keys keys;
  const auto file = read_json_file(home_path("keys.json"));
  if (!file || !file->object()) return keys;
  for (const json::Member& member : *file->object()) {
    // Members that aren't text are left out; the rest still load.
    if (member.value.string()) keys[member.key] = SecretString(std::string_view(*member.value.string()));
  }
  return keys;
}

Outcome<> save_provider_key(std::string_view name, std::string_view key) {
  // Pasted keys often bring blanks or line ends along.
  key = text::trim(key, text::wideBlanks);
  if (key.empty()) return told("The key is empty");
  // The key is saved before the connection is touched. If a later step fails, the error is
  // reported but the key stays.
  TRY(change_json_file("keys.json", [&](json::Value& keys) -> Outcome<> {
    keys.set(name, key);
    return {};
  }));
  const json::Value settings = read_settings();
  const json::Value* connections = settings.find("providers");
  const json::Value* connection = connections ? connections->find(name) : nullptr;
  const json::Value* auth = connection ? connection->find("auth") : nullptr;
  // No connection yet, or one that gets its key in another way: the work is done with the key
  // saved.
  if (!auth || json::textMember(*auth, "type") != "bearer") return {};
  // A copy, because store_connection replaces the whole definition and the other fields must
  // survive.
  json::Value changed = *connection;
  changed.set("auth", key_command_auth(name));
  TRY(store_connection(name, std::move(changed)));
  return use_if_none_is_ready(name);
}

Outcome<> remove_provider_key(std::string_view name) {
  const std::string_view token_file = name == "copilot"     ? "copilot-token.json"
                                      : name == "kimi-code" ? "kimi-oauth.json"
                                                            : std::string_view();
  // The result is ignored: after a plain key there may be no such file.
  if (!token_file.empty()) (void)fs::deleteFile(fs::here, home_path(token_file));
  return change_json_file("keys.json", [&](json::Value& keys) -> Outcome<> {
    keys.remove(name);
    return {};
  });
}

json::Value key_command_auth(std::string_view name) {
  return json::Object{{"type", "command"},
                      {"command", json::Array{native::installedProgram(), "provider-key", name}}};
}

json::Value token_command_auth(std::string_view command) {
  return json::Object{{"type", "command"}, {"command", json::Array{native::installedProgram(), command}}};
}

int provider_key_command(std::string_view name) {
  const Keys keys = read_keys();
  const auto found = keys.find(name);
  const std::string_view key = found == keys.end() ? std::string_view() : found->second.view();
  // The mark of an account sign-in is no key, so it is refused like a missing one, with nothing on
  // standard output.
  if (text::trim(key, text::wideBlanks).empty() || key == signed_in) {
    (void)output::standardError().write(
        fmt::format("No key saved for {}. Add one in Tarv, Settings, Providers.\n", name));
    return 1;
  }
  std::string answer;
  // Gives one line such as {"token":"KEY"}, with the key escaped as JSON requires.
  json::JsonWriter(answer).beginObject().member("token", key).endObject();
  const auto written = output::standardOutput().write(answer + "\n");
  SecretString::wipe(answer);
  return written ? 0 : 1;
}

}  // namespace tarv::config
