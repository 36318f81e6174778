// The gateway providers to prefer, as --provider-order and TARV_PROVIDER_ORDER list them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::connections {

// At most eight slugs with commas between them: letters, digits and '-', at most 64 bytes, each only once.
// Only blanks is an empty list; nothing when the text breaks a rule.
std::optional<std::vector<std::string>> parseOrder(std::string_view text);

// Adds one slug; false, and nothing added, when that breaks a rule.
bool addToOrder(std::vector<std::string>& order, std::string_view slug);

}  // namespace tarv::connections
