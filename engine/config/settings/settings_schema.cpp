#include "engine/config/settings/settings_schema.h"

#include "engine/base/version.h"
#include "engine/config/settings/settings_keys.h"

namespace tarv::settings {
namespace {

using json::Array;
using json::Object;
using json::Value;

enum class Level : std::uint8_t { global, workspace, project };

bool stands(const SettingsKey& key, Level level) {
  switch (level) {
    case Level::global:
      return !key.workspaceOnly;
    case Level::workspace:
      return !key.globalOnly;
    case Level::project:
      return key.status == SettingsKeyStatus::project || key.status == SettingsKeyStatus::schema;
  }
  return false;
}

Value text(std::string_view value) {
  return Value(value);
}

Object reference(std::string_view definition) {
  return {{"$ref", std::string("#/$defs/").append(definition)}};
}

Object anyOf(std::span<const std::string_view> words) {
  Object out{{"type", "string"}};
  if (!words.empty()) out.push_back({"enum", Array(words.begin(), words.end())});
  return out;
}

Object switches(const SettingsKey& key) {
  Object properties;
  for (const SettingsSubKey& subKey : key.subKeys) {
    properties.push_back(
        {std::string(subKey.name), Object{{"description", text(subKey.description)}, {"type", "boolean"}}});
  }
  return {{"type", "object"}, {"properties", std::move(properties)}, {"additionalProperties", false}};
}

Object fields(const SettingsKey& key) {
  if (key.fields.empty()) return {{"type", "object"}};
  Object properties;
  Array required;
  for (const SettingsField& field : key.fields) {
    properties.push_back(
        {std::string(field.name), Object{{"description", text(field.description)},
                                         {"type", "string"},
                                         {"maxLength", static_cast<std::uint64_t>(field.mostCharacters)},
                                         {"pattern", text(field.pattern)}}});
    required.push_back(field.name);
  }
  return {{"type", "object"},
          {"properties", std::move(properties)},
          {"required", std::move(required)},
          {"additionalProperties", false}};
}

Object wholeNumber(const SettingsKey& key) {
  Object out{{"type", "integer"}};
  if (key.least) out.push_back({"minimum", *key.least});
  if (key.most) out.push_back({"maximum", *key.most});
  return out;
}

Object textOf(const SettingsKey& key) {
  Object out = anyOf(key.words);
  if (key.shortName) {
    out.push_back({"minLength", 1});
    out.push_back({"maxLength", 100});
    out.push_back({"pattern", "^(?:[.]*[A-Za-z0-9_-][A-Za-z0-9._-]*|[.]{3,})$"});
  }
  return out;
}

Object textList(const SettingsKey& key) {
  Object out{{"type", "array"}, {"items", Object{{"type", "string"}}}};
  if (key.most) out.push_back({"maxItems", *key.most});
  return out;
}

Object shortcutsByChord() {
  return {{"type", "object"},
          {"propertyNames",
           Object{{"type", "string"},
                  {"minLength", 1},
                  {"maxLength", 64},
                  {"description",
                   "A key chord: the modifiers ctrl, alt, shift, and super, each at most once and in any "
                   "order, joined with +, then one key, such as ctrl+f, Alt+Shift+Left, or ctrl+. A plain "
                   "key with no modifier is typing, not a chord."}}},
          {"maxProperties", 32},
          {"additionalProperties", reference("shortcut")}};
}

Object valuesOf(const SettingsKey& key) {
  using Kind = SettingsValueKind;
  switch (key.kind) {
    case Kind::ignored:
      return {};
    case Kind::boolean:
      return {{"type", "boolean"}};
    case Kind::wholeNumber:
      return wholeNumber(key);
    case Kind::text:
      return textOf(key);
    case Kind::effort:
      return {{"type", Array{"string", "null"}}};
    case Kind::textList:
      return textList(key);
    case Kind::textMap:
      return {{"type", "object"}, {"additionalProperties", anyOf(key.words)}};
    case Kind::switches:
      return switches(key);
    case Kind::object:
      return fields(key);
    case Kind::workspaces:
      return {{"type", "object"}, {"additionalProperties", reference("workspace")}};
    case Kind::shortcuts:
      return shortcutsByChord();
    case Kind::refused:
      return {{"not", Object()}};
  }
  return {};
}

void append(Object& out, Object more) {
  std::ranges::move(more, std::back_inserter(out));
}

Object settingsObject(Level level) {
  Object properties;
  for (const SettingsKey& key : keyTable()) {
    if (!stands(key, level)) continue;
    Object property{{"description", text(key.description)}};
    const bool deprecated =
        key.status == SettingsKeyStatus::retired || !key.olderFormOf.empty() || !key.olderNameOf.empty();
    if (deprecated) property.push_back({"deprecated", true});
    append(property, valuesOf(key));
    properties.push_back({std::string(key.name), std::move(property)});
  }
  return {{"type", "object"}, {"properties", std::move(properties)}, {"additionalProperties", false}};
}

Object shortcut() {
  Object command{{"type", "string"},
                 {"minLength", 2},
                 {"maxLength", 1024},
                 {"pattern", "^/"},
                 {"description",
                  "One tarv slash command and its arguments on one line, such as \"/fast\" or \"/effort "
                  "low\". tarv runs it through its own command router, never a shell."}};
  Object preset{
      {"type", "object"},
      {"properties", Object{{"provider", Object{{"type", "string"}, {"minLength", 1}}},
                            {"model", Object{{"type", "string"}, {"minLength", 1}, {"maxLength", 1024}}},
                            {"effort", Object{{"type", "string"}}},
                            {"fast_mode", Object{{"type", "boolean"}}}}},
      {"required", Array{"provider", "model", "effort", "fast_mode"}},
      {"additionalProperties", false},
      {"description",
       "A saved model preset: the provider, model, effort, and fast mode that the shortcut selects."}};
  return {{"description",
           "One personal key shortcut: an tarv command line as a string, such as \"/fast\", or a saved model "
           "preset object."},
          {"oneOf", Array{std::move(command), std::move(preset)}}};
}

Object workspace() {
  Object out{{"description",
              "Settings for one workspace. tarv reads the workspace's directories and project MCP approvals "
              "here, and any other preference it holds."}};
  append(out, settingsObject(Level::workspace));
  return out;
}

}  // namespace

json::Value schema(SchemaOf file) {
  const bool project = file == SchemaOf::projectFile;
  Object out{{"$schema", "https://json-schema.org/draft/2020-12/schema"},
             {"$id", project ? TARV_WEB_SITE "/schemas/tarv.json" : TARV_WEB_SITE "/schemas/settings.json"},
             {"title", project ? "tarv project settings" : "tarv settings"},
             {"description", project ? "A project's .tarv.json, which holds the defaults that are safe to "
                                       "commit. Generated by tarv config schema --project."
                                     : "The tarv profile settings file, ~/.tarv/settings.json. Generated by "
                                       "tarv config schema."}};
  append(out, settingsObject(project ? Level::project : Level::global));
  if (!project) out.push_back({"$defs", Object{{"workspace", workspace()}, {"shortcut", shortcut()}}});
  return out;
}

}  // namespace tarv::settings
