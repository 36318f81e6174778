// Tells a command's output from what the shell's startup files write before it.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "engine/conversation/tool_context.h"

namespace tarv::shell {

class StartOutput {
 public:
  // An empty mark: all output is the command's.
  explicit StartOutput(std::string_view mark) : mark_(mark), begun_{mark.empty(), mark.empty()} {}

  // The command's part of these bytes; it lasts until the next call.
  std::string_view commandsPart(OutputStream stream, std::string_view bytes);
  // Whether the command has begun at all.
  bool begun() const { return begun_[0] || begun_[1]; }

 private:
  const std::string_view mark_;
  std::array<bool, 2> begun_;
  std::array<std::string, 2> held_;  // the end of what came so far: the mark may arrive in pieces
};

}  // namespace tarv::shell
