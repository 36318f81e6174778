// The text of an answer that is told in numbered pieces, each growing by deltas and then told again whole.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "engine/providers/event_stream.h"

namespace tarv::openaiResponses {

using Position = std::pair<std::uint64_t, std::uint64_t>;  // output index, content index

class AnswerText {
 public:
  // Keeps at most `limit` bytes.
  explicit AnswerText(std::optional<std::uint64_t> limit) : text_(limit) {}

  struct Added {
    std::string_view separator;  // comes first, between two output items
    std::string_view text;       // what is new
    std::size_t offset = 0;      // where it stands in the answer
    std::size_t kept = 0;        // how much of it does
  };
  // Errors: ResponsesTextConflict, when pieces come out of order or don't agree; ResourceLimitExceeded.
  Result<Added> add(Position at, std::string_view text, bool refusal, bool done);

  std::string take() { return text_.take(); }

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

  providers::LimitedText text_;
  std::size_t bytes_ = 0;  // with what the limit cut off
  std::map<Position, Part> parts_;
  std::optional<Position> last_;  // where the text grew last
};

}  // namespace tarv::openaiResponses
