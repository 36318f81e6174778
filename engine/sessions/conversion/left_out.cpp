/*
 * Writes a conversion's source record as JSON, reads it back, and words its causes for people. A
 * cause is stored as its name in leftOutCauseNames, picked by the enum's value on writing and
 * turned back by position on reading, so the enum and the names must keep the same order.
 */
#include "engine/sessions/conversion/left_out.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/sessions/blobs.h"

namespace tarv::sessions {

std::string reasonOf(const LeftOutFile& file) {
  switch (file.cause) {
    case LeftOutCause::tooLarge:
      return fmt::format("it is {} bytes, more than the {} the new store keeps in one file", file.bytes,
                         blobs::maxBytes);
    case LeftOutCause::notRegular:
      return "it is not a file or folder";
    case LeftOutCause::unreadable:
      return "it can't be read";
    case LeftOutCause::tooDeep:
      return "it is nested deeper than the copy goes";
    // Leads to the text after the switch. Without a default label, a compiler can warn about a new
    // cause that has no case.
    case LeftOutCause::unavailable:
      break;
  }
  return "it is missing or not what its result records";
}

std::string writeSourceRecord(std::string_view fingerprint, const std::vector<LeftOutFile>& leftOut,
                              std::uint64_t logBytes) {
  constexpr std::size_t mostNamed = 32;
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("fingerprint", leftOut.empty() ? fingerprint : "").key("left_out").beginArray();
  // Of 40 files, 32 are listed while left_out_total still says 40, so leftOutCount() gives 40 once
  // the record is parsed.
  for (const LeftOutFile& file : std::span(leftOut).first(std::min(leftOut.size(), mostNamed)))
    out.beginObject()
        .member("file", file.file)
        .member("cause", leftOutCauseNames[static_cast<std::size_t>(file.cause)])
        .member("bytes", file.bytes)
        .endObject();
  out.endArray().member("left_out_total", std::uint64_t{leftOut.size()});
  out.member("log_bytes", logBytes).endObject();
  return text;
}

std::uint64_t logBytes(const fs::Folder& earlier) {
  // A log that can't be examined for another reason counts as 0 too.
  const auto log = fs::statPath(earlier, "events.jsonl");
  return log ? log->size : 0;
}

std::optional<SourceRecord> parseSourceRecord(std::string_view text, std::string_view session) {
  const auto value = json::parseObject(text);
  if (!value) return std::nullopt;
  SourceRecord record{.fingerprint = std::string(json::textMember(*value, "fingerprint"))};
  if (const json::Value* total = value->find("left_out_total"))
    record.leftOutTotal = total->unsignedInteger().value_or(0);
  if (const json::Value* bytes = value->find("log_bytes"))
    record.logBytes = bytes->unsignedInteger().value_or(0);
  const json::Value* files = value->find("left_out");
  for (const json::Value& file : files && files->array() ? *files->array() : json::Array()) {
    const auto* cause = std::ranges::find(leftOutCauseNames, json::textMember(file, "cause"));
    // An entry with an unknown cause is dropped from the list, but left_out_total still counts it.
    if (cause == std::end(leftOutCauseNames)) continue;
    const json::Value* bytes = file.find("bytes");
    record.leftOut.push_back({std::string(session), std::string(json::textMember(file, "file")),
                              static_cast<LeftOutCause>(cause - std::begin(leftOutCauseNames)),
                              bytes ? bytes->unsignedInteger().value_or(0) : 0});
  }
  // With nothing left out, the record is worth something only with a fingerprint of 64 characters.
  // With files left out it passes without one, as none is written then.
  if (record.leftOutCount() == 0 && record.fingerprint.size() != 64) return std::nullopt;
  return record;
}

}  // namespace tarv::sessions
