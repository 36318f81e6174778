/*
 * Makes tool output fit for a model: readable as UTF-8 and within a byte cap. Output is mended or
 * replaced by a note first and measured afterwards, so caps count the mended bytes. Long text then
 * loses its end or its middle, with a note of what is gone. A stored result is shown as a clipped
 * preview in a frame that names its handle.
 */
#include "engine/conversation/result_text.h"

#include <fmt/format.h>

#include "engine/base/system/trace.h"
#include "engine/base/text/utf8.h"

namespace tarv::toolResults {
namespace {

constexpr std::size_t largestPreview = 8u << 20;

// A beginning and an end of `budget` bytes together, the beginning no shorter.
struct Ends {
  std::string_view head, tail;
  std::size_t omitted = 0;

  // With a budget of 7, ten ASCII bytes give a head of 4 and a tail of 3, with 3 omitted. The tail
  // never starts inside the head, and moves forward to the start of a character; bytes skipped so
  // count as omitted.
  Ends(std::string_view text, std::size_t budget) {
    const std::size_t tailShare = budget / 2;
    head = utf8::prefix(text, budget - tailShare);
    std::size_t start = std::max(text.size() - std::min(tailShare, text.size()), head.size());
    while (start < text.size() && utf8::isContinuation(text[start])) ++start;
    tail = text.substr(start);
    omitted = start - head.size();
  }
};

// What the numbers of a note take, before they are known.
std::size_t digits(std::size_t number) {
  return fmt::formatted_size("{}", number);
}

void traceTruncation(std::string_view label, std::size_t bytes, std::size_t cap) {
  log::trace("tool", "model-facing tool result truncated label={} original_bytes={} cap_bytes={}", label,
             bytes, cap);
}

Capped cutEnd(std::string_view label, const std::string& text, std::size_t cap) {
  const std::string note = fmt::format(
      "\n... [tool result truncated for {}: original {} bytes; cap is {} bytes]\n", label, text.size(), cap);
  // A cap no larger than the note keeps no text, and the note stands alone.
  const std::size_t kept = cap > note.size() ? utf8::prefixLenAtBoundary(text, cap - note.size()) : 0;
  return {text.substr(0, kept) + note, true};
}

}  // namespace

std::string textOrBinaryNote(std::string output) {
  if (text::isValidUtf8(output)) return output;
  // One odd byte in a hundred makes no text binary: web pages and old files hold them.
  std::string mended;
  for (const char c : text::toValidUtf8(output)) {
    if (c == '\0')
      text::writeByteEscape(mended, c);
    else
      mended += c;
  }
  // The growth from mending measures how odd the output is. 3300 bytes may grow by 100; below 33
  // bytes the division gives 0, so any growth turns the output into the note.
  if (mended.size() - output.size() <= output.size() / 33) return mended;
  return fmt::format("binary or non-utf8 tool output omitted ({} bytes)", output.size());
}

Capped capModelFacingResult(std::string_view label, std::string output, std::size_t cap) {
  std::string text = textOrBinaryNote(std::move(output));
  if (text.size() <= cap) return {std::move(text)};
  traceTruncation(label, text.size(), cap);
  return cutEnd(label, text, cap);
}

Capped truncateMiddle(std::string_view label, std::string output, std::size_t cap) {
  // Must match the fixed text of the format below, newlines included; a longer wording would push
  // results over the cap.
  constexpr std::size_t words = 82;  // of the note, without label and numbers
  std::string text = textOrBinaryNote(std::move(output));
  if (text.size() <= cap) return {std::move(text)};
  traceTruncation(label, text.size(), cap);
  // The omitted count isn't known yet, but has no more digits than the full size, so that size is
  // reserved twice.
  const std::size_t noteBytes = digits(cap) + 2 * digits(text.size()) + label.size() + words;
  if (noteBytes >= cap) return cutEnd(label, text, cap);
  const Ends ends(text, cap - noteBytes);
  return {
      fmt::format(
          "{}\n... [tool result truncated for {}: omitted {} bytes; original {} bytes; cap is {} bytes]\n{}",
          ends.head, label, ends.omitted, text.size(), cap, ends.tail),
      true};
}

std::string clipMiddle(std::string_view text, std::size_t cap) {
  constexpr std::size_t words = 30;
  if (text.size() <= cap) return std::string(text);
  const std::size_t markBytes = words + 2 * digits(text.size());
  // No room for the mark: a bare beginning is returned, without a sign that it was cut.
  if (cap <= markBytes) return std::string(utf8::prefix(text, cap));
  const Ends ends(text, cap - markBytes);
  return fmt::format("{}\n... [omitted {} of {} bytes] ...\n{}", ends.head, ends.omitted, text.size(),
                     ends.tail);
}

std::string previewBlock(std::string_view handle, std::uint64_t storedBytes, std::string_view preview) {
  return fmt::format(
      "<tool_result_preview handle=\"{0}\" stored_bytes=\"{1}\">\n{2}\n</tool_result_preview>\n"
      "<tool_result_handle>{0}</tool_result_handle>\nFull result is stored outside session JSON. "
      "Use read_tool_result with this handle to inspect a byte range or literal query.",
      handle, storedBytes, preview);
}

std::string savedPreview(std::string_view handle, std::string_view text, std::size_t cap) {
  // Measured with the same handle and size but no preview, so it is exact. A frame of 400 bytes
  // under a cap of 1000 leaves 600 for the text; one that fills the cap leaves 0, and the frame is
  // still returned whole.
  const std::size_t frame = previewBlock(handle, text.size(), {}).size();
  const std::size_t room = std::min(cap > frame ? cap - frame : 0, largestPreview);
  return previewBlock(handle, text.size(), clipMiddle(text, room));
}

}  // namespace tarv::toolResults
