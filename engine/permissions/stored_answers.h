// What the user has answered to the agent's questions, where it is too long for a review's message: the
// reviewer reads it piece by piece, with a tool of its own.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/providers/tools.h"

namespace tarv::permissions {

struct StoredAnswers {
  std::string handle;
  std::string text;
};

// The reading of one pass of a review, within its limits.
class AnswerReader {
 public:
  static constexpr std::string_view toolName = "read_prior_result";
  static ToolDeclaration tool();

  explicit AnswerReader(std::span<const StoredAnswers> answers);

  // Something is still unread, and may be read.
  bool more() const;
  std::size_t calls() const { return calls_; }
  // Answers one call of the tool.
  std::string read(std::string_view arguments);

 private:
  struct Entry {
    const StoredAnswers* answers;
    std::vector<bool> seen;  // for each byte; empty where the text is too long to be read at all
  };

  bool limitReached() const;
  std::string readRange(Entry& entry, std::uint64_t start, std::uint64_t length);

  std::vector<Entry> entries_;
  std::size_t calls_ = 0, bytes_ = 0;
};

}  // namespace tarv::permissions
