#include "engine/shell/output_excerpt.h"

#include <fmt/format.h>

#include "engine/base/text/utf8.h"

namespace tarv::shell {

namespace {

bool continues(char byte) {
  return (byte & 0xC0) == 0x80;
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
    text.resize(utf8::wholeLength(text));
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
    std::size_t whole = utf8::wholeLength(text);
    append(std::string_view(text).substr(whole));
    text.resize(whole);
  }
  return text;
}

}  // namespace tarv::shell
