// Whom the user wants to hear from Tarv while away. Nothing is sent from here: neither text messages nor
// e-mail can be on this system.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::config {

std::optional<std::string> imessage_target();
std::vector<std::string> email_target();
// Whether a text can be a phone number or an address.
bool is_valid_contact(std::string_view text);

}  // namespace tarv::config
