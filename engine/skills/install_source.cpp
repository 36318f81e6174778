#include "engine/skills/install_source.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "engine/base/text/escape.h"
#include "engine/base/text/text.h"

#ifndef TARV_SKILLS_SITE
#define TARV_SKILLS_SITE "skills.quorvel.example"
#endif

namespace tarv::skills {
namespace {

// The words of a command line, their quotes taken off; nothing when one stays open.
std::optional<std::vector<std::string>> wordsOf(std::string_view text) {
  std::vector<std::string> words;
  bool within = false;
  char quote = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    const char c = text[at];
    if (quote == 0 && text::blanks.contains(c)) {
      within = false;
      continue;
    }
    if (!std::exchange(within, true)) words.emplace_back();
    if (c == quote)
      quote = 0;
    else if (quote == 0 && (c == '"' || c == '\''))
      quote = c;
    else if (c == '\\' && quote != '\'' && at + 1 < text.size())
      words.back() += text[++at];
    else
      words.back() += c;
  }
  if (quote != 0) return std::nullopt;
  return words;
}

// How many words "npx skills add" takes, 0 when the command is another one.
std::size_t commandLength(std::span<const std::string> words) {
  if (words.empty() || (words[0] != "npx" && words[0] != "bunx")) return 0;
  std::size_t at = 1;
  while (at < words.size() && words[at].starts_with('-')) ++at;
  const bool adds = at + 1 < words.size() && (words[at] == "skills" || words[at].starts_with("skills@")) &&
                    words[at + 1] == "add";
  return adds ? at + 2 : 0;
}

// Takes "2>&1 | tail -20" and the like off a command, as models end theirs.
std::string_view withoutOutput(std::string_view command) {
  const std::size_t pipe = command.rfind('|');
  if (pipe != command.npos) {
    const std::string_view reader = text::trim(command.substr(pipe + 1));
    const bool onlyShows = text::isOneOf(reader.substr(0, reader.find(' ')), {"cat", "head", "tail"}) &&
                           reader.find_first_of("&;<>$`\n()/") == reader.npos;
    if (onlyShows) command = command.substr(0, pipe);
  }
  constexpr std::string_view endings[] = {" 2>&1", " 2>/dev/null", " >/dev/null", " > /dev/null"};
  for (bool found = true; std::exchange(found, false);) {
    command = text::trim(command);
    for (const std::string_view ending : endings) {
      if (!command.ends_with(ending)) continue;
      command.remove_suffix(ending.size());
      found = true;
    }
  }
  return command;
}

std::expected<InstallSource, std::string> readCommand(std::span<const std::string> options) {
  InstallSource source;
  bool names = false;  // of skills follow
  for (const std::string& word : options) {
    const std::string_view option = std::string_view(word).substr(0, word.find('='));
    if (!word.starts_with('-')) {
      if (names)
        source.skills.push_back(word);
      else if (source.place.empty())
        source.place = word;
      // `--skill a b` names two.
      names = names && !source.place.empty();
    } else if (option == "-s" || option == "--skill") {
      names = option.size() == word.size();
      if (!names) source.skills.push_back(word.substr(option.size() + 1));
    } else if (word == "-l" || word == "--list") {
      source.onlyList = true;
      names = false;
    } else if (text::isOneOf(word, {"-g", "--global", "-y", "--yes"})) {
      names = false;
    } else {
      return std::unexpected(fmt::format(
          "install_skill doesn't know the option {}. Pass the source, and the skill's name as skill.",
          xml::escaped(word)));
    }
  }
  if (source.place.empty()) return std::unexpected("The command names no source to install from.");
  return source;
}

bool saysItIsAPath(std::string_view place) {
  return place == "." || place == ".." || place == "~" || place.starts_with('/') || place.starts_with("./") ||
         place.starts_with("../") || place.starts_with("~/");
}

bool isAddress(std::string_view place) {
  return place.contains("://") || place.starts_with("git@");
}

// Takes a skill's name off a page of the skills site and off "owner/repo@skill".
std::string takeSkill(std::string& place) {
  constexpr std::string_view site = TARV_SKILLS_SITE "/";
  if (const std::size_t page = place.find(site); page != place.npos) {
    std::vector<std::string> names;
    for (std::string_view rest = std::string_view(place).substr(page + site.size()); !rest.empty();) {
      if (const std::string_view name = text::next(rest, '/'); !name.empty()) names.emplace_back(name);
    }
    if (names.size() < 2) return {};
    place = names[0] + '/' + names[1];
    return names.size() > 2 ? names[2] : "";
  }
  const std::size_t at = place.rfind('@');
  if (isAddress(place) || saysItIsAPath(place) || at == place.npos || at + 1 == place.size()) return {};
  if (const std::size_t slash = place.rfind('/', at); slash == place.npos || slash == 0) return {};
  std::string skill = place.substr(at + 1);
  place.resize(at);
  return skill;
}

}  // namespace

std::string_view installCommand(std::string_view command) {
  command = withoutOutput(command);
  if (command.find_first_of("&|;<>$`\n()") != command.npos) return {};
  const auto words = wordsOf(command);
  return words && commandLength(*words) > 0 ? command : std::string_view();
}

std::expected<InstallSource, std::string> readSource(std::string_view text, std::string_view skill) {
  text = text::trim(text);
  InstallSource source{.place = std::string(text)};
  const auto words = wordsOf(text);
  if (const std::size_t length = words ? commandLength(*words) : 0; length > 0) {
    auto command = readCommand(std::span(*words).subspan(length));
    if (!command) return command;
    source = std::move(*command);
  }
  if (source.place.empty()) return std::unexpected("install_skill needs a source.");
  for (const std::string& name : {takeSkill(source.place), std::string(skill)}) {
    if (name.empty()) continue;
    if (!source.skills.empty() && source.skills != std::vector{name})
      return std::unexpected(
          fmt::format("The source names the skill {}, and skill names {}. Pass one of them.",
                      xml::escaped(source.skills[0]), xml::escaped(name)));
    source.skills = {name};
  }
  return source;
}

std::string cloneAddress(std::string_view place) {
  if (saysItIsAPath(place)) return {};
  if (isAddress(place)) return std::string(place);
  return fmt::format("https://github.com/{}.git", place);
}

}  // namespace tarv::skills
