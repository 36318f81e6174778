// Connections that an older Tarv wrote, or one that stood elsewhere.
#include "engine/base/text/text.h"
#include "src/config/connections.h"
#include "src/config/keys.h"

namespace tarv::config {

namespace {

// Whether the engine asks this program for the key, and by which command; none for the user's own programs.
std::string own_command(const json::Value& auth) {
  const json::Value* command = auth.find("command");
  const json::Array* words = command ? command->array() : nullptr;
  const std::string* word = words && words->size() > 1 ? (*words)[1].string() : nullptr;
  const bool ours = word && text::isOneOf(*word, {"provider-key", "kimi-token", "copilot-token"});
  return ours && json::textMember(auth, "type") == "command" ? *word : std::string();
}

bool repair(std::string_view name, json::Value& connection, bool has_key) {
  const json::Value before = connection;
  if (json::textMember(connection, "protocol") == "openai-compatible")
    connection.set("protocol", "openai-chat-completions");
  if (!connection.find("fetch_models")) connection.set("fetch_models", true);
  if (json::Value* auth = connection.find("auth")) {
    const std::string command = own_command(*auth);
    const json::Value ours = key_command_auth(name);
    if (command == "provider-key" || (has_key && json::textMember(*auth, "type") == "bearer")) {
      *auth = ours;
    } else if (!command.empty()) {
      auth->find("command")->array()->front() = ours.find("command")->array()->front();
    }
  }
  return !json::valuesEqual(before, connection);
}

}  // namespace

void repair_connections() {
  const json::Value settings = read_settings();
  const json::Value* connections = settings.find("providers");
  if (!connections || !connections->object()) return;
  const Keys keys = read_keys();
  for (const auto& [name, connection] : *connections->object()) {
    json::Value repaired = connection;
    if (repaired.object() && repair(name, repaired, keys.contains(name)))
      (void)store_connection(name, repaired);
  }
}

}  // namespace tarv::config
