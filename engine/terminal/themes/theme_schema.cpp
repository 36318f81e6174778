/*
 * Generates the JSON Schema for theme files in tarv's own format. The slots and their descriptions
 * come from slotTable(), so a new slot appears here by itself. The rules for values are written
 * out by hand and mirror what the reader in theme_parser.cpp accepts, so a change there needs one
 * here. themeSchema puts the parts together, and references into "$defs" tie them to the shared
 * definitions.
 */
#include "engine/terminal/themes/theme_schema.h"

#include "engine/base/version.h"
#include "engine/terminal/themes/theme.h"

namespace tarv::terminal {
namespace {

using json::Array;
using json::Object;
using json::Value;

// A macro and not a constant, because it is also joined with the string literals around it in a
// description.
#define TARV_THEME_SCHEMA TARV_WEB_SITE "/schemas/theme.json"

// The description may stand beside "$ref" because draft 2020-12 applies both; drafts up to 7
// ignore what is next to a reference.
Value described(const char* description, const char* definition) {
  return Object{{"description", description}, {"$ref", definition}};
}

Value flag(const char* description) {
  return Object{{"description", description}, {"type", "boolean"}};
}

Value slots(const char* description, bool syntax) {
  Object properties;
  for (std::size_t i = 0; i < TerminalTheme::slotCount; ++i) {
    const auto slot = static_cast<ThemeSlot>(i);
    // One table holds the slots of both objects, so each call picks its own half.
    if (isSyntax(slot) != syntax) continue;
    const SlotInfo& info = slotTable()[i];
    // The same two slots that Reader::readColors limits to a single colour; the two places must
    // agree.
    const bool single = slot == ThemeSlot::diffAddedMarker || slot == ThemeSlot::diffRemovedMarker;
    properties.push_back(
        {std::string(info.key),
         Object{{"description", info.description}, {"$ref", single ? "#/$defs/single" : "#/$defs/style"}}});
  }
  // The reader takes foreground among the colors, but it has no slot and so isn't in the table.
  if (!syntax) {
    properties.push_back(
        {"foreground", described("The terminal's text color while the theme shows", "#/$defs/single")});
  }
  return Object{{"description", description},
                {"type", "object"},
                {"properties", std::move(properties)},
                {"additionalProperties", false}};
}

Object definitions() {
  // The keys below are the names that the "#/$defs/..." references use, so renaming one means
  // changing its references too.
  const Object reference = {{"$ref", "#/$defs/color"}};
  // Lets "single" take bold and italic when they are false, as the reader does: {"fg": "#fff",
  // "bold": false} is still one plain colour.
  const Object no = {{"const", false}};
  // The pattern takes "#11223344" for no colour but "#112233ff" for one, as the reader does with
  // alpha. In both uses of oneOf one branch is a string and the other an object, so a value can't
  // match two at once. The anyOf in "style" stands for the reader's rule that an object needs fg
  // or bg.
  return {
      {"color",
       Object{
           {"description",
            "A hex color: #RGB or #RRGGBB. #RRGGBBFF, fully opaque, is the same color; tarv takes no other "
            "alpha."},
           {"type", "string"},
           {"pattern", "^#([0-9A-Fa-f]{3}|[0-9A-Fa-f]{6}|[0-9A-Fa-f]{6}[Ff]{2})$"}}},
      {"single",
       Object{{"description", "One hex color, or an object with fg alone. No bg, bold, or italic."},
              {"oneOf",
               Array{reference, Object{{"type", "object"},
                                       {"properties", Object{{"fg", described("The color.", "#/$defs/color")},
                                                             {"bold", no},
                                                             {"italic", no}}},
                                       {"required", Array{"fg"}},
                                       {"additionalProperties", false}}}}}},
      {"style",
       Object{
           {"description",
            "A hex color for the text, or an object with fg, bg, bold, and italic. An object needs fg or bg. "
            "A plain "
            "color drops a slot's built-in bold."},
           {"oneOf",
            Array{
                reference,
                Object{{"type", "object"},
                       {"properties",
                        Object{{"fg", described("The text color.", "#/$defs/color")},
                               {"bg", described("The background color behind the text.", "#/$defs/color")},
                               {"bold", flag("Bold text.")},
                               {"italic", flag("Italic text.")}}},
                       {"anyOf", Array{Object{{"required", Array{"fg"}}}, Object{{"required", Array{"bg"}}}}},
                       {"additionalProperties", false}}}}}}};
}

Object properties() {
  // "$schema" has to be listed, or the ban on additional properties would reject a file that names
  // its schema. The pattern for type spells out both cases of each letter, since a schema pattern
  // has no flag to ignore case.
  return {
      {"$schema", Object{{"description",
                          "The schema this file follows: " TARV_THEME_SCHEMA ". tarv does not read it."}}},
      {"type", Object{{"description",
                       "The mode the theme is for, dark or light in any case, and the built-in theme that "
                       "gives the slots "
                       "the file leaves out. Default: dark."},
                      {"type", "string"},
                      {"pattern", "^([Dd][Aa][Rr][Kk]|[Ll][Ii][Gg][Hh][Tt])$"}}},
      {"name", Object{{"description",
                       "A name for the theme. The file's name is the one /theme and the theme setting take."},
                      {"type", "string"},
                      {"minLength", 1}}},
      {"background", described("The terminal's background while the theme shows.", "#/$defs/color")},
      {"colors", slots("Colors for tarv's own text, by slot.", false)},
      {"syntax",
       Object{{"description",
               "Colors for code blocks in replies and shell commands in tool calls, or false to turn syntax "
               "highlighting "
               "off (true keeps it on)."},
              {"oneOf", Array{slots("Colors for code, by slot.", true), Object{{"type", "boolean"}}}}}}};
}

}  // namespace

// Stricter than the reader about unknown keys: additionalProperties makes an editor mark them,
// while tarv loads the file and only warns.
json::Value themeSchema() {
  return Object{{"$schema", "https://json-schema.org/draft/2020-12/schema"},
                {"$id", TARV_THEME_SCHEMA},
                {"title", "tarv theme"},
                {"description",
                 "A theme file in tarv's own format, such as ~/.tarv/themes/<name>.json. Every key is "
                 "optional: a slot the "
                 "file leaves out keeps the built-in color for its type. tarv loads a file with keys it does "
                 "not read, and "
                 "tarv theme check lists them. Generated by tarv theme schema."},
                {"type", "object"},
                {"properties", properties()},
                {"additionalProperties", false},
                {"$defs", definitions()}};
}

}  // namespace tarv::terminal
