// Finds the links of a line, and what of them may go to a terminal.
#pragma once

#include <optional>
#include <string_view>

namespace tarv::terminal {

struct Link {
  std::string_view text;
  std::string_view target;
  std::size_t end = 0;     // the position after it
  bool isMail = false;     // the target lacks its "mailto:"
  bool isWritten = false;  // the text is the address itself
  bool isImage = false;
};

// "[text](target "title")", from its "[" on. `unfinished`: more text may still make it a link.
struct InlineLink {
  std::optional<Link> link;
  bool unfinished = false;
};
InlineLink matchInlineLink(std::string_view text, std::size_t position, bool image);

// "<https://...>" and "<name@domain>".
std::optional<Link> matchAutolink(std::string_view text, std::size_t position);

// "https://..." as people write it in a sentence.
std::optional<Link> matchBareUrl(std::string_view text, std::size_t position);

// Whether an address can stand in a terminal's link: 1 to 2083 bytes without hidden or control characters.
bool isSafeTarget(std::string_view target);
// Whether the text is one web address and nothing else.
bool isWebAddress(std::string_view text);

}  // namespace tarv::terminal
