/*
 * Serves tool calls that list, search, add, update, toggle or delete memory notes. memory_manage
 * picks the branch by the call's action; the three that change an existing note first find it
 * through resolve_memory_id, which accepts global notes and those of the call's project. A change
 * to a global note must pass ask_for_global before the store is written. Errors leave each step
 * through TRY as an Outcome, and memory_tool turns them into text.
 */
#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "src/memory/search.h"
#include "src/tools/handlers.h"

namespace tarv::app_tools {
namespace {

// Keeps nothing and an empty text apart: a missing member gets the caller's default through
// value_or, while a given "" stays as it is.
std::optional<std::string> text_of(const json::Value& input, std::string_view key) {
  const std::string* text = json::stringMember(input, key);
  return text ? std::optional(*text) : std::nullopt;
}

// The note that the call names, when the task's project may change it.
Outcome<MemoryNote> resolve_memory_id(const ToolCall& call) {
  const json::Value* given = call.input.find("id");
  const auto id = given ? given->integer() : std::nullopt;
  if (!id) return told("Missing memory id");
  const std::string key = memory::project_key(call.folder);
  for (MemoryNote& note : memory::list_memories()) {
    // A note of another project gets the same answer as an id that doesn't exist. The reference is
    // not const so that the note can be moved out of the list.
    if (note.id == *id && (note.is_global() || note.matches_project(key))) return std::move(note);
  }
  return told(fmt::format("No memory #{} in this project.", *id));
}

// A global note stands in the instructions of every later task: no page that the model reads may put one
// there.
Outcome<> ask_for_global(const ToolCall& call, std::string_view content,
                         const char* question = "Remember this in every project") {
  // Without an ask callback the answer is no.
  if (call.ask && call.ask(question, std::string(content))) return {};
  return told("The user did not allow a change of notes for all projects.");
}

Outcome<std::string> add(const ToolCall& call) {
  // Whatever isn't "project", in upper or lower case, counts as global: a misspelt "projct" asks
  // the user too. So does a folder without a project key.
  const bool global = !text::equalsIgnoreCase(text_of(call.input, "scope").value_or("project"), "project") ||
                      memory::project_key(call.folder).empty();
  if (global) TRY(ask_for_global(call, json::textMember(call.input, "content")));
  const MemoryNote note = TRY(memory::add_memory(
      text_of(call.input, "scope").value_or("project"), call.folder, json::textMember(call.input, "category"),
      json::textMember(call.input, "content"), json::textMember(call.input, "tags")));
  return fmt::format("Saved memory #{} ({}): {}", note.id, note.scope, note.content);
}

std::string search(const ToolCall& call) {
  const json::Value* given = call.input.find("limit");
  // A missing or unreadable limit gives 8; 0 is raised to 1 and 100 is cut to 25.
  const std::uint64_t limit =
      std::clamp<std::uint64_t>(given ? given->unsignedInteger().value_or(8) : 8, 1, 25);
  const std::string_view query = json::textMember(call.input, "query");
  json::Array matches;
  for (const MemoryNote& note : memory::search_memories(memory::list_memories(), call.folder, query, limit)) {
    matches.push_back(json::Object{{"id", note.id},
                                   {"scope", note.scope},
                                   {"category", note.category},
                                   {"content", note.content},
                                   {"tags", note.tags}});
  }
  return json::toIndentedText(json::Object{{"query", query}, {"matches", std::move(matches)}});
}

std::string list(const ToolCall& call) {
  constexpr std::size_t most = 40;
  const std::string_view scope = json::textMember(call.input, "scope");
  const std::string key = memory::project_key(call.folder);
  json::Array notes;
  for (const MemoryNote& note : memory::list_memories()) {
    const bool wanted = scope.empty() || scope == "all" || scope == note.scope;
    // Scope "all" lets in the notes of other projects; any other scope, or none, keeps to global
    // notes and those of this project.
    const bool here = scope == "all" || note.is_global() || note.matches_project(key);
    // With 50 fitting notes the answer holds the first 40, and count says 40, not 50.
    if (!wanted || !here || notes.size() == most) continue;
    notes.push_back(json::Object{{"id", note.id},
                                 {"scope", note.scope},
                                 {"project_path", note.project_path},
                                 {"category", note.category},
                                 {"content", note.content},
                                 {"tags", note.tags},
                                 {"enabled", note.enabled}});
  }
  const std::uint64_t count = notes.size();
  return json::toIndentedText(json::Object{{"count", count}, {"memories", std::move(notes)}});
}

}  // namespace

Outcome<std::string> memory_manage(const ToolCall& call) {
  const std::string action = text_of(call.input, "action").value_or("list");
  if (action == "list") return list(call);
  if (action == "search") return search(call);
  if (action == "add") return add(call);
  if (action != "update" && action != "toggle" && action != "delete")
    return told(fmt::format("Unknown memory_manage action: {}", action));

  const MemoryNote note = TRY(resolve_memory_id(call));
  const std::int64_t id = note.id;
  if (action == "update") {
    // The user is shown the new text here, but on delete and toggle the text that the note already
    // has.
    if (note.is_global()) TRY(ask_for_global(call, json::textMember(call.input, "content")));
    TRY(memory::update_memory(id, json::textMember(call.input, "content"), text_of(call.input, "category"),
                              text_of(call.input, "tags")));
    return fmt::format("Updated memory #{}.", id);
  }
  if (action == "delete") {
    if (note.is_global()) TRY(ask_for_global(call, note.content, "Forget this in every project"));
    TRY(memory::delete_memory(id));
    return fmt::format("Deleted memory #{}.", id);
  }
  const json::Value* given = call.input.find("enabled");
  // Sets a state instead of flipping it: without a boolean "enabled" the note ends up enabled,
  // whatever it was before.
  const bool enabled = given ? given->boolean().value_or(true) : true;
  // Asks in both directions, but not when the global note already has the wanted state, as nothing
  // changes then.
  if (enabled != note.enabled && note.is_global())
    TRY(ask_for_global(call, note.content,
                       enabled ? "Remember this in every project" : "Forget this in every project"));
  TRY(memory::set_memory_enabled(id, enabled));
  return fmt::format("Memory #{} {}.", id, enabled ? "enabled" : "disabled");
}

std::string memory_tool(const ToolCall& call) {
  const auto done = memory_manage(call);
  return done ? *done : fmt::format("Memory error: {}", done.error());
}

}  // namespace tarv::app_tools
