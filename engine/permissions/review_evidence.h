// An action as the safety reviewer reads it: one line for each fact, and no text from outside can make a line
// of its own.
#pragma once

#include <string>
#include <string_view>

#include "engine/conversation/tool_def.h"
#include "engine/permissions/call_subject.h"

namespace tarv {

struct PreparedFileMutation;

namespace permissions {

class ReviewEvidence {
 public:
  static constexpr std::size_t longest = 65536;

  // "key: value". A value that is too long loses its middle, and the evidence is incomplete.
  void line(std::string_view key, std::string_view value, std::size_t budget = longest);
  void missing(std::string_view key);

  const std::string& text() const { return text_; }
  bool complete() const { return complete_; }

 private:
  std::string text_;
  bool complete_ = true;
};

// `receiver` is the command that reads what a call types; empty: there is none, or it is not known.
ReviewEvidence evidenceOf(const ToolCall& call, const ToolDef* tool, const CallSubject& subject,
                          std::string_view receiver);
ReviewEvidence evidenceOf(const PreparedFileMutation& change);

}  // namespace permissions
}  // namespace tarv
