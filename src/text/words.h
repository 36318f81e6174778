// Words and characters of texts in any language. Characters are counted, not bytes; white space is Unicode's.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tarv::words {

// Lower case of the alphabets that have one; engine/base's `lowered` only knows ASCII.
std::string folded(std::string_view text);
// The first letter in upper case, the rest as it is.
std::string capitalized(std::string_view text);

std::size_t count_chars(std::string_view text);
std::string_view first_chars(std::string_view text, std::size_t count);

bool is_white_space(char32_t point);
std::vector<std::string_view> split_words(std::string_view text);
std::string remove_whitespace(std::string_view text);
// Runs of white space as one blank each.
std::string one_line(std::string_view text);

// At most so many characters, the "…" counted with them.
std::string clip_chars(std::string_view text, std::size_t count);
// So many characters and then "...", when there are more.
std::string truncate_chars(std::string_view text, std::size_t count);
// The first line with something in it, 80 characters at most.
std::string first_line_snippet(std::string_view text);

}  // namespace tarv::words
