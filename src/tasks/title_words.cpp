/*
 * Cuts a line down to the words worth showing and joins them into a title. Callers strip list
 * markers and polite openings first, then title_words turns the rest into words and compose_title
 * fits them into 48 characters. The strip functions and path_file_name return views into the
 * caller's text, which must outlive them, while title_words and compose_title return strings of
 * their own. is_url_word and is_path_word decide what becomes of a word here, and greet.cpp asks
 * them too, so a change to them is felt in both places.
 */
#include "src/tasks/title_words.h"

#include "engine/base/text/text.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::greet {
namespace {

using ui::trim_white_space;

constexpr std::string_view word_edges = "\"'(),.<>[]";
// Has no ".", unlike word_edges, because a path may begin with "./" or "../".
constexpr std::string_view path_edges = "\"'(),:;`";

// Each begins a text only when ",", ".", "!" or ":" follows.
constexpr std::string_view greetings[] = {
    "hey tarv", "hi tarv", "hello tarv", "hello there", "hey there", "hi there", "hey",  "hi", "hello",
    "yo",       "okay",    "ok",         "alr",         "alright",   "so",       "well", "btw"};

// The first match wins, so a longer phrase stands before its own beginning: with "can you " ahead
// of "can you please ", the "please " would cost another round of strip_lead_in. The space at the
// end keeps "so " from matching "sort".
constexpr std::string_view requests[] = {"can you please ",
                                         "could you please ",
                                         "would you please ",
                                         "will you please ",
                                         "can you help me to ",
                                         "could you help me to ",
                                         "would you help me to ",
                                         "can you help me ",
                                         "could you help me ",
                                         "would you help me ",
                                         "please help me to ",
                                         "please help me ",
                                         "i would like you to ",
                                         "i'd like you to ",
                                         "id like you to ",
                                         "i want you to ",
                                         "i need you to ",
                                         "i would like to ",
                                         "i'd like to ",
                                         "id like to ",
                                         "i need help with ",
                                         "i need help to ",
                                         "i need help ",
                                         "i want to ",
                                         "i need to ",
                                         "i'm trying to ",
                                         "im trying to ",
                                         "we need to ",
                                         "we should ",
                                         "we want to ",
                                         "help me to ",
                                         "help me ",
                                         "go ahead and ",
                                         "make sure to ",
                                         "try to ",
                                         "can you ",
                                         "could you ",
                                         "would you ",
                                         "will you ",
                                         "let's ",
                                         "lets ",
                                         "let us ",
                                         "please ",
                                         "pls ",
                                         "plz ",
                                         "just ",
                                         "hey tarv ",
                                         "hi tarv ",
                                         "hello tarv ",
                                         "hey there ",
                                         "hi there ",
                                         "hello there ",
                                         "quick question ",
                                         "one quick thing ",
                                         "hey ",
                                         "hi ",
                                         "hello ",
                                         "yo ",
                                         "alr ",
                                         "alright ",
                                         "ok ",
                                         "okay ",
                                         "so ",
                                         "well ",
                                         "btw "};

constexpr std::string_view stop_words[] = {"a",    "an",   "to",   "in",   "on",    "of",    "or",
                                           "at",   "by",   "as",   "is",   "my",    "for",   "the",
                                           "and",  "are",  "pls",  "plz",  "our",   "with",  "from",
                                           "that", "this", "into", "your", "about", "please"};

// Marks are strings, not characters, since "•" and "—" take several bytes. Passes repeat until
// none matches, so the order of marks doesn't matter; an empty mark would match for ever.
std::string_view drop_leading(std::string_view text, std::initializer_list<std::string_view> marks) {
  for (bool more = true; more;) {
    more = false;
    for (const std::string_view mark : marks) {
      if (!text.starts_with(mark)) continue;
      text.remove_prefix(mark.size());
      more = true;
    }
  }
  return text;
}

// "12. " and "3) "
std::size_t number_mark_length(std::string_view text) {
  std::size_t digits = 0;
  while (digits < text.size() && text::isDigit(text[digits])) ++digits;
  // The size is tested before the two characters behind the digits are read. "12. x" has 2 digits
  // and gives 4; "1234. x" and a bare "3." give 0.
  const bool marked = digits >= 1 && digits <= 3 && text.size() > digits + 1 &&
                      (text[digits] == '.' || text[digits] == ')') && text[digits + 1] == ' ';
  return marked ? digits + 2 : 0;
}

std::size_t lead_in_length(std::string_view text) {
  for (const std::string_view greeting : greetings) {
    // The mark behind the greeting is required and counted in. In "alright, lets go" the entry
    // "alr" fails on the "i" that follows, and "alright" then gives 7 + 1 = 8.
    if (text::startsWithIgnoreCase(text, greeting) && text.size() > greeting.size() &&
        std::string_view(",.!:").contains(text[greeting.size()])) {
      return greeting.size() + 1;
    }
  }
  for (const std::string_view request : requests) {
    if (text::startsWithIgnoreCase(text, request)) return request.size();
  }
  return 0;
}

// "[the docs](address)" as "the docs"
std::string unlink(std::string_view text) {
  std::string out;
  for (std::size_t at = 0; at < text.size();) {
    // In "see [the docs](x)" the "[" is at 4 and the "]" at 13, so the 8 characters from 5 on are
    // copied and reading goes on at 17. A bracket without "(" right behind it, as in "[ ] task",
    // is copied as it stands.
    const std::size_t end = text[at] == '[' ? text.find(']', at) : text.npos;
    const bool target = end != text.npos && end + 1 < text.size() && text[end + 1] == '(';
    const std::size_t close = target ? text.find(')', end) : text.npos;
    if (close == text.npos) {
      out += text[at++];
    } else {
      out += text.substr(at + 1, end - at - 1);
      at = close + 1;
    }
  }
  return out;
}

std::string spaced(std::string_view name) {
  // A name of "$" signs alone gives npos, which min() turns into the size: the result is empty
  // instead of an exception from substr.
  std::string out(name.substr(std::min(name.find_first_not_of('$'), name.size())));
  std::ranges::replace_if(
      out, [](char c) { return c == '-' || c == '_'; }, ' ');
  return out;
}

// An empty result means that the word is left out.
std::string title_word(std::string_view word, bool has_plain_words) {
  if (is_url_word(word)) return {};
  // Among plain words a skill is an instruction rather than a subject, so it is dropped. Alone it
  // has to carry the title, and "$deploy-app" becomes "deploy app".
  if (word.size() > 1 && word[0] == '$') return has_plain_words ? std::string() : spaced(word);
  if (word.size() > 1 && word[0] == '@') {
    const std::string_view rest = word.substr(1);
    return std::string(is_path_word(rest) ? path_file_name(rest) : strip(rest, "*_`"));
  }
  if (is_path_word(word)) return std::string(path_file_name(word));
  std::string plain(word);
  std::erase_if(plain, [](char c) { return c == '`' || c == '*'; });
  // Underscores go at the edges alone, so "_x_" becomes "x" while "run_all" stays whole. Backticks
  // and stars were taken out anywhere in the word.
  return std::string(strip(plain, "_"));
}

}  // namespace

std::string_view strip(std::string_view text, std::string_view characters) {
  return text::trim(text, characters);
}

bool is_url_word(std::string_view word) {
  word = strip(word, word_edges);
  return word.starts_with("http://") || word.starts_with("https://") || word.starts_with("www.");
}

bool is_path_word(std::string_view word) {
  word = strip(word, path_edges);
  if (word.empty() || is_url_word(word)) return false;
  const bool drive =
      word.size() >= 3 && text::isLetter(word[0]) && word[1] == ':' && (word[2] == '/' || word[2] == '\\');
  // One slash inside a word isn't enough: "and/or" is no path, "src/app/main.rs" is.
  return drive || word.starts_with("/") || word.starts_with("~/") || word.starts_with("./") ||
         word.starts_with("../") || std::ranges::count(word, '/') >= 2 || std::ranges::count(word, '\\') >= 2;
}

std::string_view path_file_name(std::string_view path) {
  path = strip(path, path_edges);
  // Slashes at the end go first, so "src/app/" gives "app" and not an empty name. "/" alone does
  // end up empty, and callers must expect that.
  path = path.substr(0, path.find_last_not_of("/\\") + 1);
  return path.substr(path.find_last_of("/\\") + 1);
}

std::string_view strip_list_marker(std::string_view line) {
  std::string_view text = trim_white_space(line);
  // Runs until a round changes nothing, as markers can be nested: "> 2) - x" becomes "2) - x",
  // then "- x", then "x". npos as the first value lets the loop start even for an empty text.
  for (std::size_t before = text.npos; text.size() != before;) {
    before = text.size();
    text = drop_leading(text, {" ", "#", "*", "-", ">", "•"});
    if (const std::size_t mark = number_mark_length(text)) text = trim_white_space(text.substr(mark));
  }
  return text;
}

std::string_view strip_lead_in(std::string_view text) {
  // At most five openings go. Each round first drops the punctuation left by the one before: "hey,
  // - can you fix it" becomes "- can you fix it", then "fix it".
  for (int round = 0; round < 5; ++round) {
    text = drop_leading(text, {"\t", " ", ",", "-", ":", "—"});
    const std::size_t length = lead_in_length(text);
    if (length == 0) break;
    text = trim_white_space(text.substr(length));
  }
  return text;
}

std::vector<std::string> title_words(std::string_view text) {
  // The pieces are views into this string, so it needs a name and has to live until the loop is
  // done.
  const std::string unlinked = unlink(text);
  const auto pieces = words::split_words(unlinked);
  // Settled for the whole text beforehand, because what happens to a "$" word depends on the words
  // after it too.
  const bool has_plain_words = std::ranges::any_of(
      pieces, [](std::string_view word) { return !word.starts_with("$") && !is_url_word(word); });
  std::vector<std::string> words;
  for (const std::string_view piece : pieces) {
    if (std::string word = title_word(piece, has_plain_words); !word.empty())
      words.push_back(std::move(word));
  }
  return words;
}

std::string compose_title(std::vector<std::string> words, std::string_view label) {
  // In characters, with the label and the spaces between words counted in.
  constexpr std::size_t most = 48;
  std::vector<std::string> kept;
  if (!label.empty()) kept.emplace_back(label);
  // Before "::" a name is looked up among namespaces and types, so the parameter called words
  // doesn't get in the way.
  std::size_t count = words::count_chars(label);
  for (std::string& word : words) {
    const std::size_t length = words::count_chars(word);
    // A first word that is too long is cut, or the title would be empty. Behind a label it is left
    // out instead, and the label stands alone.
    if (kept.empty() && length > most) {
      kept.emplace_back(words::first_chars(word, most));
      break;
    }
    // One more for the space, unless this is the first word. "Site:" and "portfolio" make 5 + 9 +
    // 1 = 15. The first word that doesn't fit ends the title, even if a later one would.
    const std::size_t with_word = count + length + !kept.empty();
    if (with_word > most) break;
    count = with_word;
    kept.push_back(std::move(word));
  }
  // A title cut at the limit shouldn't end on "for the". The label counts as one of the words
  // here, and two are left in any case. A word of punctuation alone ends the loop and is trimmed
  // below.
  while (kept.size() >= 3) {
    const std::string last =
        text::lowered(kept.back().substr(0, kept.back().find_last_not_of("!,-.:;?") + 1));
    if (last.empty() || !text::isOneOf(last, stop_words)) break;
    kept.pop_back();
  }
  std::string title;
  for (const std::string& word : kept) title.append(title.empty() ? "" : " ").append(word);
  constexpr std::string_view dash = "—";
  for (bool more = true; more;) {
    const std::size_t before = title.size();
    title.resize(title.find_last_not_of("!,-./:;?") + 1);
    // The dash takes several bytes, so it can't join the characters above, which are compared byte
    // by byte. Either trim can lay bare work for the other: "Ready?—!" loses "!" and the dash in
    // one round and "?" in the next.
    if (title.ends_with(dash)) title.resize(title.size() - dash.size());
    more = title.size() != before;
  }
  return words::capitalized(trim_white_space(title));
}

}  // namespace tarv::greet
