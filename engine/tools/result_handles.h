// The names by which the model reads again what it was shown only in part, or what a compaction has removed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/json/json.h"

namespace tarv::resultHandles {

// Records of a compaction: "T12", "M3", "L2" in the model's texts.
enum class RecordKind : std::uint8_t { toolCall, turn, compaction, turnPart };
struct Record {
  RecordKind kind = RecordKind::toolCall;
  std::uint64_t number = 0;  // from 1
};
std::optional<Record> parseRecord(std::string_view id);
// Under which the session keeps it, "compacted-T12.txt", and back again.
std::string recordName(const Record& record);
std::optional<Record> parseRecordName(std::string_view name);

struct Handle {
  enum class Kind : std::uint8_t { result, images, command, record };
  Kind kind = Kind::result;
  std::string name;  // under which the session keeps it
};
// Nothing for a blank one.
std::optional<Handle> parse(std::string_view written);

// What a read_tool_result call is about in a few words: "more output from npm test". `source` names the call
// that gave the result, where that is known. Empty when there is nothing more to say.
std::string readTitle(const json::Value& arguments, std::string_view source);

}  // namespace tarv::resultHandles
