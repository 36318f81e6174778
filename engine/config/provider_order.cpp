/*
 * Reads a comma-separated list of provider slugs, where one bad item refuses the whole list.
 */
#include "engine/config/provider_order.h"

#include "engine/config/value_words.h"

namespace tarv::providers {
namespace {

bool isAlphanumeric(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

// The text must not be empty, since front() needs a first character; parseOrder skips empty items
// before it asks.
bool isSlug(std::string_view text) {
  return text.size() <= 64 && isAlphanumeric(text.front()) &&
         std::ranges::all_of(text, [](char c) { return isAlphanumeric(c) || c == '-'; });
}

}  // namespace

std::optional<std::vector<std::string>> parseOrder(std::string_view text) {
  std::vector<std::string> order;
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t comma = std::min(text.find(',', start), text.size());
    const std::string_view item = settings::trimmed(text.substr(start, comma - start));
    start = comma + 1;
    if (item.empty()) continue;
    // The size is checked before adding, so the eighth slug still fits and a ninth refuses the
    // list.
    if (order.size() == 8 || !isSlug(item) || std::ranges::find(order, item) != order.end()) return {};
    order.emplace_back(item);
  }
  return order;
}

}  // namespace tarv::providers
