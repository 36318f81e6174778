/*
 * Closes the JSON text of one item and adds it to the records, first replacing bytes that are not
 * UTF-8.
 */
#include "engine/sessions/item_body.h"

#include <fmt/format.h>

#include "engine/base/text/utf8.h"

namespace tarv::sessions::items {
namespace {

void repair(std::string& text) {
  std::string good;
  for (std::size_t at = 0; at < text.size();) {
    auto [length, point] = utf8::decodeAt(text, at);
    // A real U+FFFD takes three bytes, so length 1 marks a bad byte. Two backslashes are written,
    // which JSON reads back as one.
    if (length == 1 && point == 0xfffd)
      fmt::format_to(std::back_inserter(good), "\\\\x{:02x}", static_cast<unsigned char>(text[at]));
    else
      good.append(text, at, length);
    at += length;
  }
  text = std::move(good);
}

}  // namespace

void Body::addTo(Records& to, std::string_view type) {
  writer_.endObject();
  if (!utf8::isValid(text_)) repair(text_);
  to.push_back(Item{.type = std::string(type), .data = std::move(text_)});
}

}  // namespace tarv::sessions::items
