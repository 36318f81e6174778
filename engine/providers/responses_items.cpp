/*
 * Keeps the items of one answer by their output index and checks that later events agree with
 * earlier ones. The decoder opens messages and reasoning with open() and calls with addCall(),
 * fills them through the returned pointers, and at the end asks replay() for what the next request
 * must send back. Items are never removed and a std::map doesn't move its elements, so those
 * pointers stay valid while others are added.
 */
#include "engine/providers/responses_items.h"

#include "engine/base/json/json.h"
#include "engine/providers/event_stream.h"
#include "engine/providers/request_rules.h"

namespace tarv::openaiResponses {
namespace {

constexpr std::size_t maxItems = 100000;

}  // namespace

Result<Item*> OutputItems::find(std::optional<std::uint64_t> index, ItemKind kind) {
  const auto found = index ? items_.find(*index) : items_.end();
  if (found == items_.end()) return nullptr;
  return found->second.kind == kind ? Result<Item*>(&found->second)
                                    : fail(Error::ResponsesOutputItemConflict);
}

// A known item comes back as it is; one of another kind at the same index is a conflict.
Result<Item*> OutputItems::open(std::uint64_t index, ItemKind kind) {
  if (Item* known = TRY(find(index, kind))) return known;
  if (items_.size() == maxItems) return fail(Error::ResourceLimitExceeded);
  return &items_.emplace(index, Item{.kind = kind}).first->second;
}

Result<Item*> OutputItems::call(std::uint64_t index) {
  Item* const call = TRY(find(index, ItemKind::call));
  return call ? Result<Item*>(call) : fail(Error::ResponsesToolCallConflict);
}

// The index must be new: calls_ would otherwise list it twice. callAdded makes sure of that with
// find().
Item& OutputItems::addCall(std::uint64_t index) {
  calls_.push_back(index);
  return items_.emplace(index, Item{.kind = ItemKind::call}).first->second;
}

Result<> OutputItems::keepReasoning(Item& item, Field reasoning) {
  const Field sealed = reasoning["encrypted_content"];
  if (!sealed.given()) return {};
  TRY(readText(sealed));
  // The first telling is kept, so reasoning that is repeated isn't counted twice.
  if (!item.json.empty()) return {};
  std::string text = json::toText(reasoning.value());
  // One byte more for a comma. Items of 10 and 20 bytes count as 32 but need at least 33 in an
  // array with brackets, hence >= in the test below.
  reasoningBytes_ += text.size() + 1;
  if (reasoningBytes_ >= providers::maxReplay) return fail(Error::ResourceLimitExceeded);
  item.json = std::move(text);
  return {};
}

Result<std::string> OutputItems::replay() const {
  const auto messages =
      std::ranges::count(items_, ItemKind::message, [](auto& entry) { return entry.second.kind; });
  std::string out;
  json::JsonWriter w(out);
  w.beginArray();
  for (const auto& [index, item] : items_) {
    if (item.kind == ItemKind::reasoning && !item.json.empty()) w.raw(item.json);
    // A lone message without a phase needs no place, since the whole text is its own.
    if (item.kind != ItemKind::message || item.length == 0 || (messages == 1 && item.phase.empty())) continue;
    w.beginObject().member("type", "message").member("offset", std::uint64_t{item.offset});
    w.member("length", std::uint64_t{item.length});
    if (!item.phase.empty()) w.member("phase", item.phase);
    w.endObject();
  }
  w.endArray();
  if (out.size() > providers::maxReplay) return fail(Error::ResourceLimitExceeded);
  return out == "[]" ? std::string() : out;
}

// Only two given values can disagree; an id or name missing on either side passes.
Result<> checkCall(const Item& call, Field event) {
  const auto agrees = [](std::string_view said, std::string_view known) {
    return said.empty() || known.empty() || said == known;
  };
  return agrees(event["call_id"].text().value_or(""), call.providerId) &&
                 agrees(providers::toolNameOf(event["name"].text().value_or("")), call.name)
             ? Result<>()
             : fail(Error::ResponsesToolCallConflict);
}

// The same bytes are equal even if they are no JSON; different ones must both parse.
bool sameJson(std::string_view a, std::string_view b) {
  if (a == b) return true;
  const auto left = json::parse(a);
  const auto right = json::parse(b);
  return left && right && json::valuesEqual(*left, *right);
}

Result<std::string_view> readText(Field value) {
  const auto text = value.text();
  return text ? Result<std::string_view>(*text) : fail(Error::InvalidResponsesEvent);
}

}  // namespace tarv::openaiResponses
