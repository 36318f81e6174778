// What a title is made of: the words of one line, without marks, greetings and links.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv::greet {

// Without "- ", "1. ", "# " and the like.
std::string_view strip_list_marker(std::string_view line);
// Without "hey, could you please " and the like.
std::string_view strip_lead_in(std::string_view text);

// Links are left out, files shown by their names, "$deploy-app" as "deploy app".
std::vector<std::string> title_words(std::string_view text);
// At most 48 characters, without words like "the" at the end.
std::string compose_title(std::vector<std::string> words, std::string_view label = {});

bool is_url_word(std::string_view word);
bool is_path_word(std::string_view word);
// Empty when there is none.
std::string_view path_file_name(std::string_view path);

// Without any of the characters at both ends.
std::string_view strip(std::string_view text, std::string_view characters);

}  // namespace tarv::greet
