/*
 * Splits a comma-separated list into slugs and passes each through addToOrder, so that a single
 * addition and a whole list obey the same limits.
 */
#include "engine/config/connections/provider_order.h"

#include "engine/base/text/text.h"

namespace tarv::connections {
namespace {

bool isSlug(std::string_view text) {
  return text::isName(text, 64, "-") && text[0] != '-';
}

}  // namespace

bool addToOrder(std::vector<std::string>& order, std::string_view slug) {
  if (order.size() == 8 || !isSlug(slug) || std::ranges::find(order, slug) != order.end()) return false;
  order.emplace_back(slug);
  return true;
}

std::optional<std::vector<std::string>> parseOrder(std::string_view text) {
  std::vector<std::string> order;
  // For "a," the second round starts at 2, the size, and finds an empty item; start then becomes 3
  // and the loop ends.
  for (std::size_t start = 0; start <= text.size();) {
    const std::size_t comma = std::min(text.find(',', start), text.size());
    const std::string_view item = text::trim(text.substr(start, comma - start));
    start = comma + 1;
    if (item.empty()) continue;
    if (!addToOrder(order, item)) return {};
  }
  return order;
}

}  // namespace tarv::connections
