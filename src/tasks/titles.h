// What a task is called where the engine's title says too little, and how old it is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv::threads {

// What the user wrote, without what clients put in front of it: the open file, reminders, pasted content.
std::string_view strip_injected_blocks(std::string_view text);

// Empty, "untitled", "new chat" ...
bool is_placeholder_title(std::string_view title);

// The title to show. Looks into the session's log when the stored one is none, once for each `updated_ms`.
std::string resolve_title(const std::string& id, std::string_view title, std::uint64_t updated_ms);

// "now", "5m", "3h", "2d" ...; empty for an unknown time.
std::string relative_time(std::uint64_t time);
// The time in milliseconds, whether it was counted in seconds or finer; 0 for an unknown one.
std::uint64_t to_milliseconds(std::uint64_t time);

}  // namespace tarv::threads
