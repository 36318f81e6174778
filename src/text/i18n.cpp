/*
 * Keeps one table for the whole process, from English texts to translations, and answers from it.
 * load_language builds a new table from a file and swaps it in together with the language's code;
 * tr and tr_args read it, and a text that isn't in it comes back as it was. The other half turns a
 * preference or a locale into one of the codes in languages.
 */
#include "src/text/i18n.h"

#include <shared_mutex>

#include "engine/base/files/files.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"

namespace tarv::i18n {
namespace {

// Lets the table be searched with a string_view, without building a std::string for each lookup.
struct Hash {
  using is_transparent = void;
  std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
using Table = std::unordered_map<std::string, std::string, Hash, std::equal_to<>>;

// Guards current and table.
std::shared_mutex mutex;
std::string_view current = "en";
Table table;

bool names_product(std::string_view text) {
  return text.find("Tarv") != text.npos;
}

std::string file_of(std::string_view code, const std::string& assets) {
  return assets + "/locales/" + std::string(code) + ".json";
}

// Its direction would follow its first letter, which "Tarv" or a placeholder may bring.
void mark_as_rtl(std::string& translation) {
  constexpr std::string_view mark = "\u200F";
  // A first byte below 0x80 is ASCII, such as the T or a brace; Arabic letters start higher and
  // need no mark. The text must not be empty.
  if (static_cast<unsigned char>(translation[0]) < 0x80) translation.insert(0, mark);
}

Table read_table(std::string_view code, const std::string& assets) {
  Table read;
  if (code == "en") return read;
  const auto text = fs::readFile(fs::here, file_of(code, assets));
  auto object = text ? json::parseObject(*text) : std::nullopt;
  if (!object) return read;
  for (json::Member& member : *object->object()) {
    std::string* translation = member.value.string();
    // One value that isn't a string drops the whole file, and the texts stay English.
    if (!translation) return {};
    if (names_product(member.key) && !names_product(*translation)) continue;
    if (text::isOneOf(code, {"ar", "fa"}) && !translation->empty()) mark_as_rtl(*translation);
    read[std::move(member.key)] = std::move(*translation);
  }
  return read;
}

std::optional<std::string_view> find_code(std::string_view wanted) {
  for (const Language& language : languages) {
    if (text::equalsIgnoreCase(language.code, wanted)) return language.code;
  }
  return {};
}

void replace_all(std::string& text, const std::string& what, std::string_view with) {
  // Going on behind the inserted value keeps a value that holds its own placeholder from being
  // replaced forever.
  for (std::size_t at = 0; (at = text.find(what, at)) != text.npos; at += with.size()) {
    text.replace(at, what.size(), with);
  }
}

}  // namespace

std::string tr(std::string_view text) {
  std::shared_lock lock(mutex);
  const auto found = table.empty() ? table.end() : table.find(text);
  return found == table.end() ? std::string(text) : found->second;
}

std::string tr_args(std::string_view text, std::initializer_list<Argument> arguments) {
  std::string filled = tr(text);
  for (const Argument& argument : arguments) {
    replace_all(filled, "{" + std::string(argument.name) + "}", argument.value);
  }
  return filled;
}

std::string_view current_language() {
  std::shared_lock lock(mutex);
  return current;
}

std::vector<Language> offered_languages(const std::string& assets) {
  std::vector<Language> offered;
  for (const Language& language : languages) {
    if (language.code == "en" || fs::exists(fs::here, file_of(language.code, assets)))
      offered.push_back(language);
  }
  return offered;
}

void load_language(std::string_view code, const std::string& assets) {
  // Reading the file before taking the lock keeps tr from waiting on the disk. As read outlives
  // the lock, the old table is also freed after the release.
  Table read = read_table(code, assets);
  std::unique_lock lock(mutex);
  current = find_code(code).value_or("en");
  table.swap(read);
}

std::string_view system_language(const std::optional<std::string>& preference) {
  if (preference) {
    if (const auto code = find_code(*preference)) return *code;
  }
  std::string_view list = env::get("LANGUAGE").value_or("");
  // Of this colon-separated list only the first entry is asked.
  if (const auto code = normalize_language(text::next(list, ':'))) return *code;
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    if (const auto code = normalize_language(env::get(variable).value_or(""))) return *code;
  }
  return "en";
}

std::optional<std::string_view> normalize_language(std::string_view locale) {
  std::string name = text::lowered(text::trim(locale, text::wideBlanks));
  std::ranges::replace(name, '_', '-');
  std::string_view rest = std::string_view(name).substr(0, name.find_first_of(".@"));
  const std::string_view primary = text::next(rest, '-');
  if (primary == "zh") {
    // The script or region may come in any later part: zh-hant-hk gives zh-TW at hant, zh-cn runs
    // out and gives zh.
    while (!rest.empty()) {
      if (text::isOneOf(text::next(rest, '-'), {"hant", "tw", "hk", "mo"})) return "zh-TW";
    }
    return "zh";
  }
  if (primary == "pt") return "pt-BR";
  if (primary == "in") return "id";
  return primary.size() == 2 ? find_code(primary) : std::nullopt;
}

}  // namespace tarv::i18n
