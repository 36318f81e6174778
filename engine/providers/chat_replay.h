// What a chat completions server wants back with an answer that it gave: its reasoning under the names it
// came under, the ids of its calls, and whatever it has put into "extra_content".
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json.h"
#include "engine/conversation/tool.h"

namespace tarv::openaiChat {

class ReplayWriter {
 public:
  static constexpr std::array<std::string_view, 2> texts = {"reasoning", "reasoning_content"};

  void addText(std::string_view name, std::optional<std::string_view> text);
  void addDetails(bool given);
  void addDetail(std::string_view object);
  void addCall(const std::string& id, const std::string& extra) { calls_.emplace_back(id, extra); }
  // Nothing when there is nothing to give back.
  std::string write() const;

  std::string extra;  // of the message itself, as JSON

 private:
  struct Member {
    bool seen = false;
    bool given = false;  // not only as null
    std::string text;
  };
  std::array<Member, 2> texts_;
  Member details_;  // its elements, joined by commas
  std::vector<std::pair<std::string, std::string>> calls_;
};

// The same when it is read again.
struct Replay {
  json::Object members;  // of the message
  std::vector<std::string> callIds;
  std::vector<json::Value> extras;  // of each call; null for none

  bool fits(const std::vector<ToolCall>& calls) const;
};
// Errors: ReplayTooLarge, JsonTooDeep, InvalidProviderState.
Result<Replay> parseReplay(std::string_view parts);

}  // namespace tarv::openaiChat
