/*
 * Creates, changes, deletes and lists folios for the model, with the call's session as the set
 * that each store call works on. Creating and updating share one path, which fills what the call
 * leaves out from the folio as it was or from a default one.
 */
#include <fmt/format.h>

#include "src/store/folios.h"
#include "src/tools/handlers.h"

namespace tarv::app_tools {
namespace {

std::string list(std::string_view set) {
  std::string text;
  json::JsonWriter json(text);
  json.beginArray();
  for (const Folio& folio : folios::list_folios(set)) {
    json.beginObject()
        .member("id", folio.id)
        .member("title", folio.title)
        .member("kind", folio.kind)
        .endObject();
  }
  json.endArray();
  return text;
}

}  // namespace

std::string folio_tool(const ToolCall& call) {
  const auto text = [&](std::string_view key) { return json::textMember(call.input, key); };
  const std::string_view action = text("action"), id = text("id");
  if (action == "create" || action == "update") {
    // An update keeps what it doesn't name.
    const auto before = action == "update" ? folios::find_folio(call.session, id) : std::nullopt;
    const auto given = [&](std::string_view key, std::string_view otherwise) {
      // An empty title or kind counts as not given, but an empty content counts when the key is
      // there, so an update can clear it.
      const bool named = call.input.find(key) != nullptr && (key == "content" || !text(key).empty());
      return named ? text(key) : otherwise;
    };
    // `given` may return views into `kept`, so it must live until the save. An update with an
    // unknown id starts from the same defaults as a create.
    const Folio kept = before.value_or(Folio{.title = "Untitled"});
    const auto saved = folios::save_folio(call.session, id, given("title", kept.title),
                                          given("kind", kept.kind), given("content", kept.content));
    if (!saved) return fmt::format("Failed to save folio: {}", saved.error());
    return fmt::format("Folio '{}' saved (id: {}).", saved->title, saved->id);
  }
  // Any other action lists, also a missing or misspelt one, so only an exact "delete" deletes.
  if (action != "delete") return list(call.session);
  const auto deleted = folios::delete_folio(call.session, id);
  if (!deleted) return fmt::format("Failed to delete folio: {}", deleted.error());
  // The outcome holds a bool: a folio that wasn't there is told apart from a failure of the store.
  return *deleted ? fmt::format("Deleted folio '{}'.", id) : fmt::format("There is no folio '{}'.", id);
}

}  // namespace tarv::app_tools
