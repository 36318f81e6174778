/*
 * Derives a title and a preview from a prompt. The text is masked and trimmed first; special cases
 * then get nothing or a fixed title, and other text is read line by line. The first line that
 * isn't blank gives the title and also begins the preview, which grows until a line no longer fits
 * whole.
 */
#include "engine/sessions/title.h"

#include <fmt/format.h>

#include "engine/base/secrets/redact.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/prompt_tags.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t maxBytes = 240;
constexpr std::size_t maxWords = 8;

// Appends what fits; tells whether all of it did.
bool addWithin(std::string& to, std::string_view separator, std::string_view piece) {
  if (!to.empty()) {
    // The separator is added only if a byte is left after it: at 239 bytes a blank would reach the
    // limit, so nothing is added.
    if (to.size() + separator.size() >= maxBytes) return false;
    to += separator;
  }
  std::size_t length = utf8::prefixLenAtBoundary(piece, maxBytes - to.size());
  to += piece.substr(0, length);
  return length == piece.size();
}

std::string titleOf(std::string_view line) {
  std::string title;
  std::size_t words = 0;
  while (!line.empty() && words < maxWords) {
    // Blanks in a row give an empty word, which is not counted, so they shrink to one space.
    std::size_t end = std::min(line.find_first_of(text::wideBlanks), line.size());
    if (end > 0) {
      ++words;
      if (!addWithin(title, " ", line.substr(0, end))) break;
    }
    line.remove_prefix(std::min(end + 1, line.size()));
  }
  return title;
}

bool isOnlyImages(std::string_view text, const std::vector<ImageEntry>& images) {
  // Images 1 and 2 must read exactly "[Image #1]", a line break, "[Image #2]"; another order or
  // one more word makes it ordinary text.
  std::string placeholders;
  for (const ImageEntry& image : images)
    fmt::format_to(std::back_inserter(placeholders), "{}[Image #{}]", placeholders.empty() ? "" : "\n",
                   image.id);
  return !images.empty() && text == placeholders;
}

}  // namespace

std::optional<DisplayTitle> displayTitle(const UserInput& input) {
  const std::string masked = redact::redactSecrets(input.text);  // titles stand in lists and in the index
  std::string_view text = text::trim(masked);
  if (text.empty() || text == resumeNote::unfinished) return std::nullopt;
  if (isOnlyImages(text, input.images)) return DisplayTitle{"Image session", ""};
  if (!utf8::isValid(text)) return DisplayTitle{std::string(untitled), ""};
  DisplayTitle shown;
  for (bool fits = true; fits && !text.empty();) {
    std::string_view line = text::trim(text::next(text, '\n'));
    if (line.empty()) continue;
    if (shown.title.empty()) shown.title = titleOf(line);
    fits = addWithin(shown.preview, "\n", line);
  }
  return shown;
}

}  // namespace tarv::sessions
