// Which "*", "_" and "~~" of a text belong together, as CommonMark has it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::terminal {

enum class Emphasis : char { strong, italic, struck };

// Equal marks in a row, and what the text shows of them.
struct DelimiterRun {
  char mark = '*';
  std::size_t length = 0;
  bool canOpen = false, canClose = false;
  std::size_t left = length;          // marks without a partner: shown as they are
  std::vector<Emphasis> closes = {};  // the innermost first
  std::vector<Emphasis> opens = {};   // the outermost first
};

// The run at this position, with what its neighbours let it do.
DelimiterRun readDelimiters(std::string_view text, std::size_t position);

void pairDelimiters(std::vector<DelimiterRun>& runs);

}  // namespace tarv::terminal
