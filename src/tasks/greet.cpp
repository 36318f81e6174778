/*
 * Turns a user's first message into a short task title, and falls back on the reply when the
 * message says too little. Both paths read text through TextLines, which skips code and markup,
 * and build the result with title_words and compose_title. title_from_message takes the first line
 * with a wish in it, and keeps a domain, file name or skill seen on the way as a substitute.
 * task_title runs it first and turns to the reply when is_generic_title recognises the result, so
 * a new fallback title has to be known there too.
 */
#include "src/tasks/greet.h"

#include "engine/base/text/text.h"
#include "src/tasks/title_words.h"
#include "src/tasks/titles.h"
#include "src/text/i18n.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::greet {
namespace {

using i18n::tr;
using ui::trim_white_space;

constexpr std::string_view fence = "```";

// Compared with a whole line in lower case and without its end punctuation, so entries must be
// written that way. "hi there, fix it" is no match and goes on to strip_lead_in.
constexpr std::string_view greeting_lines[] = {"hi",           "yo",
                                               "ok",           "gm",
                                               "hey",          "sup",
                                               "alr",          "okay",
                                               "hello",        "please",
                                               "thanks",       "alright",
                                               "hi tarv",      "hi there",
                                               "hey tarv",     "hey there",
                                               "thank you",    "hello tarv",
                                               "hello there",  "good morning",
                                               "good evening", "good afternoon"};

// The space at the end keeps "this " from matching "thistle".
constexpr std::string_view reply_lead_ins[] = {
    "sure! ",          "sure, ",      "sure. ",      "of course! ", "of course, ",
    "happy to help! ", "i'll ",       "i will ",     "i can ",      "i've ",
    "i have ",         "let me ",     "let's ",      "here is ",    "here's ",
    "heres ",          "below is ",   "this ",       "we can ",     "we'll ",
    "to do this, ",    "certainly! ", "certainly, ", "got it! ",    "got it, "};

// Steps through the lines that can say something: no code, tags, rules and empty headings.
class TextLines {
 public:
  explicit TextLines(std::string_view text) : rest_(text) {}

  // Gives views into the text passed in, which must outlive them. in_code_ lasts between calls, so
  // a block left open hides the lines up to the end.
  std::optional<std::string_view> next() {
    while (!rest_.empty()) {
      const std::string_view line = trim_white_space(text::next(rest_, '\n'));
      if (line.starts_with(fence)) {
        in_code_ = !in_code_;
      } else if (!in_code_ && !line.empty() && line[0] != '<' &&
                 line.find_first_not_of("#*-=_`") != line.npos) {
        return line;
      }
    }
    return {};
  }

 private:
  std::string_view rest_;
  bool in_code_ = false;
};

bool is_greeting(std::string_view line) {
  // For punctuation alone find_last_not_of gives npos, and npos + 1 is 0: the line compares as
  // empty.
  return text::isOneOf(text::lowered(line.substr(0, line.find_last_not_of(",.!?") + 1)), greeting_lines);
}

// "www.example.org" of the first word that looks like an address.
std::string find_domain(std::string_view line) {
  for (std::string_view word : words::split_words(line)) {
    word = strip(word, "\"'(),.<>[]");
    for (const std::string_view scheme : {"https://", "http://"}) {
      if (word.starts_with(scheme)) word.remove_prefix(scheme.size());
    }
    word = word.substr(0, word.find_first_of("#/?"));
    if (word.starts_with("www.")) word.remove_prefix(4);
    if (word.find('.') != word.npos) return std::string(word);
  }
  return {};
}

std::string find_file(std::string_view line) {
  for (std::string_view word : words::split_words(line)) {
    if (word.starts_with("@")) word.remove_prefix(1);
    // "/" counts as a path word but has no file name, so the search goes on.
    if (is_path_word(word) && !path_file_name(word).empty()) return std::string(path_file_name(word));
  }
  return {};
}

std::string find_skill(std::string_view line) {
  for (const std::string_view word : words::split_words(line)) {
    // The "$" is kept, as title_words knows a skill by it.
    if (word.size() > 1 && word[0] == '$') return std::string(word);
  }
  return {};
}

std::string command_label(std::string_view command) {
  return command == "site" || command == "sites" ? "Site:"
         : command == "plan"                     ? "Plan:"
         : command == "goal"                     ? "Goal:"
         : command == "forge"                    ? "Forge:"
                                                 : "";
}

std::string command_title(std::string_view command) {
  return command == "site" || command == "sites" ? tr("Build website")
         : command == "plan"                     ? tr("Project plan")
         : command == "goal"                     ? tr("New goal")
         : command == "forge"                    ? tr("Forge build")
                                                 : words::capitalized(command);
}

std::string title_of(std::string_view text, std::string_view label = {}) {
  // Markers stand outside the lead-in, so they go first: "- please fix it" becomes "please fix
  // it", then "fix it".
  return compose_title(title_words(strip_lead_in(strip_list_marker(text))), label);
}

// Empty when the line is no "/command".
std::string title_of_command(std::string_view line) {
  if (!line.starts_with("/")) return {};
  // A line that starts with "/" has a first word, and it begins at offset 0; the substr below
  // counts on both.
  const std::string_view word = words::split_words(line)[0];
  const std::string command = text::lowered(word.substr(1));
  // "/home/user/notes.txt" fails here on its inner slashes and is titled as plain text.
  if (command.empty() || !std::ranges::all_of(command, text::isNameChar)) return {};
  const std::string_view rest = trim_white_space(line.substr(word.size()));
  const std::string title = rest.empty() ? std::string() : title_of(rest, command_label(command));
  return title.empty() ? command_title(command) : title;
}

}  // namespace

std::string title_from_message(std::string_view message) {
  std::string domain, file, skill;
  std::string_view content;
  TextLines lines(threads::strip_injected_blocks(message));
  while (const auto line = lines.next()) {
    if (is_greeting(*line)) continue;
    // Gathered before the address check below, so that a line holding just a link still gives its
    // domain. The first find of each kind stays.
    if (domain.empty()) domain = find_domain(*line);
    if (file.empty()) file = find_file(*line);
    if (skill.empty()) skill = find_skill(*line);
    if (is_url_word(*line)) continue;
    content = *line;
    break;
  }
  std::string title = title_of_command(content);
  if (title.empty()) title = title_of(content);
  if (!title.empty()) return title;
  if (!domain.empty()) return i18n::tr_args("Inspect {site}", {{"site", domain}});
  if (!file.empty()) return i18n::tr_args("Review {file}", {{"file", file}});
  if (content.empty() && !skill.empty()) return compose_title(title_words(skill));
  if (message.find(fence) != message.npos) return tr("Code review");
  return content.empty() ? tr("Quick chat") : tr("New task");
}

bool is_generic_title(std::string_view title) {
  title = trim_white_space(title);
  // The fallbacks were made with tr(), so they are compared in the user's language.
  if (threads::is_placeholder_title(title) || title == tr("New task") || title == tr("Quick chat") ||
      title == tr("Code review")) {
    return true;
  }
  return text::isOneOf(text::lowered(title), {"help", "test", "testing", "question", "fix this", "quick chat",
                                              "check this", "code review", "look at this"});
}

std::string task_title(std::string_view first_message, std::optional<std::string_view> reply) {
  // In characters. Turns away scraps such as "Plan", "Done" or an empty title, and the next line
  // is tried.
  constexpr std::size_t shortest = 6;
  const std::string title = title_from_message(first_message);
  if (!reply || !is_generic_title(title)) return title;
  TextLines lines(*reply);
  while (const auto line = lines.next()) {
    std::string_view sentence = strip_list_marker(*line);
    if (const std::size_t end = sentence.find(". "); end != sentence.npos && end >= 8)
      sentence = sentence.substr(0, end);
    for (int round = 0; round < 3; ++round) {
      const auto* lead_in = std::ranges::find_if(reply_lead_ins, [&](std::string_view words) {
        return text::startsWithIgnoreCase(sentence, words);
      });
      if (lead_in == std::end(reply_lead_ins)) break;
      sentence = trim_white_space(sentence.substr(lead_in->size()));
    }
    const std::string found = compose_title(title_words(sentence));
    if (!is_generic_title(found) && words::count_chars(found) >= shortest) return found;
  }
  return title;
}

}  // namespace tarv::greet
