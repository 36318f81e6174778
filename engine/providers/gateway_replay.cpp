/*
 * Keeps the provider's own metadata of an answer so that a later request can give it back. While a
 * reply streams, note, appendReasoning and extendText collect entries by kind and id, all charged
 * to one byte budget. write then turns them into a JSON array in which texts are named by offset
 * and length and calls by id. filterReplay later thins out such an array, and isCompactionItem
 * recognises one that holds just a compaction.
 */
#include "engine/providers/gateway_replay.h"

namespace tarv::gateway {
namespace {

// Bounds both what is recorded and what is read back: 4 MiB.
constexpr std::size_t maxBytes = 4 << 20;
// Charged for each new entry on top of its id, so that many tiny entries also use up the budget.
constexpr std::size_t entryBytes = 80;
constexpr std::size_t maxId = 256;

// Object by object; anything else replaces what was there.
void merge(json::Value& into, const json::Value& from) {
  // The value merged from must be an object, since it is dereferenced unchecked; note tests that
  // first. {"a":{"x":1}} and {"a":{"y":2}} give both x and y, but a plain value in either place is
  // replaced as a whole.
  for (const json::Member& member : *from.object()) {
    json::Value* known = into.find(member.key);
    if (known && known->object() && member.value.object()) {
      merge(*known, member.value);
    } else {
      into.set(member.key, member.value);
    }
  }
}

bool isCompaction(const json::Value& metadata) {
  const json::Value* anthropic = metadata.find("anthropic");
  const std::string* type = anthropic ? json::stringMember(*anthropic, "type") : nullptr;
  return type && *type == "compaction";
}

}  // namespace

Result<> ReplayRecorder::charge(std::size_t bytes) {
  // Nothing is ever given back, so once the limit is passed every later charge fails too.
  bytes_ += bytes;
  return bytes_ <= maxBytes ? Result<>() : fail(Error::ProviderStateTooLarge);
}

Result<ReplayRecorder::Entry*> ReplayRecorder::entry(Kind kind, std::string_view id) {
  // The last one nearly always.
  for (auto entry = entries_.rbegin(); entry != entries_.rend(); ++entry) {
    if (entry->kind == kind && entry->id == id) return &*entry;
  }
  // Paid only for a new entry, and before it is added, so a failure leaves the list as it was.
  TRY(charge(entryBytes + id.size()));
  entries_.push_back({.kind = kind, .id = std::string(id)});
  return &entries_.back();
}

Result<> ReplayRecorder::note(Kind kind, std::string_view id, json::Field metadata) {
  // An unusable id is skipped without an error, and the stream goes on.
  if (id.empty() || id.size() > maxId) return {};
  // The entry is made even if the metadata turns out empty, because its position records when the
  // part first appeared.
  Entry& entry = *TRY(this->entry(kind, id));
  if (!metadata.is(json::Kind::object)) return {};
  bool foreign = false;
  for (const auto [name, value] : metadata.members()) {
    // The encoder accepts provider options only as an object of objects, so another shape is
    // refused at once.
    if (!value.is(json::Kind::object)) return fail(Error::InvalidProviderState);
    foreign = foreign || name != "gateway";
  }
  if (!foreign) return {};  // on every delta: the gateway's own ids
  entry.foreign = true;
  const json::Value given = metadata.value();
  // Charges what arrives, not what the merge keeps: metadata sent twice counts twice.
  TRY(charge(json::toText(given).size()));
  merge(entry.metadata, given);
  return {};
}

Result<> ReplayRecorder::appendReasoning(std::string_view id, std::string_view text) {
  if (id.empty() || id.size() > maxId) return {};
  TRY(charge(text.size()));
  TRY(entry(Kind::reasoning, id))->text += text;
  return {};
}

void ReplayRecorder::extendText(std::string_view id, std::size_t from, std::size_t end) {
  const auto found = entry(Kind::text, id);
  // The failure is not reported here, but the budget stays exceeded, so the next charge returns
  // the error.
  if (!found) return;
  Entry& text = **found;
  // An end of zero marks a text not yet placed. Calls with 0 to 5 and then 5 to 9 give offset 0
  // and end 9; later starts are ignored.
  if (text.end == 0) text.offset = from;
  text.end = end;
}

std::string ReplayRecorder::write() const {
  std::string out;
  // With no metadata from a provider there is nothing worth replaying, and the result is empty
  // instead of an empty array.
  if (std::ranges::none_of(entries_, &Entry::foreign)) return out;
  json::JsonWriter w(out);
  w.beginArray();
  for (const Entry& entry : entries_) {
    // Every text has its place, or the next request could not tell what lies between the others.
    if (entry.kind == Kind::text ? entry.end == entry.offset : !entry.foreign) continue;
    w.beginObject();
    switch (entry.kind) {
      case Kind::text:
        w.member("type", "text").member("offset", std::uint64_t{entry.offset});
        w.member("length", std::uint64_t{entry.end - entry.offset});
        break;
      case Kind::reasoning:
        w.member("type", "reasoning").member("text", entry.text);
        break;
      case Kind::toolCall:
        w.member("type", "tool-call").member("toolCallId", entry.id);
        break;
      case Kind::compaction:
        w.member("type", "custom").member("kind", "openai.compaction");
        break;
    }
    // A text's metadata is written only when it marks a compaction; otherwise its place alone is
    // kept.
    if (entry.kind != Kind::text || isCompaction(entry.metadata)) w.member("providerOptions", entry.metadata);
    w.endObject();
  }
  w.endArray();
  return out;
}

// Gives nothing when no part is left, the stored string untouched when all are kept, and newly
// written JSON otherwise. Custom parts always stay.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& replay,
                                                const std::vector<ToolCall>& calls, bool keepText,
                                                bool keepReasoning) {
  const auto invalid = fail(Error::InvalidProviderState);
  if (replay.source.provider.kind != ProviderKind::gateway) return invalid;
  if (replay.parts.size() > maxBytes) return fail(Error::ProviderStateTooLarge);
  const auto parts = json::parse(replay.parts);
  if (!parts || !parts->array()) return invalid;
  json::Array kept;
  for (const json::Value& part : *parts->array()) {
    const std::string* type = json::stringMember(part, "type");
    if (!type) return invalid;
    bool keep = *type == "custom" || (*type == "text" && keepText) || (*type == "reasoning" && keepReasoning);
    if (*type == "tool-call") {
      const std::string* id = json::stringMember(part, "toolCallId");
      if (!id) return invalid;
      // A part whose call has been removed must go as well, since the encoder rejects a part that
      // names an unknown call.
      keep = std::ranges::find(calls, *id, &ToolCall::id) != calls.end();
    } else if (*type != "custom" && *type != "text" && *type != "reasoning") {
      return invalid;
    }
    if (keep) kept.push_back(part);
  }
  if (kept.empty()) return std::nullopt;
  return kept.size() == parts->array()->size() ? replay.parts : json::toText(std::move(kept));
}

bool isCompactionItem(std::string_view parts) {
  const auto root = parts.size() <= maxBytes ? json::parse(parts) : fail(Error::ProviderStateTooLarge);
  // State that is too large or malformed is simply no compaction item, and neither is one with
  // more than a single part.
  if (!root || !root->array() || root->array()->size() != 1) return false;
  const json::Value& item = root->array()->front();
  const auto is = [](const json::Value& value, std::string_view name, std::string_view text) {
    const std::string* member = json::stringMember(value, name);
    return member && *member == text;
  };
  const json::Value* options = item.find("providerOptions");
  const auto filled = [options](std::string_view provider, std::string_view name) {
    const json::Value* own = options ? options->find(provider) : nullptr;
    const std::string* text = own ? json::stringMember(*own, name) : nullptr;
    return text && !text->empty();
  };
  const json::Value* anthropic = options ? options->find("anthropic") : nullptr;
  // Either form needs its filled-in proof as well, a signature or an itemId; the type alone is not
  // enough.
  return (is(item, "type", "text") && anthropic && is(*anthropic, "type", "compaction") &&
          filled("anthropic", "signature")) ||
         (is(item, "type", "custom") && is(item, "kind", "openai.compaction") && filled("openai", "itemId"));
}

}  // namespace tarv::gateway
