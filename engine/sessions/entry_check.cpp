/*
 * Decides whether one log record is fit to be recorded, looking at nothing but the record.
 * checkEntry hands the variant to a stateless visitor that needs an overload for each kind, so a
 * kind without a rule does not compile. TRY ends a check at the first failure, so the order of the
 * tests decides which error the caller sees. Blob ids are tested without a folder at hand: whether
 * the blobs exist is not looked at here.
 */
#include "engine/sessions/entry_check.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/index.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {
namespace {

struct EntryCheck {
  Result<> require(bool good) const { return good ? Result<>() : fail(Error::InvalidArgument); }
  Result<> blobIds(const std::vector<std::string>& ids) const {
    return require(std::ranges::all_of(ids, blobs::isId));
  }
  Result<> childEntry(const std::string& child, const std::string& workId,
                      const std::optional<std::string>& data) const {
    TRY(require(isSessionId(child) && text::isValidUtf8Bounded(workId, 255)));
    if (!data) return {};
    // Absent data has already passed. The size comes before validateRawValue, so 4097 bytes fail
    // as TooLarge whatever they hold.
    if (data->size() > 4096) return fail(Error::TooLarge);
    return validateRawValue(*data);
  }

  Result<> operator()(const Item& item) const {
    // The test for empty is needed because all_of holds for an empty range. "tool_2" passes,
    // "Tool" does not.
    TRY(require(!item.type.empty() && item.type.size() <= 32 && std::ranges::all_of(item.type, [](char c) {
      return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_';
    })));
    TRY(blobIds(item.blobs));
    return validateRawValue(item.data);
  }
  Result<> operator()(const Compacted& entry) const { return validateRawValue(entry.data); }
  Result<> operator()(const SetValue& entry) const {
    TRY(blobIds(entry.blobs));
    TRY(validateRawValue(entry.value));
    // The first byte is enough to tell a JSON string from other values, since validateRawValue has
    // already gone through the whole of it. In an empty string, index 0 reads the terminating
    // null, which is refused.
    if (entry.key == SetKey::title || entry.key == SetKey::workspace || entry.key == SetKey::clientPrompt)
      return require(entry.value[0] == '"');
    if (entry.key != SetKey::language) return {};
    // The limit applies to the parsed text and not to its JSON form, so quotes and escapes do not
    // count towards the 24 bytes.
    auto language = json::parseStringValue(entry.value);
    return require(language && !language->empty() && language->size() <= 24);
  }
  Result<> operator()(const ChildSpawned& entry) const {
    return childEntry(entry.child, entry.workId, entry.data);
  }
  Result<> operator()(const ChildFinished& entry) const {
    return childEntry(entry.child, entry.workId, entry.data);
  }
  Result<> operator()(const InputAccepted& entry) const {
    // 0x3f0000 is 4128768 bytes. Testing the limits first refuses an oversized text before the
    // UTF-8 check has to read through it.
    if (entry.text.size() > 0x3f0000 || entry.images.size() > 64) return fail(Error::TooLarge);
    TRY(blobIds(entry.blobs));
    TRY(require(entry.id != 0 && !entry.text.empty() && utf8::isValid(entry.text)));
    // An input without images passes, as all_of holds for an empty list. One bad image refuses the
    // whole input.
    return require(std::ranges::all_of(entry.images, [](const InputImage& image) {
      return image.id != 0 && text::isValidUtf8Bounded(image.path, 98'302) &&
             text::isValidUtf8Bounded(image.mediaType, 128) &&
             text::isValidUtf8Bounded(image.snapshotPath, 98'302) && blobs::isId(image.snapshotSha256);
    }));
  }
  Result<> operator()(const InputDelivered& entry) const { return require(entry.id != 0); }
  Result<> operator()(const InputWithdrawn& entry) const { return require(entry.id != 0); }
  Result<> operator()(const TurnStarted&) const { return {}; }
  Result<> operator()(const TurnCommitted&) const { return {}; }
  Result<> operator()(const TurnInterrupted&) const { return {}; }
  Result<> operator()(const TurnCancelling&) const { return {}; }
  // These are the journal's own.
  Result<> operator()(const SessionCreated&) const { return fail(Error::InvalidArgument); }
  Result<> operator()(const Snapshot&) const { return fail(Error::InvalidArgument); }
  Result<> operator()(const Closed&) const { return fail(Error::InvalidArgument); }
};

}  // namespace

Result<> checkEntry(const LogRecord& entry) {
  return std::visit(EntryCheck(), entry);
}

}  // namespace tarv::sessions
