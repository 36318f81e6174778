#include "engine/sessions/log_record.h"

#include <limits>

#include <fmt/format.h>

#include "engine/sessions/line.h"
#include "engine/sessions/raw_fields.h"

namespace tarv::sessions {
namespace {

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
static_assert(std::size(kindNames) == std::variant_size_v<LogRecord>);

template <class T>
std::string_view nameOf(const std::string_view* names, T value) {
  return names[static_cast<std::size_t>(value)];
}

// Writes a body's members: each begins with a comma.
class Members {
 public:
  explicit Members(std::string& out) : out_(out) {}

  Members& text(std::string_view key, std::string_view value) { return raw(key, lineString(value)); }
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
  Members& raw(std::string_view key, std::string_view value) {
    name(key);
    out_ += value;
    return *this;
  }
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
      text("path", image.path).text("media_type", image.mediaType);
      text("snapshot_path", image.snapshotPath).text("snapshot_sha256", image.snapshotSha256);
      out_ += '}';
      before = ',';
    }
    out_ += ']';
    return *this;
  }

 private:
  void name(std::string_view key) { ((out_ += ",\"") += key) += "\":"; }

  std::string& out_;
};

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

  bool literal(std::string_view expected) {
    if (!text_.substr(at_).starts_with(expected)) return false;
    at_ += expected.size();
    return true;
  }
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
  if (fields.members().size() != count) return fail(Error::BadBody);
  return fields;
}

Result<LogRecord> readSessionCreated(const RawFields& fields) {
  SessionCreated record;
  record.id = TRY(fields.requiredText("id"));
  record.workspace = TRY(fields.requiredText("workspace"));
  record.child = TRY(fields.requiredName<bool>("role", roleNames));
  record.host = TRY(fields.requiredName<SessionHost>("host", hostNames));
  record.parent = TRY(fields.optText("parent"));
  if (auto raw = fields.rawValue("forked_from"); raw && *raw != "null") {
    RawFields origin = TRY(exactMembers(*raw, 2));
    record.forkedFrom = ForkOrigin{TRY(origin.requiredText("id")), TRY(origin.requiredU64("seq"))};
  }
  return record;
}

Result<std::vector<InputImage>> readImages(const RawFields& fields) {
  std::vector<InputImage> images;
  auto raw = fields.rawValue("images");
  if (!raw || *raw == "null") return images;
  for (std::string_view element : TRY(splitArray(*raw))) {
    RawFields image = TRY(exactMembers(element, 5));
    images.push_back({TRY(image.requiredU64("id")), TRY(image.requiredText("path")),
                      TRY(image.requiredText("media_type")), TRY(image.requiredText("snapshot_path")),
                      TRY(image.requiredText("snapshot_sha256"))});
  }
  return images;
}

Result<std::string> requiredRaw(const RawFields& fields, std::string_view key) {
  auto raw = fields.rawValue(key);
  if (!raw) return fail(Error::BadBody);
  return std::string(*raw);
}

std::optional<std::string> optRaw(const RawFields& fields, std::string_view key) {
  auto raw = fields.rawValue(key);
  return raw ? std::optional(std::string(*raw)) : std::nullopt;
}

}  // namespace

const std::vector<std::string>* blobsOf(const LogRecord& record) {
  if (const auto* item = std::get_if<Item>(&record)) return &item->blobs;
  if (const auto* set = std::get_if<SetValue>(&record)) return &set->blobs;
  if (const auto* input = std::get_if<InputAccepted>(&record)) return &input->blobs;
  return nullptr;
}

Result<> encodeRecord(std::string& out, unsigned version, std::uint64_t seq, std::uint64_t timeMs,
                      const LogRecord& record) {
  std::size_t start = out.size();
  ((out += "{\"v\":") += std::to_string(version)) += ",\"seq\":";
  ((out += std::to_string(seq)) += ",\"ts\":") += std::to_string(timeMs);
  ((out += ",\"kind\":\"") += kindNames[record.index()]) += '"';
  std::visit(BodyWriter{Members(out)}, record);
  return appendLineCrc(out, start);
}

Result<RecordHead> parseHead(std::string_view body) {
  HeadReader reader(body);
  std::uint64_t version = 0;
  RecordHead head;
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
  for (std::size_t kind = 0; kind < std::size(kindNames); ++kind)
    if (kindNames[kind] == head.kindName) head.kind = kind;
  return head;
}

Result<LogRecord> parseRecord(const RecordHead& head) {
  RawFields fields;
  TRY(fields.splitMembers(head.members));
  switch (head.kind.value_or(std::size(kindNames))) {
    case 0:
      return readSessionCreated(fields);
    case 1: {
      std::uint64_t turn = TRY(fields.requiredU64("turn"));
      if (turn == ~0ull) return fail(Error::BadBody);
      return TurnStarted{turn};
    }
    case 2:
      return Item{TRY(fields.requiredU64("turn")), TRY(fields.requiredText("type")),
                  TRY(requiredRaw(fields, "data")), TRY(fields.textArray("blobs"))};
    case 3:
      return Compacted{TRY(fields.optU64("turn")), TRY(requiredRaw(fields, "data"))};
    case 4:
      return TurnCommitted{TRY(fields.requiredU64("turn"))};
    case 5:
      return TurnInterrupted{TRY(fields.requiredU64("turn")),
                             TRY(fields.requiredName<InterruptReason>("reason", interruptReasonNames))};
    case 6:
      return SetValue{TRY(fields.requiredName<SetKey>("key", setKeyNames)), TRY(requiredRaw(fields, "value")),
                      TRY(fields.textArray("blobs"))};
    case 7:
      return ChildSpawned{TRY(fields.requiredText("child")), TRY(fields.requiredText("work_id")),
                          optRaw(fields, "data")};
    case 8:
      return ChildFinished{TRY(fields.requiredText("child")), TRY(fields.requiredText("work_id")),
                           TRY(fields.requiredName<ChildOutcome>("outcome", childOutcomeNames)),
                           optRaw(fields, "data")};
    case 9:
      return Snapshot{TRY(fields.requiredU64("covers_seq")), TRY(requiredRaw(fields, "state")),
                      TRY(fields.optU64("compaction_offset"))};
    case 10:
      return Closed{};
    case 11:
      return InputAccepted{TRY(fields.requiredU64("id")), TRY(fields.requiredText("text")),
                           TRY(fields.textArray("blobs")), TRY(readImages(fields))};
    case 12:
      return InputDelivered{TRY(fields.requiredU64("id"))};
    case 13:
      return InputWithdrawn{TRY(fields.requiredU64("id"))};
    case 14:
      return TurnCancelling{TRY(fields.requiredU64("turn"))};
    default:
      return fail(Error::BadBody);
  }
}

}  // namespace tarv::sessions
