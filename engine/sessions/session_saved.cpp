// Texts that a session keeps to be read again by name.
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/history.h"
#include "engine/sessions/saved_result.h"
#include "engine/sessions/session.h"
#include "engine/sessions/tool_files.h"

namespace tarv::sessions {
namespace {

// Puts the store's errors into words about blobs for saveResult, saveNamed and readSaved. An error
// without a case of its own passes through unchanged, such as NoSpaceLeft.
Error blobFailure(Error error) {
  switch (error) {
    case Error::TooLarge:
      return Error::BlobTooLarge;
    case Error::SessionClosed:
      return Error::BlobStoreClosed;
    case Error::NotFound:
    case Error::InvalidArgument:
      return Error::BlobNotFound;
    case Error::Corrupt:
      return Error::BlobDamaged;
    case Error::Io:
    case Error::InvalidTransition:
      return Error::BlobStoreFailed;
    default:
      return error;
  }
}

}  // namespace

// The name carries the blob's id, so readSaved finds the text through blobOfFile without an entry
// in saved_. Unlike saveNamed, this leaves in pendingBlobs_ whatever storeBlob put there.
Result<std::string> Session::saveResult(std::string_view text) {
  Lock lock(mutex_);
  auto blob = storeBlob(text);
  if (!blob) return fail(blobFailure(blob.error()));
  return fmt::format("result-{}.txt", *blob);
}

Result<> Session::saveNamed(const std::string& name, std::string_view text) {
  Lock lock(mutex_);
  const std::size_t pending = pendingBlobs_.size();
  auto blob = storeBlob(text);
  if (!blob) return fail(blobFailure(blob.error()));
  pendingBlobs_.resize(pending);  // the record of the names refers to it
  // Saving under a name again replaces the blob it stands for, while savedDue_ keeps both until a
  // compaction is committed.
  saved_[name] = *blob;
  savedDue_.push_back(std::move(*blob));
  return {};
}

// Which blob each saved name stands for. The map is a blob itself; the records refer to all blobs that are
// new.
Result<Session::Records> Session::namesToRecord() {
  // Nothing to record when no name was saved since the last compaction. Otherwise the whole map is
  // written, not just the new names.
  return savedDue_.empty() ? Records() : recordMap(SetKey::compactionRecords, saved_, savedDue_);
}

Result<Session::Records> Session::recordMap(SetKey key, const std::map<std::string, std::string>& map,
                                            std::vector<std::string> newBlobs) {
  std::string text;
  json::JsonWriter writer(text);
  writer.beginObject();
  for (const auto& [name, blob] : map) writer.member(name, blob);
  writer.endObject();
  const std::string mapBlob = TRY(journal_->storeBlob(text, true));
  // The map's own blob needs a record that refers to it as well. It also means the list is not
  // empty, so there is at least one record.
  newBlobs.push_back(mapBlob);
  constexpr std::size_t mostIds = 4096;
  Records records;
  // Spreads the ids over records of at most 4096. With 5000 blobs, the map's included, the first
  // record takes 4096 and the second 904. Each names the same map, so it doesn't matter which one
  // is read last.
  for (std::size_t at = 0; at < newBlobs.size(); at += mostIds) {
    const auto first = newBlobs.begin() + static_cast<std::ptrdiff_t>(at);
    const auto count = static_cast<std::ptrdiff_t>(std::min(mostIds, newBlobs.size() - at));
    records.push_back(SetValue{
        .key = key, .value = fmt::format(R"({{"map":"{}"}})", mapBlob), .blobs = {first, first + count}});
  }
  return records;
}

Result<std::string> Session::storeFile(const fs::File& file, std::uint64_t size) {
  return journal_->storeBlobFile(file, size);
}

// The lock is held from reading the old map to committing the merged one, or two callers could
// overwrite each other's files. A name that is there already gets the new blob.
Result<> Session::addMoved(const std::map<std::string, std::string>& files) {
  Lock lock(mutex_);
  std::map<std::string, std::string> all = TRY(readMoved());
  std::vector<std::string> blobs;
  for (const auto& [name, blob] : files) {
    all.insert_or_assign(name, blob);
    blobs.push_back(blob);
  }
  TRY(journal_->commit(TRY(recordMap(SetKey::movedFiles, all, std::move(blobs)))));
  return {};
}

Result<std::map<std::string, std::string>> Session::readMoved() const {
  const std::optional<std::string> reference = journal_->state().value(SetKey::movedFiles);
  if (!reference) return std::map<std::string, std::string>();
  return readSavedNames(TRY(journal_->source()).blobs, *reference);
}

Result<> Session::compact(const CompactedSummary& summary, const HistoryPosition& from) {
  Lock lock(mutex_);
  std::string data = TRY(writeCompaction(TRY(journal_->source()), journal_->state(), summary, from));
  // The names go into the same commit as the compaction, ahead of it. savedDue_ is cleared only
  // once that commit has succeeded, so after a failure the next attempt records them again.
  Records records = TRY(namesToRecord());
  records.push_back(Compacted{.turn = {}, .data = std::move(data)});
  const std::uint64_t last = TRY(journal_->commit(std::move(records)));
  savedDue_.clear();
  return journal_->awaitDurable(last);
}

// Looks in three places: the id within the name itself, then saved_, which wins over it, and the
// moved files only when both know nothing.
Result<std::string> Session::readSaved(std::string_view name) const {
  std::optional<std::string> blob = blobOfFile(name);
  {
    Lock lock(mutex_);
    if (auto saved = saved_.find(std::string(name)); saved != saved_.end()) blob = saved->second;
  }
  if (!blob) {  // perhaps it was brought in
    const auto moved = TRY(readMoved());
    const auto file = std::ranges::find_if(moved, [&](const auto& entry) {
      const std::string_view path = entry.first;
      // Compares the last part of the path: "a/b.txt" matches "b.txt". Without a slash rfind gives
      // npos, and npos + 1 is 0, so the whole path is compared.
      return path.substr(path.rfind('/') + 1) == name;
    });
    if (file != moved.end()) blob = file->second;
  }
  if (!blob) return fail(Error::BlobNotFound);
  auto source = journal_->source();
  if (!source) return fail(blobFailure(source.error()));
  auto text = blobs::read(source->blobs, *blob);
  if (!text) return fail(blobFailure(text.error()));
  return text;
}

std::vector<std::string> Session::savedNames() const {
  Lock lock(mutex_);
  std::vector<std::string> names;
  for (const auto& [name, blob] : saved_) names.push_back(name);
  return names;
}

std::string Session::toolFolder() const {
  return sessions::toolFolder(journal_->store(), id());
}

}  // namespace tarv::sessions
