// Connections that an older Tarv wrote, or one that stood elsewhere.
#include "engine/base/text/text.h"
#include "src/config/connections.h"
#include "src/config/keys.h"
#include "src/config/providers.h"

namespace tarv::config {

namespace {

// Whether the engine asks this program for the key, and by which command; none for the user's own programs.
std::string own_command(const json::Value& auth) {
  // The second word decides. With type "command", a command of [program, "kimi-token"] yields
  // "kimi-token"; a command that is no array, has fewer than two words or has a second word that
  // is no string yields an empty string, which repair takes as not ours.
  const json::Value* command = auth.find("command");
  const json::Array* words = command ? command->array() : nullptr;
  const std::string* word = words && words->size() > 1 ? (*words)[1].string() : nullptr;
  const bool ours = word && text::isOneOf(*word, {"provider-key", "kimi-token", "copilot-token"});
  return ours && json::textMember(auth, "type") == "command" ? *word : std::string();
}

// Whether its thinking levels are budgets, which Anthropic's newer models refuse.
bool has_budgets(const json::Value* model) {
  const json::Value* efforts = model ? model->find("reasoning_efforts") : nullptr;
  // A missing model or one without an object of efforts counts as having no budgets, so callers
  // can hand over the result of find unchecked.
  if (!efforts || !efforts->object()) return false;
  return std::ranges::any_of(*efforts->object(), [](const json::Member& effort) {
    const json::Value* thinking = effort.value.find("thinking");
    return thinking && thinking->find("budget_tokens");
  });
}

// What the user wrote stays.
void add_missing(json::Value& models, std::string_view name, const json::Value& known) {
  json::Value* own = models.find(name);
  const json::Value* efforts = known.find("reasoning_efforts");
  // A missing entry, or one that is no object, is replaced whole. In an object only absent efforts
  // are filled in; its other members are left alone.
  if (!own || !own->object()) {
    models.set(name, known);
  } else if (efforts && !own->find("reasoning_efforts")) {
    own->set("reasoning_efforts", *efforts);
  }
}

// Without levels in its definition, a model has no slider for them.
void add_thinking_levels(std::string_view name, json::Value& connection) {
  const std::string_view protocol = json::textMember(connection, "protocol");
  const ModelCatalog known =
      builtin_model_catalog(name, protocol.empty() ? "openai-chat-completions" : protocol);
  const bool outdated = name == "anthropic";
  // This has to come before add_missing, which would otherwise find efforts in place and keep the
  // outdated ones.
  if (outdated && has_budgets(connection.find("model_defaults"))) connection.remove("model_defaults");
  if (known.defaults.find("reasoning_efforts")) add_missing(connection, "model_defaults", known.defaults);
  // Leaving here keeps an empty model_metadata out of a connection with no known models, which
  // would count as a change and be stored.
  if (known.models.object()->empty()) return;
  const json::Value* given = connection.find("model_metadata");
  if (!given || !given->object()) connection.set("model_metadata", json::Object());
  // Looked up only now, because the line above may have just created the object.
  json::Value& models = *connection.find("model_metadata");
  for (const auto& [id, model] : *known.models.object()) {
    // The entry goes only if the catalog's own one has no budgets any more; add_missing then
    // copies the known entry whole.
    if (outdated && has_budgets(models.find(id)) && !has_budgets(&model)) models.remove(id);
    add_missing(models, id, model);
  }
}

// Works on the connection in place and compares it with the copy taken first, so the result is
// false when no step changed a value.
bool repair(std::string_view name, json::Value& connection, bool has_key) {
  const json::Value before = connection;
  // Renamed before add_thinking_levels, which looks up the catalog by protocol.
  if (json::textMember(connection, "protocol") == "openai-compatible")
    connection.set("protocol", "openai-chat-completions");
  if (!connection.find("fetch_models")) connection.set("fetch_models", true);
  add_thinking_levels(name, connection);
  if (json::Value* auth = connection.find("auth")) {
    const std::string command = own_command(*auth);
    const json::Value ours = key_command_auth(name);
    // A provider-key auth is renewed whole, and a bearer one only when a key is stored under this
    // name. The other commands of ours keep their words but for the first, the program:
    // ["/old/tarv", "kimi-token"] gets the current program and keeps "kimi-token".
    if (command == "provider-key" || (has_key && json::textMember(*auth, "type") == "bearer")) {
      *auth = ours;
    } else if (!command.empty()) {
      // own_command gave a word, so the array is known to exist and to hold at least two entries.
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
    // Repaired as a copy, since the settings read above are constant and are being walked. A
    // failed store is passed over and the loop goes on.
    json::Value repaired = connection;
    if (repaired.object() && repair(name, repaired, keys.contains(name)))
      (void)store_connection(name, repaired);
  }
}

}  // namespace tarv::config
