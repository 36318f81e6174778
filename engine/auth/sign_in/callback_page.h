// What the browser shows at the end of a sign-in.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv {

enum class CallbackPage : std::uint8_t { success, failure, notFound };

// The whole HTTP answer. `origin`: whose script asked for it, or empty.
std::string callbackPage(CallbackPage page, std::string_view origin);
std::string preflightAnswer(std::string_view origin);

}  // namespace tarv
