/*
 * Walks the previous store and gives a reason for folders that stay there. An entry is classified
 * first and then looked up in the new store under the same id: one that can be read there was
 * converted, and its source record tells what was left out. A subagent without a converted copy is
 * traced to its parent, whose own state picks the wording. Sessions not yet converted, and
 * subagents whose parent's folder is a session, are passed over.
 */
#include "engine/sessions/conversion/kept_folders.h"

#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/sessions/conversion/left_out.h"
#include "engine/sessions/conversion/previous_folders.h"
#include "engine/sessions/previous/previous_session.h"
#include "engine/sessions/saved_session.h"

namespace tarv::sessions {
namespace {

// A file that is missing, over the limit, not a JSON object or without a string parent_id only
// passes the question on to the next name.
std::optional<std::string> parentOf(const fs::Folder& previous, const std::string& id) {
  for (const std::string_view name : {"owner.json", "control.json"}) {
    const auto text = fs::readFile(previous, fmt::format("{}/subagent/{}", id, name), {.limit = 524'289});
    const auto value = text ? json::parseObject(*text) : std::nullopt;
    const std::string* parent = value ? json::stringMember(*value, "parent_id") : nullptr;
    if (parent) return *parent;
  }
  return std::nullopt;
}

// Of a subagent that no conversion has taken along.
std::string reasonForOrphan(SessionStore& store, const std::string& parent, PreviousKind parentFolder) {
  // Parents that are sessions were skipped by the caller, so the parent is a subagent here or has
  // no folder that could be classified. Only the latter is looked up in the new store.
  if (parentFolder == PreviousKind::subagent)
    return fmt::format("its parent session {} can't be read, so it stays with it", parent);
  const auto saved = readSession(store, parent);
  if (!saved) return fmt::format("its parent session {} is gone, so no tarv opens it", parent);
  return saved->log.created.child
             ? fmt::format("it is a subagent of the earlier subagent {}, which no tarv opens", parent)
             : fmt::format("its parent {} does not list it, so no tarv opens it", parent);
}

KeptFolder describeConverted(const std::string& id, const SavedSession& saved) {
  const auto& text = saved.log.state.value(SetKey::v1Source);
  const auto source = text ? parseSourceRecord(*text, id) : std::nullopt;
  // The larger of the files listed and the total recorded, as the list ends at 32: with 40 left
  // out it is 40. Without a usable record it is 0.
  const std::uint64_t count = source ? source->leftOutCount() : 0;
  if (count == 0)
    return {id, "tarv converted it already, so anything an older tarv added since stays only in this folder"};
  // A total of 1 can come with an empty list, when the entry had an unknown cause; the wording
  // below then does without the name.
  if (count == 1 && source->leftOut.size() == 1)
    return {
        id,
        fmt::format("tarv converted it already without {}, so this folder keeps it", source->leftOut[0].file),
        true};
  return {id,
          fmt::format("tarv converted it already without {} of its files, so this folder keeps them", count),
          true};
}

}  // namespace

Result<std::vector<KeptFolder>> listKeptFolders(SessionStore& store) {
  std::vector<KeptFolder> kept;
  const auto previous = TRY(store.previousStore());
  if (!previous) return kept;
  for (const fs::Entry& entry : TRY(fs::list(*previous))) {
    const std::string& id = entry.name;
    if (entry.kind != fs::FileKind::folder || !isPreviousId(id)) continue;
    const auto kind = classifyPrevious(*previous, id);
    if (!kind || *kind == PreviousKind::none) continue;
    const auto saved = readSession(store, id);
    if (saved) {
      kept.push_back(describeConverted(id, *saved));
      continue;
    }
    if (*kind == PreviousKind::session) continue;  // told as one that wasn't converted
    if (saved.error() != Error::NotFound && saved.error() != Error::InvalidArgument) {
      kept.push_back(
          {id, fmt::format("tarv can't read its converted copy ({}), so this folder stays as it is",
                           errorName(saved.error()))});
      continue;
    }
    const auto parent = parentOf(*previous, id);
    const auto parentFolder =
        parent ? classifyPrevious(*previous, *parent).value_or(PreviousKind::none) : PreviousKind::none;
    if (parentFolder == PreviousKind::session) continue;  // belongs to that one
    kept.push_back({id, parent ? reasonForOrphan(store, *parent, parentFolder)
                               : "it names no parent session, so no tarv opens it"});
  }
  return kept;
}

}  // namespace tarv::sessions
