// Words as searches compare them: without case and a final s. Chinese, Japanese, Thai and others that are
// written without spaces count letter by letter.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace tarv::savedSearch {

// Each word with its place, in order.
void eachWord(std::string_view text, const std::function<void(std::size_t at, std::string word)>& take);

}  // namespace tarv::savedSearch
