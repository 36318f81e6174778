/*
 * Turns the text of a theme into a TerminalTheme and a list of problems. parseTheme strips what
 * plain JSON doesn't allow, parses the rest, and sends it to the reader for editor themes or to
 * Reader for tarv's own format. Reader lays the file's values over a base theme and goes on after
 * an error, so that one run gathers the problems of the whole file. A single error withholds the
 * theme; unknown keys don't.
 */
#include "engine/terminal/themes/theme_parser.h"

#include "engine/base/text/text.h"

namespace tarv::terminal {
namespace {

// Editors write comments into their themes, and commas before a closing bracket.
std::string withoutComments(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    // Strings are copied whole, so a "//" inside one, as in a web address, doesn't start a
    // comment.
    if (text[at] == '"') {
      std::size_t end = at + 1;
      while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
      // Takes in the closing quote. An unclosed string, or a backslash as the last byte, can carry
      // end past the text, hence the limit.
      end = std::min(end + 1, text.size());
      out += text.substr(at, end - at);
      at = end;
    } else if (text.substr(at).starts_with("//")) {
      at = std::min(text.find('\n', at), text.size());
    } else if (text.substr(at).starts_with("/*")) {
      const std::size_t end = text.find("*/", at + 2);
      at = end == text.npos ? text.size() : end + 2;
    } else {
      if (text[at] == '}' || text[at] == ']') {
        const std::size_t last = out.find_last_not_of(text::blanks);
        if (last != out.npos && out[last] == ',') out[last] = ' ';
      }
      out += text[at++];
    }
  }
  return out;
}

// Reads one root, which must be an object and must outlive the reader. read() moves the results
// out, so it is called on a temporary and once.
class Reader {
 public:
  Reader(const json::Value& root, bool trueColor) : root_(root), trueColor_(trueColor) {}

  ParsedTheme read() && {
    // Must come first: it assigns the whole theme and would wipe out what the other keys had set.
    readType();
    for (const auto& [key, value] : *root_.object()) {
      if (key == "name") {
        value.string() && !value.string()->empty() ? void(theme_.name = *value.string())
                                                   : report(key, ThemeIssue::badName);
      } else if (key == "background") {
        theme_.background = readColor(key, value, ThemeIssue::notAPlainColor, ThemeIssue::notAPlainColor);
      } else if (key == "colors") {
        readColors(value);
      } else if (key == "syntax") {
        readSyntax(value);
      } else if (key != "$schema" && key != "type") {
        report(key, ThemeIssue::unknownKey);
      }
    }
    if (hasErrors(problems_)) return {.theme = {}, .problems = std::move(problems_)};
    return {.theme = std::move(theme_), .problems = std::move(problems_)};
  }

 private:
  // The theme is laid on tarv's own colours for its type.
  void readType() {
    const json::Value* type = root_.find("type");
    const std::string* word = type ? type->string() : nullptr;
    const bool light = word && text::equalsIgnoreCase(*word, "light");
    // A missing type means dark and is no error; one that isn't a string is reported without a
    // value.
    if (type && !light && !(word && text::equalsIgnoreCase(*word, "dark")))
      report("type", ThemeIssue::badType, word);
    theme_ = baseTheme(light);
  }

  void readColors(const json::Value& colors) {
    if (!colors.object()) return report("colors", ThemeIssue::colorsNotAnObject);
    for (const auto& [key, value] : *colors.object()) {
      const std::string path = "colors." + key;
      const auto slot = findSlot(key, false);
      if (!slot && key != "foreground") {
        report(path, ThemeIssue::unknownKey);
        continue;
      }
      const auto style = readStyle(path, value);
      if (!style) continue;
      const bool plain = style->text && !style->background && !style->bold && !style->italic;
      // The two diff markers and foreground, which is no slot, take a text colour alone. An object
      // passes too if it adds no background and its bold and italic are false.
      const bool takesStyle =
          slot && slot != ThemeSlot::diffAddedMarker && slot != ThemeSlot::diffRemovedMarker;
      if (!takesStyle && !plain) {
        report(path, ThemeIssue::colorOnly);
      } else if (slot) {
        setStyle(theme_, *slot, *style, trueColor_);
      } else {
        theme_.foreground = style->text;
      }
    }
    // Done after the loop so that the order of the keys in the file doesn't matter. The accent
    // follows permission_auto unless the file sets it.
    if (colors.find("permission_auto") && !colors.find("accent"))
      theme_[ThemeSlot::accent] = theme_[ThemeSlot::permissionAuto];
  }

  void readSyntax(const json::Value& syntax) {
    if (const auto highlights = syntax.boolean()) {
      theme_.highlightsSyntax = *highlights;
      return;
    }
    if (!syntax.object()) return report("syntax", ThemeIssue::syntaxNotAnObject);
    for (const auto& [key, value] : *syntax.object()) {
      const std::string path = "syntax." + key;
      const auto slot = findSlot(key, true);
      if (!slot) {
        report(path, ThemeIssue::unknownKey);
      } else if (const auto style = readStyle(path, value)) {
        setStyle(theme_, *slot, *style, trueColor_);
      }
    }
    // As with accent above: constants take the style of numbers unless the file has its own.
    if (syntax.find("number") && !syntax.find("constant"))
      theme_[ThemeSlot::constant] = theme_[ThemeSlot::number];
  }

  std::optional<ThemeStyle> readStyle(const std::string& path, const json::Value& value) {
    if (!value.object()) {
      const auto color = readColor(path, value, ThemeIssue::notAColor, ThemeIssue::notAColor);
      return color ? std::optional(ThemeStyle{.text = color}) : std::nullopt;
    }
    ThemeStyle style;
    // Comparing the count with its later value finds the errors of this style alone; unknown
    // fields don't raise it, so they don't reject the style.
    const std::size_t before = errors_;
    for (const auto& [field, part] : *value.object()) {
      const std::string place = path + "." + field;
      if (field == "fg" || field == "bg") {
        (field == "fg" ? style.text : style.background) =
            readColor(place, part, ThemeIssue::notAColor, ThemeIssue::badStyleField);
      } else if (field == "bold" || field == "italic") {
        if (!part.boolean()) report(place, ThemeIssue::badStyleField);
        (field == "bold" ? style.bold : style.italic) = part.boolean().value_or(false);
      } else {
        report(place, ThemeIssue::unknownKey);
      }
    }
    if (!value.find("fg") && !value.find("bg")) report(path, ThemeIssue::styleNeedsColor);
    return errors_ == before ? std::optional(style) : std::nullopt;
  }

  std::optional<Rgb> readColor(const std::string& path, const json::Value& value, ThemeIssue noColor,
                               ThemeIssue noText) {
    const std::string* text = value.string();
    const auto color = text ? parseHexColor(*text) : std::nullopt;
    // "#RRGGBBFF" is accepted, because an alpha of 255 is fully opaque and changes nothing.
    if (color && color->alpha == 255) return *color;
    // A colour that parsed has too little alpha, other text isn't a colour, and a value that isn't
    // text gets the caller's noText.
    report(path, color ? ThemeIssue::colorHasAlpha : text ? noColor : noText, text);
    return {};
  }

  void report(const std::string& key, ThemeIssue issue, const std::string* value = nullptr) {
    problems_.push_back({key, issue, value ? std::optional(*value) : std::nullopt});
    if (problems_.back().isError()) ++errors_;
  }

  const json::Value& root_;
  const bool trueColor_;
  TerminalTheme theme_;
  std::vector<ThemeProblem> problems_;
  std::size_t errors_ = 0;
};

}  // namespace

ParsedTheme parseTheme(std::string_view text, bool trueColor) {
  const auto root = json::parse(withoutComments(text));
  // The empty key marks a problem of the whole file.
  if (!root) return {.theme = {}, .problems = {{"", ThemeIssue::notJson}}};
  if (!root->object()) return {.theme = {}, .problems = {{"", ThemeIssue::notAnObject}}};
  return isEditorTheme(*root) ? readEditorTheme(*root, trueColor) : Reader(*root, trueColor).read();
}

}  // namespace tarv::terminal
