/*
 * Turns the colour theme of an editor, given as JSON, into a TerminalTheme. readEditorTheme first
 * settles the background and whether the theme is light, because that picks the base theme and
 * translucent colours are blended onto that background. It then lays the named colours of sources
 * over the base and after them the syntax rules found for scopes; a slot for which neither finds
 * anything keeps its base style. Last, constant may borrow from number, as accent did earlier from
 * permissionAuto. isEditorTheme tells whether a JSON root has this form at all.
 */
#include "engine/base/text/text.h"
#include "engine/terminal/themes/theme_parser.h"

namespace tarv::terminal {
namespace {

// Where a slot gets its colours from: the first of these keys that has one.
struct SlotSource {
  ThemeSlot slot;
  // Keys separated by blanks, the preferred one first; an empty list finds no colour.
  std::string_view text, background = {};
  bool bold = false;
};
// If a theme has no "editorLineNumber.foreground", for example, divider takes "panel.border". The
// slots for changed words set a background only.
constexpr SlotSource sources[] = {
    {ThemeSlot::divider, "editorLineNumber.foreground panel.border", ""},
    {ThemeSlot::hint, "editor.foreground foreground", ""},
    {ThemeSlot::statusline, "statusBar.foreground editor.foreground foreground", ""},
    {ThemeSlot::tag, "editor.foreground foreground", "", true},
    {ThemeSlot::subtitle, "editor.foreground foreground", "", true},
    {ThemeSlot::systemNoticeLabel, "editor.foreground foreground", "", true},
    {ThemeSlot::systemNoticeText, "editor.foreground foreground", ""},
    {ThemeSlot::dim, "editorLineNumber.foreground editor.foreground foreground", ""},
    {ThemeSlot::link, "textLink.foreground", ""},
    {ThemeSlot::warning, "editorWarning.foreground terminal.ansiYellow", ""},
    {ThemeSlot::green, "terminal.ansiGreen", ""},
    {ThemeSlot::red, "terminal.ansiRed", ""},
    {ThemeSlot::diffAdded, "editorGutter.addedBackground terminal.ansiGreen", ""},
    {ThemeSlot::diffRemoved, "editorGutter.deletedBackground terminal.ansiRed", ""},
    {ThemeSlot::diffAddedMarker, "editorGutter.addedBackground terminal.ansiGreen", ""},
    {ThemeSlot::diffRemovedMarker, "editorGutter.deletedBackground terminal.ansiRed", ""},
    {ThemeSlot::approvalButtonInactive, "editor.foreground foreground", "editor.lineHighlightBackground"},
    {ThemeSlot::selectedCompletion, "editor.foreground foreground", "", true},
    {ThemeSlot::permissionAuto, "editor.foreground foreground", ""},
    {ThemeSlot::userCardMarker, "editor.foreground foreground", ""},
    {ThemeSlot::userCardAccent, "editor.foreground foreground", ""},
    {ThemeSlot::inlineCode, "terminal.ansiCyan editor.foreground foreground", ""},
    {ThemeSlot::taskCompleted, "terminal.ansiGreen editor.foreground foreground", ""},
    {ThemeSlot::toolStdout, "terminal.foreground editor.foreground foreground", ""},
    {ThemeSlot::toolStderr, "editorWarning.foreground terminal.foreground editor.foreground", ""},
    {ThemeSlot::accent, "focusBorder button.background", ""},
    {ThemeSlot::diffAddedWord, "", "diffEditor.insertedTextBackground diffEditor.insertedLineBackground"},
    {ThemeSlot::diffRemovedWord, "", "diffEditor.removedTextBackground diffEditor.removedLineBackground"},
    {ThemeSlot::agent1, "terminal.ansiBlue", ""},
    {ThemeSlot::agent2, "terminal.ansiMagenta", ""},
    {ThemeSlot::agent3, "terminal.ansiCyan", ""},
    {ThemeSlot::agent4, "terminal.ansiYellow", ""},
    {ThemeSlot::agent5, "terminal.ansiGreen", ""},
    {ThemeSlot::agent6, "terminal.ansiRed", ""},
};

// Each scope is looked up on its own, so a rule can serve two slots: one for "keyword.operator"
// fits operatorSign exactly and keyword as a narrower scope.
constexpr std::pair<std::string_view, ThemeSlot> scopes[] = {
    {"keyword", ThemeSlot::keyword},
    {"string", ThemeSlot::stringText},
    {"constant.numeric", ThemeSlot::number},
    {"comment", ThemeSlot::comment},
    {"entity.name.function", ThemeSlot::function},
    {"variable", ThemeSlot::variable},
    {"keyword.operator", ThemeSlot::operatorSign},
    {"constant.language", ThemeSlot::constant},
    {"entity.name.type", ThemeSlot::type},
    {"punctuation", ThemeSlot::punctuation},
    {"markup.heading", ThemeSlot::heading},
    {"markup.quote", ThemeSlot::quote},
    {"punctuation.definition.list", ThemeSlot::listMarker},
};

Rgb blend(const Rgba& color, const Rgb& background) {
  const auto mix = [&](int over, int under) {
    // Adding 127 rounds to the nearest value. An alpha of 255 gives the colour itself and 0 the
    // background; white with an alpha of 128 over black gives (32640 + 127) / 255 = 128.
    return static_cast<std::uint8_t>((color.alpha * over + (255 - color.alpha) * under + 127) / 255);
  };
  return {mix(color.red, background.red), mix(color.green, background.green),
          mix(color.blue, background.blue)};
}

// Each round takes one key off the list. A key whose value is no readable colour is passed over,
// so the next still gets its chance. Without a colors member there is no result.
std::optional<Rgb> findColor(const json::Value* colors, std::string_view keys, const Rgb& background) {
  while (colors && !keys.empty()) {
    const std::string_view text = json::textMember(*colors, text::next(keys, ' '));
    if (const auto color = parseHexColor(text)) return blend(*color, background);
  }
  return {};
}

// 2 for the scope itself, 1 for a narrower one ("keyword.control" for "keyword"), else 0.
int scopeScore(std::string_view selectors, std::string_view wanted) {
  int best = 0;
  while (!selectors.empty()) {
    const std::string_view selector = text::trim(text::next(selectors, ','), " \t");
    // A dot must follow, so that "keywords" does not pass for a kind of "keyword".
    const bool narrower = selector.starts_with(wanted) && selector.substr(wanted.size()).starts_with('.');
    // A selector with a blank holds only inside another scope, such as "source.css string", and
    // would be too special for a whole slot. For "string", the list "comment, string.quoted"
    // scores 1.
    if (!selector.contains(' ')) best = std::max(best, selector == wanted ? 2 : narrower ? 1 : 0);
  }
  return best;
}

// A scope is either one string of selectors or an array of them; anything else scores 0.
int bestScore(const json::Value& scope, std::string_view wanted) {
  if (scope.string()) return scopeScore(*scope.string(), wanted);
  int best = 0;
  for (const json::Value& one : scope.array() ? *scope.array() : json::Array()) {
    if (one.string()) best = std::max(best, scopeScore(*one.string(), wanted));
  }
  return best;
}

// The style of the rule that fits the scope best; of equals the last.
std::optional<ThemeStyle> findRule(const json::Array& rules, std::string_view wanted, const Rgb& background) {
  std::optional<ThemeStyle> found;
  // Starting at 1 keeps out rules that do not fit at all.
  int best = 1;
  for (const json::Value& rule : rules) {
    const json::Value* settings = rule.find("settings");
    const json::Value* scope = rule.find("scope");
    const auto color = settings ? findColor(settings, "foreground", background) : std::nullopt;
    // A rule without a readable foreground scores 0, even if it sets a font style.
    const int score = color && scope ? bestScore(*scope, wanted) : 0;
    // Equal scores pass, so a later rule replaces an earlier one. Of "keyword.control", "keyword"
    // and "keyword.other", in this order, the second wins for "keyword": its 2 beats the 1 of the
    // last.
    if (score < best) continue;
    best = score;
    // settings is not null here, since a score above 0 needs a colour from it.
    const std::string_view look = json::textMember(*settings, "fontStyle");
    found = {.text = color, .bold = look.contains("bold"), .italic = look.contains("italic")};
  }
  return found;
}

// Nothing for a word that names no mode.
std::optional<bool> isLight(const json::Value* type, const std::optional<Rgb>& background) {
  // Without a type the brightness of the background decides. The weights add up to 1000, so a grey
  // of 128 gives 128,000 and is light, while 127 gives 127,000 and is dark. No background counts
  // as dark.
  if (!type)
    return background && 299 * background->red + 587 * background->green + 114 * background->blue > 127'999;
  const std::string word = text::lowered(type->string() ? *type->string() : "");
  if (text::isOneOf(word, {"light", "hc-light", "hclight"})) return true;
  if (text::isOneOf(word, {"dark", "hc", "hcdark", "hc-black"})) return false;
  return {};
}

}  // namespace

// Either a list of syntax rules or one dotted key such as "editor.background" is enough. A colors
// object with only plain keys does not count.
bool isEditorTheme(const json::Value& root) {
  const json::Value* rules = root.find("tokenColors");
  const json::Value* colors = root.find("colors");
  return (rules && rules->array()) || (colors && colors->object() &&
                                       std::ranges::any_of(*colors->object(), [](const json::Member& member) {
                                         return member.key.contains('.');
                                       }));
}

ParsedTheme readEditorTheme(const json::Value& root, bool trueColor) {
  const json::Value* colors = root.find("colors");
  const json::Value* type = root.find("type");
  // The background itself is blended onto a default Rgb, as there is nothing known below it yet.
  const auto own = findColor(colors, "editor.background", {});
  const auto light = isLight(type, own);
  if (!light) {
    // type is not null here: without one isLight always gives an answer.
    const auto word = type->string() ? std::optional(*type->string()) : std::nullopt;
    return {.theme = {}, .problems = {{"type", ThemeIssue::badType, word}}};
  }
  // Follows the mode when the theme names no background: white for light, the default Rgb for
  // dark.
  const Rgb background = own.value_or(*light ? Rgb{255, 255, 255} : Rgb());
  TerminalTheme theme = baseTheme(*light);
  if (const std::string_view name = json::textMember(root, "name"); !name.empty()) theme.name = name;
  bool hasAccent = false, hasNumber = false, hasConstant = false;
  for (const SlotSource& source : sources) {
    const ThemeStyle style{.text = findColor(colors, source.text, background),
                           .background = findColor(colors, source.background, background),
                           .bold = source.bold};
    // Setting an empty style would wipe out what the base theme has for the slot.
    if (!style.text && !style.background) continue;
    setStyle(theme, source.slot, style, trueColor);
    if (source.slot == ThemeSlot::accent) hasAccent = true;
  }
  // Has to come after the loop, when permissionAuto may already have the foreground of this theme.
  if (!hasAccent) theme[ThemeSlot::accent] = theme[ThemeSlot::permissionAuto];
  const json::Value* rules = root.find("tokenColors");
  for (const auto& [scope, slot] : scopes) {
    const auto style = rules && rules->array() ? findRule(*rules->array(), scope, background) : std::nullopt;
    if (!style) continue;
    setStyle(theme, slot, *style, trueColor);
    if (slot == ThemeSlot::number) hasNumber = true;
    if (slot == ThemeSlot::constant) hasConstant = true;
  }
  // Otherwise constants would keep a colour of the base theme next to numbers in those of this
  // one. A rule for constants of its own takes precedence.
  if (hasNumber && !hasConstant) theme[ThemeSlot::constant] = theme[ThemeSlot::number];
  return {.theme = std::move(theme), .problems = {}};
}

}  // namespace tarv::terminal
