/*
 * Builds the dotted path shown in messages, one key at a time, and remembers earlier lengths so
 * that each pop undoes one push.
 */
#include "engine/config/settings/config_path.h"

#include <algorithm>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv {

void ConfigPath::push(std::string_view key) {
  constexpr std::size_t mostShown = 48;
  // Taken before the dot is added: from "local", the length 5 lets pop remove all of ".headers".
  lengths_.push_back(text_.size());
  if (!text_.empty()) text_ += '.';
  const bool plain = std::ranges::all_of(key, text::isNameChar);
  if (!plain) text_ += '"';
  for (const char c : utf8::prefix(key, mostShown)) {
    text_ += text::isControl(c) ? '?' : c;
  }
  if (key.size() > mostShown) text_ += "…";
  if (!plain) text_ += '"';
}

void ConfigPath::pop() {
  text_.resize(lengths_.back());
  lengths_.pop_back();
}

}  // namespace tarv
