/*
 * Reads whom to contact from the preferences, and judges by its form alone whether a text can be a
 * contact.
 */
#include "src/config/contacts.h"

#include "engine/base/text/text.h"
#include "src/store/db.h"
#include "src/ui/unicode.h"

namespace tarv::config {

std::optional<std::string> imessage_target() {
  auto target = db::preferences().text("imessage_to");
  // Blanks alone count as not set; other text is returned as it was stored, untrimmed.
  return target && !ui::trim_white_space(*target).empty() ? target : std::nullopt;
}

std::vector<std::string> email_target() {
  const std::string stored = db::preferences().text("email_to").value_or("");
  std::string_view rest = stored;
  std::vector<std::string> addresses;
  while (!rest.empty()) {
    const std::string_view address = ui::trim_white_space(text::next(rest, ','));
    if (!address.empty()) addresses.emplace_back(address);
  }
  return addresses;
}

bool is_valid_contact(std::string_view text) {
  constexpr std::ptrdiff_t fewest_digits = 7;
  // "+1 (555) 010" just passes, with seven digits.
  const bool phone = std::ranges::count_if(text, text::isDigit) >= fewest_digits &&
                     text.find_first_not_of("0123456789 +-().") == text.npos;
  const std::size_t at = text.find('@');
  const bool address =
      at != text.npos && at > 0 && text.find('.', at) != text.npos && text.find(' ') == text.npos;
  return phone || address;
}

}  // namespace tarv::config
