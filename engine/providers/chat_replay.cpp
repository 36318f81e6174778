#include "engine/providers/chat_replay.h"

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/providers/chat_completions.h"
#include "engine/providers/request_rules.h"

namespace tarv::openaiChat {
namespace {

constexpr std::string_view detailsKey = "reasoning_details";
constexpr std::string_view extraKey = "extra_content";
// Not for the provider: whose reasoning this is, and what belongs to each call.
constexpr std::string_view callIdsKey = "_tool_call_ids";
constexpr std::string_view callExtrasKey = "_tool_call_extras";

}  // namespace

void ReplayWriter::addText(std::string_view name, std::optional<std::string_view> text) {
  Member& member = texts_[name == texts[0] ? 0 : 1];
  member.seen = true;
  member.given = member.given || text;
  member.text += text.value_or("");
}

void ReplayWriter::addDetails(bool given) {
  details_.seen = true;
  details_.given = details_.given || given;
}

void ReplayWriter::addDetail(std::string_view object) {
  if (!details_.text.empty()) details_.text += ',';
  details_.text += object;
}

std::string ReplayWriter::write() const {
  std::string out;
  const bool reasons = texts_[0].seen || texts_[1].seen || details_.seen;
  if (!reasons && extra.empty() && calls_.empty()) return out;
  json::JsonWriter w(out);
  w.beginObject();
  for (std::size_t i = 0; i < texts.size(); ++i) {
    if (!texts_[i].seen) continue;
    w.key(texts[i]);
    texts_[i].given ? w.value(texts_[i].text) : w.null();
  }
  if (details_.seen) {
    w.key(detailsKey);
    details_.given ? w.raw("[" + details_.text + "]") : w.null();
  }
  if (!extra.empty()) w.key(extraKey).raw(extra);
  w.key(callIdsKey).beginArray();
  for (const auto& [id, more] : calls_) w.value(id);
  w.endArray();
  if (std::ranges::any_of(calls_, [](const auto& call) { return !call.second.empty(); })) {
    w.key(callExtrasKey).beginArray();
    for (const auto& [id, more] : calls_) more.empty() ? w.null() : w.raw(more);
    w.endArray();
  }
  w.endObject();
  return out;
}

bool Replay::fits(const std::vector<ToolCall>& calls) const {
  return std::ranges::equal(callIds, calls, {}, {}, &ToolCall::id);
}

Result<Replay> parseReplay(std::string_view parts) {
  if (parts.size() > providers::maxReplay) return fail(Error::ReplayTooLarge);
  if (json::textNestsDeeperThan(parts, maxJsonDepth)) return fail(Error::JsonTooDeep);
  auto parsed = json::parse(parts);
  if (!parsed || !parsed->find(callIdsKey)) return fail(Error::InvalidProviderState);
  Replay replay;
  for (json::Member& member : *parsed->object()) {
    const json::Value& value = member.value;
    const json::Array* array = value.array();
    const auto all = [array](auto rule) { return array && std::ranges::all_of(*array, rule); };
    const auto isObjectOrNull = [](const json::Value& v) { return v.isNull() || v.object(); };
    bool known = false;
    if (member.key == callIdsKey) {
      known = all([](const json::Value& v) { return v.string() != nullptr; });
      for (std::size_t i = 0; known && i < array->size(); ++i)
        replay.callIds.push_back(*(*array)[i].string());
      if (known) continue;
    } else if (member.key == callExtrasKey) {
      known = all(isObjectOrNull);
      if (known) replay.extras = *array;
      if (known) continue;
    } else if (member.key == detailsKey) {
      known = value.isNull() || all([](const json::Value& v) { return v.object() != nullptr; });
    } else if (member.key == extraKey) {
      known = isObjectOrNull(value);
    } else {
      const bool isText = std::ranges::find(ReplayWriter::texts, member.key) != ReplayWriter::texts.end();
      known = isText && (value.isNull() || value.string());
    }
    if (!known) return fail(Error::InvalidProviderState);
    replay.members.push_back(std::move(member));
  }
  replay.extras.resize(replay.callIds.size());
  return replay;
}

// Reasoning belongs to exactly the calls that it came with; what the provider gave each call stays with it.
Result<std::optional<std::string>> filterReplay(const ProviderReplay& stored,
                                                const std::vector<ToolCall>& calls, bool,
                                                bool keepReasoning) {
  const Replay replay = TRY(parseReplay(stored.parts));
  if (keepReasoning && replay.fits(calls)) return stored.parts;
  log::trace("gateway", "event=replay_dropped reason={}",
             keepReasoning ? "associated_calls_removed" : "reasoning_removed");
  ReplayWriter rest;
  for (std::size_t i = 0; i < replay.callIds.size(); ++i) {
    if (std::ranges::find(calls, replay.callIds[i], &ToolCall::id) == calls.end()) continue;
    rest.addCall(replay.callIds[i], replay.extras[i].object() ? json::toText(replay.extras[i]) : "");
  }
  std::string left = rest.write();
  return left.empty() ? std::nullopt : std::optional(std::move(left));
}

}  // namespace tarv::openaiChat
