// The output items of an OpenAI Responses answer, by their places in it: some servers give them another id
// with every event. They grow by deltas and are then told again whole: what is told twice must agree.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/json/json_document.h"

namespace tarv::openaiResponses {

using json::Field;

enum class ItemKind : std::uint8_t { message, reasoning, call };

struct Item {
  ItemKind kind;
  std::string id;

  std::size_t offset = 0;  // message: its text in the answer
  std::size_t length = 0;
  std::string_view phase;  // "commentary", "final_answer" or empty

  std::string json;  // reasoning that the provider wants back, whole

  std::string localId;  // call
  std::string providerId;
  std::string name;
  std::string arguments;
  bool complete = false;
};

class OutputItems {
 public:
  bool empty() const { return items_.empty(); }
  bool contains(std::uint64_t index) const { return items_.contains(index); }
  // Null when there is none; ResponsesOutputItemConflict when it is of another kind.
  Result<Item*> find(std::optional<std::uint64_t> index, ItemKind kind);
  // The message or reasoning, made when it is new.
  Result<Item*> open(std::uint64_t index, ItemKind kind);
  // The call must be known.
  Result<Item*> call(std::uint64_t index);
  Item& addCall(std::uint64_t index);
  const std::vector<std::uint64_t>& calls() const { return calls_; }  // as they came

  // Keeps reasoning that the provider wants back.
  Result<> keepReasoning(Item& item, Field reasoning);
  // Reasoning whole, and for each message where its text lies in the answer. Nothing for an answer that is
  // one plain message.
  Result<std::string> replay() const;

 private:
  std::map<std::uint64_t, Item> items_;
  std::vector<std::uint64_t> calls_;
  std::size_t reasoningBytes_ = 0;
};

constexpr std::size_t maxId = 1024;

// What an event says of a call must agree with what is known.
Result<> checkCall(const Item& call, Field event);
bool sameJson(std::string_view a, std::string_view b);
// InvalidResponsesEvent when it is no text.
Result<std::string_view> readText(Field value);

}  // namespace tarv::openaiResponses
