// What a prompt tells before any model reads it.
#pragma once

#include <string_view>

namespace tarv::turn {

// "hi", "thanks!": needs no tools and little thought.
bool isBareGreeting(std::string_view prompt);

// Whether the text is plainly English and asks for no other language. False says nothing.
bool readsAsEnglish(std::string_view prompt);

}  // namespace tarv::turn
