// Names, amounts and addresses as people read them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv {

namespace brand {
// "openai/gpt-4.1-mini" as "GPT-4.1 Mini"
std::string display_name(std::string_view identifier);
// The drawing in "icons/providers/" for a model: its maker's when the provider hosts others' models. Empty
// when there is none.
std::string_view provider_icon(std::string_view provider, std::string_view model);
}  // namespace brand

namespace words {

std::string format_cost(double dollars);         // "$1.50", "<$0.01"
std::string format_count(std::uint64_t number);  // "999", "1.5K", "2M"

// "file:///home/ada/a%20b.txt"; a relative path starts at the current folder.
std::string file_url(std::string_view path);
// Back again. Empty for another kind of address, or one on another machine.
std::string file_url_to_path(std::string_view url);

enum class MediaKind : std::uint8_t { image, video, other };
MediaKind media_kind_of_path(std::string_view path);

// Short and plain enough to be shown as it is in a pet's bubble.
bool is_bubble_text(std::string_view text);

}  // namespace words
}  // namespace tarv
