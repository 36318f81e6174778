// The text of an answer that is told in numbered pieces, each growing by deltas and then told again whole.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/error.h"

namespace tarv::openaiResponses {

using Position = std::pair<std::uint64_t, std::uint64_t>;  // output index, content index

class AnswerText {
 public:
  // Keeps at most `limit` bytes.
  explicit AnswerText(std::optional<std::uint64_t> limit) : limit_(limit.value_or(maxAnswer)) {}

  struct Added {
    std::string_view separator;  // comes first, between two output items
    std::string_view text;       // what is new
    std::size_t offset = 0;      // where it stands in the answer
    std::size_t kept = 0;        // how much of it does
  };
  // Errors: ResponsesTextConflict, when pieces come out of order or don't agree; ResourceLimitExceeded.
  Result<Added> add(Position at, std::string_view text, bool refusal, bool done);

  std::string take() { return std::move(text_); }

 private:
  static constexpr std::size_t maxAnswer = 64 << 20;
  static constexpr std::size_t maxParts = 100000;

  // Parts come in order, so each lies whole in the answer.
  struct Part {
    std::size_t offset = 0;
    std::size_t length = 0;  // as streamed
    bool refusal = false;
    bool done = false;
  };
  std::size_t append(std::string_view text);

  const std::uint64_t limit_;
  std::string text_;
  std::size_t bytes_ = 0;  // with what the limit cut off
  std::map<Position, Part> parts_;
  std::optional<Position> last_;  // where the text grew last
};

}  // namespace tarv::openaiResponses
