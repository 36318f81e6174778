/*
 * Reads the members of a session's metadata into the session and checks each against its bounds.
 * Small readers fill one value each and tell whether it was valid; the main function calls them in
 * turn and stops at the first failure with a reason that names the member. Values read up to then
 * stay in the session, so it is of use only after true.
 */
#include "engine/sessions/previous/metadata.h"

#include "engine/base/files/durable.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t longestPath = 98'302;
constexpr std::size_t longestTitle = 240;
constexpr std::size_t longestLanguage = 24;

// A missing folder becomes empty text, which fails because it doesn't begin with a slash. Relative
// paths fail for the same reason.
bool readFolder(json::Field field, std::string& folder) {
  folder = field.text().value_or("");
  return folder.starts_with('/') && text::isValidUtf8Bounded(folder, longestPath);
}

// A missing or unsuitable time leaves 0 and fails.
bool readTime(json::Field field, std::int64_t& time) {
  time = static_cast<std::int64_t>(field.count().value_or(0));
  return field.count().has_value();
}

bool readModel(json::Field metadata, ModelRef& model) {
  auto provider = providerFromJson(metadata["provider"].value());
  model.model = metadata["model"].text().value_or("");
  if (provider) model.provider = std::move(*provider);
  return provider && durable::validateField(model.model);
}

// The title is optional: absent is valid and leaves it unset, while one that is given must keep to
// the limit.
bool readTitle(json::Field field, std::optional<std::string>& title) {
  if (!field.given()) return true;
  title = field.text().value_or("");
  return text::isValidUtf8Bounded(*title, longestTitle);
}

}  // namespace

bool isPreviousMetadata(const json::Field& metadata) {
  return metadata["schema_version"].count() == 4;
}

bool readPreviousMetadata(const json::Field& metadata, PreviousSession& session, std::string& reason) {
  auto invalid = [&](std::string_view member) {
    reason = "has no valid " + std::string(member);
    return false;
  };
  if (!readFolder(metadata["workspace_root"], session.workspace)) return invalid("workspace_root");
  if (!readFolder(metadata["origin_workspace_root"], session.originWorkspace))
    return invalid("origin_workspace_root");
  if (!readTime(metadata["created_at_ms"], session.createdMs)) return invalid("created_at_ms");
  if (!readTime(metadata["updated_at_ms"], session.updatedMs)) return invalid("updated_at_ms");
  // The binding must exist before the model is read, as the reader writes straight into it.
  SessionBinding& binding = session.binding.emplace();
  if (!readModel(metadata, binding.model)) return invalid("model");
  if (!readTitle(metadata["title"], session.title)) return invalid("title");
  // Absent flags mean false and aren't an error, unlike the members before them.
  binding.fast = metadata["fast_mode"].boolean().value_or(false);
  binding.ultrafast = metadata["ultrafast_mode"].boolean().value_or(false);
  session.child = metadata["subagent_child"].boolean().value_or(false);

  if (metadata["id"].text() != session.id) {
    reason = "names another session";
    return false;
  }
  session.language = text::trim(metadata["conversation_language"].text().value_or(""));
  // Measured after trimming, in bytes: " en " counts as 2, and only blanks count as empty.
  if (session.language.empty() || session.language.size() > longestLanguage) {
    reason = "has an unknown conversation language";
    return false;
  }
  auto effort = base::parseAutoOrName(metadata["effort"].text().value_or(""));
  if (!effort) {
    reason = "has an unknown effort";
    return false;
  }
  binding.effort = std::move(*effort);
  return true;
}

}  // namespace tarv::sessions
