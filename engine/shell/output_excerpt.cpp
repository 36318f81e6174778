#include "engine/shell/output_excerpt.h"

#include <fmt/format.h>

namespace tarv::shell {

namespace {

bool continues(char byte) {
  return (byte & 0xC0) == 0x80;
}

// The length of the text without a character that its end cuts off.
std::size_t wholeCharacters(std::string_view text) {
  for (std::size_t back = 1; back <= std::min<std::size_t>(text.size(), 4); ++back) {
    auto byte = static_cast<unsigned char>(text[text.size() - back]);
    if (continues(static_cast<char>(byte))) continue;
    std::size_t length = byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
    return length > back && byte < 0xF8 ? text.size() - back : text.size();
  }
  return text.size();
}

}  // namespace

void OutputExcerpt::append(std::string_view bytes) {
  size_ += bytes.size();
  std::string_view first = bytes.substr(0, headRoom_ - head_.size());
  head_ += first;
  bytes.remove_prefix(first.size());
  if (bytes.size() >= tailRoom_) {
    tail_.assign(bytes.substr(bytes.size() - tailRoom_));
    return;
  }
  if (tail_.size() + bytes.size() > 2 * tailRoom_) tail_.erase(0, tail_.size() + bytes.size() - tailRoom_);
  tail_ += bytes;
}

std::string OutputExcerpt::take(bool more) {
  std::string_view tail = tail_;
  if (tail.size() > tailRoom_) tail.remove_prefix(tail.size() - tailRoom_);
  std::string text = std::move(head_);
  if (cut()) {
    text.resize(wholeCharacters(text));
    while (!tail.empty() && continues(tail.front())) tail.remove_prefix(1);
    std::uint64_t missing = size_ - text.size() - tail.size();
    if (!text.empty() && text.back() != '\n') text += '\n';
    text += fmt::format("[... {} bytes truncated ...]\n", missing);
  }
  text += tail;
  head_.clear();
  tail_.clear();
  size_ = 0;
  if (more) {
    std::size_t whole = wholeCharacters(text);
    append(std::string_view(text).substr(whole));
    text.resize(whole);
  }
  return text;
}

}  // namespace tarv::shell
