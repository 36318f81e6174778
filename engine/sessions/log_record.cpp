/*
 * Turns records into lines of JSON and back. encodeRecord writes a fixed head, lets BodyWriter add
 * the members of the record's kind and ends the line with its check value. Reading takes two
 * steps: parseHead reads only the head, in exactly the order it is written, and parseRecord splits
 * the members and fills a record through BodyReader. A caller can thus count or skip a line
 * without parsing its body. Name and type of a kind are tied together by one number, the index of
 * the alternative in LogRecord.
 */
#include "engine/sessions/log_record.h"

#include <limits>

#include <fmt/format.h>

#include "engine/sessions/line.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {
namespace {

// The order must be that of LogRecord's alternatives: encodeRecord looks up the name by
// record.index(), and the index that parseHead finds picks the type to fill. With two names
// swapped, existing logs would have one kind's members read as another's.
constexpr std::string_view kindNames[] = {"session_created",
                                          "turn_started",
                                          "item",
                                          "compacted",
                                          "turn_committed",
                                          "turn_interrupted",
                                          "set",
                                          "child_spawned",
                                          "child_finished",
                                          "snapshot",
                                          "closed",
                                          "input_accepted",
                                          "input_delivered",
                                          "input_withdrawn",
                                          "turn_cancelling"};
// Catches a missing name, but not two names in the wrong order.
static_assert(std::size(kindNames) == std::variant_size_v<LogRecord>);

template <class T>
std::string_view nameOf(const std::string_view* names, T value) {
  // The enumerator's value is the index, so each table must hold its names in the order of the
  // values, from 0 on.
  return names[static_cast<std::size_t>(value)];
}

// Writes a body's members: each begins with a comma.
class Members {
 public:
  explicit Members(std::string& out) : out_(out) {}

  Members& text(std::string_view key, std::string_view value) { return raw(key, lineString(value)); }
  // Puts the value between quotes as it is, which suits the fixed names from the tables. Free text
  // has to go through text(), which uses lineString.
  Members& word(std::string_view key, std::string_view value) {
    name(key);
    ((out_ += '"') += value) += '"';
    return *this;
  }
  Members& number(std::string_view key, std::uint64_t value) {
    name(key);
    out_ += std::to_string(value);
    return *this;
  }
  // The value must already be finished JSON, like an item's data, because nothing is quoted or
  // escaped here.
  Members& raw(std::string_view key, std::string_view value) {
    name(key);
    out_ += value;
    return *this;
  }
  // An empty list writes no member at all. `before` opens the array at the first element and
  // separates the later ones, so the ids a and b give ["a","b"].
  Members& blobs(const std::vector<std::string>& ids) {
    if (ids.empty()) return *this;
    name("blobs");
    char before = '[';
    for (const std::string& id : ids) {
      (out_ += before) += lineString(id);
      before = ',';
    }
    out_ += ']';
    return *this;
  }
  Members& images(const std::vector<InputImage>& images) {
    if (images.empty()) return *this;
    name("images");
    char before = '[';
    for (const InputImage& image : images) {
      ((out_ += before) += "{\"id\":") += std::to_string(image.id);
      // text() begins with a comma, which fits here only because the id was written before it
      // without one, as in {"id":3,"path":
      text("path", image.path).text("media_type", image.mediaType);
      text("snapshot_path", image.snapshotPath).text("snapshot_sha256", image.snapshotSha256);
      out_ += '}';
      before = ',';
    }
    out_ += ']';
    return *this;
  }

 private:
  // The comma can come first because something always stands before a member, the head or an
  // image's id. No member needs to know whether it is the first.
  void name(std::string_view key) { ((out_ += ",\"") += key) += "\":"; }

  std::string& out_;
};

// Needs an overload for each alternative of LogRecord, or std::visit doesn't compile. An optional
// value that isn't set is left out rather than written as null.
struct BodyWriter {
  Members to;

  void operator()(const SessionCreated& r) {
    to.text("id", r.id).text("workspace", r.workspace);
    to.word("role", roleNames[r.child]).word("host", nameOf(hostNames, r.host));
    if (r.parent) to.text("parent", *r.parent);
    if (r.forkedFrom)
      to.raw("forked_from",
             fmt::format(R"({{"id":{},"seq":{}}})", lineString(r.forkedFrom->id), r.forkedFrom->seq));
  }
  void operator()(const TurnStarted& r) { to.number("turn", r.turn); }
  void operator()(const Item& r) {
    to.number("turn", r.turn).text("type", r.type).raw("data", r.data).blobs(r.blobs);
  }
  void operator()(const Compacted& r) {
    if (r.turn) to.number("turn", *r.turn);
    to.raw("data", r.data);
  }
  void operator()(const TurnCommitted& r) { to.number("turn", r.turn); }
  void operator()(const TurnInterrupted& r) {
    to.number("turn", r.turn).word("reason", nameOf(interruptReasonNames, r.reason));
  }
  void operator()(const SetValue& r) {
    to.word("key", nameOf(setKeyNames, r.key)).raw("value", r.value).blobs(r.blobs);
  }
  void operator()(const ChildSpawned& r) {
    to.text("child", r.child).text("work_id", r.workId);
    if (r.data) to.raw("data", *r.data);
  }
  void operator()(const ChildFinished& r) {
    to.text("child", r.child).text("work_id", r.workId).word("outcome", nameOf(childOutcomeNames, r.outcome));
    if (r.data) to.raw("data", *r.data);
  }
  void operator()(const Snapshot& r) {
    to.number("covers_seq", r.coversSeq).raw("state", r.state);
    if (r.compactionOffset) to.number("compaction_offset", *r.compactionOffset);
  }
  void operator()(const Closed&) {}
  void operator()(const InputAccepted& r) {
    to.number("id", r.id).text("text", r.text).blobs(r.blobs).images(r.images);
  }
  void operator()(const InputDelivered& r) { to.number("id", r.id); }
  void operator()(const InputWithdrawn& r) { to.number("id", r.id); }
  void operator()(const TurnCancelling& r) { to.number("turn", r.turn); }
};

// Reads the fixed beginning of a line piece by piece.
class HeadReader {
 public:
  explicit HeadReader(std::string_view text) : text_(text) {}

  // Moves past the expected text only when it matches; otherwise the position stays where it was.
  bool literal(std::string_view expected) {
    if (!text_.substr(at_).starts_with(expected)) return false;
    at_ += expected.size();
    return true;
  }
  // Takes just the spelling that std::to_string writes: "0" and "10" pass, while "07", no digit at
  // all and 18446744073709551616, which is one too large for 64 bits, are refused.
  bool number(std::uint64_t& value, std::uint64_t largest) {
    std::size_t start = at_;
    value = 0;
    for (; at_ < text_.size() && text_[at_] >= '0' && text_[at_] <= '9'; ++at_)
      if (__builtin_mul_overflow(value, std::uint64_t{10}, &value) ||
          __builtin_add_overflow(value, static_cast<std::uint64_t>(text_[at_] - '0'), &value))
        return false;
    return at_ > start && (at_ - start == 1 || text_[start] != '0') && value <= largest;
  }
  std::string_view word() {
    std::size_t start = at_;
    while (at_ < text_.size() && ((text_[at_] >= 'a' && text_[at_] <= 'z') || text_[at_] == '_')) ++at_;
    return text_.substr(start, at_ - start);
  }
  std::string_view rest() const { return text_.substr(at_); }

 private:
  std::string_view text_;
  std::size_t at_ = 0;
};

// Objects inside a record hold exactly the members that are named.
Result<RawFields> exactMembers(std::string_view raw, std::size_t count) {
  RawFields fields;
  TRY(fields.splitObject(raw));
  // The count refuses additional members, and the callers' required reads refuse missing ones.
  if (fields.members().size() != count) return fail(Error::BadBody);
  return fields;
}

Result<std::string> requiredRaw(const RawFields& fields, std::string_view key) {
  auto raw = fields.rawValue(key);
  if (!raw) return fail(Error::BadBody);
  // A copy, so that the record doesn't depend on the line's buffer, which the reader's next call
  // may change.
  return std::string(*raw);
}

Result<std::vector<InputImage>> readImages(const RawFields& fields) {
  std::vector<InputImage> images;
  auto raw = fields.rawValue("images");
  // A missing member and null both mean no images. Members::images writes none for an empty list.
  if (!raw || *raw == "null") return images;
  for (std::string_view element : TRY(splitArray(*raw))) {
    RawFields stored = TRY(exactMembers(element, 5));
    InputImage& image = images.emplace_back();
    image.id = TRY(stored.requiredU64("id"));
    image.path = TRY(stored.requiredText("path"));
    image.mediaType = TRY(stored.requiredText("media_type"));
    image.snapshotPath = TRY(stored.requiredText("snapshot_path"));
    image.snapshotSha256 = TRY(stored.requiredText("snapshot_sha256"));
  }
  return images;
}

// Fills a body from its members.
struct BodyReader {
  // Refers to the fields that are local to parseRecord, so a BodyReader must not outlive that
  // call.
  const RawFields& from;

  Result<> operator()(SessionCreated& r) {
    r.id = TRY(from.requiredText("id"));
    r.workspace = TRY(from.requiredText("workspace"));
    r.child = TRY(from.requiredName<bool>("role", roleNames));
    r.host = TRY(from.requiredName<SessionHost>("host", hostNames));
    r.parent = TRY(from.optText("parent"));
    auto raw = from.rawValue("forked_from");
    if (!raw || *raw == "null") return {};
    RawFields origin = TRY(exactMembers(*raw, 2));
    r.forkedFrom.emplace();
    r.forkedFrom->id = TRY(origin.requiredText("id"));
    r.forkedFrom->seq = TRY(origin.requiredU64("seq"));
    return {};
  }
  Result<> operator()(TurnStarted& r) {
    r.turn = TRY(from.requiredU64("turn"));
    // The largest number is refused, so 1 can be added to a turn that was read here without
    // wrapping to 0.
    return r.turn == ~0ull ? fail(Error::BadBody) : Result<>();
  }
  Result<> operator()(Item& r) {
    r.turn = TRY(from.requiredU64("turn"));
    r.type = TRY(from.requiredText("type"));
    r.data = TRY(requiredRaw(from, "data"));
    r.blobs = TRY(from.textArray("blobs"));
    return {};
  }
  Result<> operator()(Compacted& r) {
    r.turn = TRY(from.optU64("turn"));
    r.data = TRY(requiredRaw(from, "data"));
    return {};
  }
  Result<> operator()(TurnInterrupted& r) {
    r.turn = TRY(from.requiredU64("turn"));
    r.reason = TRY(from.requiredName<InterruptReason>("reason", interruptReasonNames));
    return {};
  }
  Result<> operator()(SetValue& r) {
    r.key = TRY(from.requiredName<SetKey>("key", setKeyNames));
    r.value = TRY(requiredRaw(from, "value"));
    r.blobs = TRY(from.textArray("blobs"));
    return {};
  }
  Result<> operator()(ChildSpawned& r) {
    r.child = TRY(from.requiredText("child"));
    r.workId = TRY(from.requiredText("work_id"));
    r.data = from.optRaw("data");
    return {};
  }
  Result<> operator()(ChildFinished& r) {
    r.child = TRY(from.requiredText("child"));
    r.workId = TRY(from.requiredText("work_id"));
    r.outcome = TRY(from.requiredName<ChildOutcome>("outcome", childOutcomeNames));
    r.data = from.optRaw("data");
    return {};
  }
  Result<> operator()(Snapshot& r) {
    r.coversSeq = TRY(from.requiredU64("covers_seq"));
    r.state = TRY(requiredRaw(from, "state"));
    r.compactionOffset = TRY(from.optU64("compaction_offset"));
    return {};
  }
  Result<> operator()(Closed&) { return {}; }
  Result<> operator()(InputAccepted& r) {
    r.id = TRY(from.requiredU64("id"));
    r.text = TRY(from.requiredText("text"));
    r.blobs = TRY(from.textArray("blobs"));
    r.images = TRY(readImages(from));
    return {};
  }
  Result<> operator()(TurnCommitted& r) { return number("turn", r.turn); }
  Result<> operator()(TurnCancelling& r) { return number("turn", r.turn); }
  Result<> operator()(InputDelivered& r) { return number("id", r.id); }
  Result<> operator()(InputWithdrawn& r) { return number("id", r.id); }
  Result<> number(std::string_view key, std::uint64_t& to) {
    to = TRY(from.requiredU64(key));
    return {};
  }
};

// An empty record of the kind.
template <std::size_t... I>
LogRecord emptyRecord(std::size_t kind, std::index_sequence<I...>) {
  LogRecord record;
  ((kind == I ? void(record.emplace<I>()) : void()), ...);
  return record;
}

}  // namespace

// The pointer leads into the record and is valid only as long as that alternative lives. Null
// means that the kind has no such list, unlike a list that is empty. The images of an input are
// not included.
const std::vector<std::string>* blobsOf(const LogRecord& record) {
  if (const auto* item = std::get_if<Item>(&record)) return &item->blobs;
  if (const auto* set = std::get_if<SetValue>(&record)) return &set->blobs;
  if (const auto* input = std::get_if<InputAccepted>(&record)) return &input->blobs;
  return nullptr;
}

Result<> encodeRecord(std::string& out, unsigned version, std::uint64_t seq, std::uint64_t timeMs,
                      const LogRecord& record) {
  // `out` may already hold earlier lines, as in copyRecords and writeCopiedLog, so the check value
  // has to be told where this line begins.
  std::size_t start = out.size();
  ((out += "{\"v\":") += std::to_string(version)) += ",\"seq\":";
  ((out += std::to_string(seq)) += ",\"ts\":") += std::to_string(timeMs);
  ((out += ",\"kind\":\"") += kindNames[record.index()]) += '"';
  // For a Closed record with version 1, number 7 and time 5, `out` now ends in
  // {"v":1,"seq":7,"ts":5,"kind":"closed" and nothing is added. Other kinds go on with a comma and
  // their members.
  std::visit(BodyWriter{Members(out)}, record);
  return appendLineCrc(out, start);
}

Result<RecordHead> parseHead(std::string_view body) {
  HeadReader reader(body);
  std::uint64_t version = 0;
  RecordHead head;
  // The largest sequence number is refused, because LogReader adds 1 to it and would get 0, which
  // accepts any number.
  if (!reader.literal("{\"v\":") || !reader.number(version, std::numeric_limits<std::uint32_t>::max()) ||
      !reader.literal(",\"seq\":") || !reader.number(head.seq, ~0ull - 1) || !reader.literal(",\"ts\":") ||
      !reader.number(head.timeMs, ~0ull) || !reader.literal(",\"kind\":\""))
    return fail(Error::BadHeader);
  head.version = static_cast<unsigned>(version);
  head.kindName = reader.word();
  if (!reader.literal("\"") || version == 0 || head.seq == 0 || head.kindName.empty() ||
      head.kindName.size() > 32)
    return fail(Error::BadHeader);
  head.members = reader.rest();
  if (!head.members.empty()) {
    if (head.members[0] != ',') return fail(Error::BadHeader);
    head.members.remove_prefix(1);
  }
  // An unknown name leaves `kind` empty instead of failing, so that the loader can still count the
  // record and copyRecords can copy its line.
  for (std::size_t kind = 0; kind < std::size(kindNames); ++kind)
    if (kindNames[kind] == head.kindName) head.kind = kind;
  return head;
}

Result<LogRecord> parseRecord(const RecordHead& head) {
  RawFields fields;
  TRY(fields.splitMembers(head.members));
  if (!head.kind) return fail(Error::BadBody);
  // The type of the empty record selects the BodyReader overload, which then fills it in place.
  LogRecord record = emptyRecord(*head.kind, std::make_index_sequence<std::variant_size_v<LogRecord>>());
  TRY(std::visit(BodyReader{fields}, record));
  return record;
}

}  // namespace tarv::sessions
