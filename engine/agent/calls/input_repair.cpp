/*
 * Parses the arguments of a call, mends known slips one by one and writes them back only if the
 * tool then accepts them. repair reduces the tool's parameters to a Schema, lets Repair::tidy fix
 * what the tool would silently misread, and stops there if nothing changed and the tool agrees.
 * Otherwise Repair::run unwraps the object if need be and makes up to two passes of renaming,
 * finding problems and fixing them. Each change is noted in done_, which serves the trace and also
 * tells whether a pass achieved anything.
 */
#include "engine/agent/calls/input_repair.h"

#include <fmt/format.h>

#include "engine/agent/calls/input_aliases.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"

namespace tarv::toolInput {
namespace {

using json::Value;

// Longer arguments, above 1,048,576 bytes, are not parsed at all and stay as sent.
constexpr std::size_t maxBytes = 1u << 20;
// Holds for each parse by itself, so JSON inside a text gets the full depth again.
constexpr std::size_t maxDepth = 64;
// Tools with more parameters are left alone. This bounds nameFields, which goes through the alias
// table for each field.
constexpr std::size_t maxFields = 32;
constexpr std::size_t maxMembers = 1000;  // of an object; more are no slip

struct FieldCheck {
  std::string_view name;
  FieldClass type = FieldClass::string;
  bool required = false;
};

// What the checks need of a tool's parameters, or of the entries of one of its lists. Names are
// views into the ObjectSchema, which has to outlive this.
struct Schema {
  std::vector<FieldCheck> fields;
  // Only then is a field of unknown name a problem; an open schema lets it pass.
  bool closed = false;

  const FieldCheck* find(std::string_view name) const {
    const auto field = std::ranges::find(fields, name, &FieldCheck::name);
    return field == fields.end() ? nullptr : &*field;
  }
};

// Schemas have no type for paths, so a string counts as one by its name: path, cwd, or an ending
// in _path. Without this, a link in such a field would pass as an ordinary string.
FieldClass classOf(const SchemaMember& member) {
  switch (member.type) {
    case SchemaType::integer:
      return FieldClass::integer;
    case SchemaType::boolean:
      return FieldClass::boolean;
    case SchemaType::object:
      return FieldClass::object;
    case SchemaType::array:
      // Only a list of plain strings becomes stringArray, the class for which fix may wrap a
      // single text into a list.
      return member.object || member.items != SchemaType::string ? FieldClass::array
                                                                 : FieldClass::stringArray;
    case SchemaType::string:
      break;
  }
  const bool path = member.name == "path" || member.name == "cwd" || member.name.ends_with("_path");
  return path ? FieldClass::path : FieldClass::string;
}

Schema schemaOf(const ObjectSchema& parameters) {
  Schema schema{.closed = parameters.closed};
  for (const SchemaMember& member : parameters.members)
    schema.fields.push_back(
        {member.name, classOf(member), text::holdsWord(parameters.required, member.name)});
  return schema;
}

// "[src/a.cpp](http://src/a.cpp)": what a chat window makes of a path.
struct Autolink {
  // npos means that none was found; end is one past the closing parenthesis.
  std::size_t start = std::string_view::npos;
  std::size_t end = 0;
  std::string_view text;

  explicit operator bool() const { return start != std::string_view::npos; }
};

Autolink findAutolink(std::string_view text) {
  for (std::size_t open = text.find('['); open != text.npos; open = text.find('[', open + 1)) {
    const std::size_t close = text.find_first_of("[]", open + 1);
    if (close == text.npos) break;
    if (text[close] == '[') continue;
    const std::string_view label = text.substr(open + 1, close - open - 1);
    for (const std::string_view scheme : {"(http://", "(https://"}) {
      std::string_view link = text.substr(close + 1);
      if (!link.starts_with(scheme)) continue;
      link.remove_prefix(scheme.size());
      if (link.starts_with(label) && link.substr(label.size()).starts_with(')'))
        return {open, close + 1 + scheme.size() + label.size() + 1, label};
    }
  }
  return {};
}

// Puts the label in place of each link and goes on behind it, so text that was already replaced is
// not searched again.
std::string withoutAutolinks(std::string_view text) {
  std::string plain;
  while (const Autolink link = findAutolink(text)) {
    plain.append(text.substr(0, link.start)).append(link.text);
    text.remove_prefix(link.end);
  }
  return plain.append(text);
}

constexpr std::string_view fileScheme = "file://";

// A path that was copied from a link.
bool isDecorated(std::string_view path) {
  return findAutolink(path) || path.starts_with(fileScheme);
}

std::string plainPath(std::string_view path) {
  std::string plain = withoutAutolinks(path);
  return plain.starts_with(fileScheme) ? url::percentDecode(plain.substr(fileScheme.size())) : plain;
}

// "", false and 0, as models fill in what they don't mean.
bool isBlank(const Value& value) {
  // An optional without a value equals neither false nor 0, so values of other types fall through
  // to the tests behind.
  return value.boolean() == false || value.integer() == 0 || (value.string() && value.string()->empty()) ||
         (value.array() && value.array()->empty());
}

// The words null and none count too, in any case and with blanks around them, as in " None ".
bool standsForNull(const Value& value) {
  if (value.isNull()) return true;
  if (!value.string()) return false;
  const std::string_view word = text::trim(*value.string(), text::wideBlanks);
  return text::equalsIgnoreCase(word, "null") || text::equalsIgnoreCase(word, "none");
}

// An empty list passes, as all_of holds for no elements.
bool areTexts(const Value& value) {
  return value.array() && std::ranges::all_of(*value.array(), [](const Value& one) { return one.string(); });
}

bool fits(const Value& value, FieldClass type) {
  switch (type) {
    case FieldClass::integer:
      return value.number() && value.number()->text.find_first_of(".eE") == std::string::npos;
    case FieldClass::number:
      return value.number();
    case FieldClass::boolean:
      return value.boolean().has_value();
    case FieldClass::object:
      return value.object();
    case FieldClass::array:
      return value.array();
    case FieldClass::stringArray:
      return areTexts(value);
    case FieldClass::path:
      return value.string() && !isDecorated(*value.string());
    case FieldClass::string:
      return value.string();
  }
  return false;
}

// 3.0 as 3; nothing when the number is written otherwise.
std::optional<Value> asInteger(const json::Number& number) {
  // Cuts the text instead of converting it, so long numbers keep all their digits. "3.0" gives
  // "3"; "3.5", "3." and "3.0e2" give nothing, because only zeros may follow the point, and at
  // least one must.
  const std::size_t point = number.text.find('.');
  if (point == std::string::npos || number.text.find_first_not_of('0', point + 1) != std::string::npos ||
      point + 1 == number.text.size())
    return std::nullopt;
  return json::Number{number.text.substr(0, point)};
}

// A value that was written as a text.
std::optional<Value> fromText(const std::string& written, FieldClass type) {
  constexpr std::size_t longestNumber = 4096;
  const std::string_view word = text::trim(written, text::wideBlanks);
  if (type == FieldClass::boolean) {
    if (text::equalsIgnoreCase(word, "true")) return true;
    if (text::equalsIgnoreCase(word, "false")) return false;
    return std::nullopt;
  }
  // Such a field has its text already; reading JSON out of it would change what was meant.
  if (type == FieldClass::string || type == FieldClass::path) return std::nullopt;
  const bool numeric = type == FieldClass::integer || type == FieldClass::number;
  if (numeric && written.size() > longestNumber) return std::nullopt;
  auto value = json::parse(written, maxDepth);
  if (!value) return std::nullopt;
  // Two slips in one: the text "3.0" for an integer field is parsed to 3.0 and then cut to 3.
  if (type == FieldClass::integer && value->number() && !fits(*value, type))
    return asInteger(*value->number());
  return fits(*value, type) ? std::optional(std::move(*value)) : std::nullopt;
}

// Takes an object only; other values have no members to go through. The list is complete before
// fix changes anything, so no member is removed while this loop runs over them.
std::vector<ArgumentProblem> problemsOf(const Value& object, const Schema& schema) {
  std::vector<ArgumentProblem> problems;
  for (const auto& [key, value] : *object.object()) {
    const FieldCheck* field = schema.find(key);
    if (!field && schema.closed) problems.push_back({.field = key});
    if (field && !fits(value, field->type)) problems.push_back({key, field->type, true, field->required});
  }
  for (const FieldCheck& field : schema.fields) {
    // Listed for the tool's own check; fix can do nothing for a field that isn't there.
    if (field.required && !object.find(field.name))
      problems.push_back({std::string(field.name), field.type, true, true});
  }
  return problems;
}

// What was done, in a word for the trace; empty: nothing helps.
std::string_view fix(Value& object, const ArgumentProblem& problem) {
  const Value* value = object.find(problem.field);
  if (!value) return {};
  // A required field keeps its null, so {"path":null} stays as sent and the tool can ask for the
  // path.
  if (!problem.required && standsForNull(*value)) {
    object.remove(problem.field);
    return "null_for_optional";
  }
  // value and text point into the object and may not be used once set has run; each replacement is
  // therefore built before the call.
  const auto replace = [&](Value by, std::string_view kind) {
    object.set(problem.field, std::move(by));
    return kind;
  };
  const std::string* text = value->string();
  // An unknown field goes only if it is blank or a text under one of the commentary names. Others
  // stay, and with them the tool's complaint, rather than dropping something that the model asked
  // for.
  if (!problem.known) {
    if (isBlank(*value)) {
      object.remove(problem.field);
      return "blank_unknown_field";
    }
    if (!text || std::ranges::find(commentaryFields, problem.field) == std::end(commentaryFields)) return {};
    object.remove(problem.field);
    return "commentary_field";
  }
  if (text) {
    // Comes before the wrapping at the end: for a list of strings, the text ["a"] is read as that
    // list, while a bare a is no JSON and is wrapped into one.
    if (auto meant = fromText(*text, problem.expected)) return replace(std::move(*meant), "text_as_type");
  }
  const bool list = problem.expected == FieldClass::array || problem.expected == FieldClass::stringArray;
  if (problem.expected == FieldClass::integer && value->number()) {
    if (auto whole = asInteger(*value->number()))
      return replace(std::move(*whole), "integral_number_for_integer");
  }
  if (list && value->object() && value->object()->empty())
    return replace(json::Array(), "empty_object_for_array");
  if (problem.expected == FieldClass::path && text && isDecorated(*text))
    return replace(plainPath(*text), "markdown_autolink_path");
  if (problem.expected == FieldClass::stringArray && text)
    return replace(json::Array{*text}, "bare_string_for_array");
  return {};
}

// Fields under another name. Where two could be meant, none is. Answers the names that were changed.
std::vector<std::string_view> nameFields(Value& object, const Schema& schema) {
  // Views of the alias table, not of the object, so they stay valid when the members are removed.
  std::vector<std::string_view> changed;
  for (const FieldCheck& field : schema.fields) {
    const Value* given = object.find(field.name);
    // A real value under the right name wins, and the alias is left in place:
    // {"path":"a","file_path":"b"} is not changed here. A null counts as not given.
    if (given && !standsForNull(*given)) continue;
    const auto isMeant = [&](const FieldAlias& alias) {
      const Value* value = schema.find(alias.name) ? nullptr : object.find(alias.name);
      if (!value || standsForNull(*value)) return false;
      for (std::string_view fields = alias.fields; !fields.empty();) {
        const std::string_view target = text::next(fields, ' ');
        // The first target that the schema knows decides, even if it is not this field. In a tool
        // with both content and pattern, "text" could only become content.
        if (schema.find(target)) return target == field.name;
      }
      return false;
    };
    const auto alias = std::ranges::find_if(fieldAliases, isMeant);
    // With filename and filepath both given, nothing tells which path is meant, so neither is
    // moved.
    if (alias == std::end(fieldAliases) || std::any_of(alias + 1, std::end(fieldAliases), isMeant)) continue;
    // A copy, since removing the member ends the life of what find points to.
    Value value = *object.find(alias->name);
    object.remove(alias->name);
    object.remove(field.name);
    object.set(field.name, std::move(value));
    changed.push_back(alias->name);
  }
  return changed;
}

// The objects of a list, such as the replacements of edit_file; whether any was changed.
bool repairEntries(Value& object, const SchemaMember& list) {
  Value* value = object.find(list.name);
  json::Array* entries = value ? value->array() : nullptr;
  if (!entries) return false;
  // The caller has to make sure that list.object is set.
  const Schema schema = schemaOf(*list.object);
  bool changed = false;
  for (Value& entry : *entries) {
    if (!entry.object() || entry.object()->size() > maxMembers) continue;
    // Names come first, or oldText would be reported as an unknown field and old_string as
    // missing.
    changed |= !nameFields(entry, schema).empty();
    for (const ArgumentProblem& problem : problemsOf(entry, schema)) changed |= !fix(entry, problem).empty();
  }
  return changed;
}

// Holds references only and lives within one call of repair(). The notes pile up over all steps,
// and run relies on those that tidy left before it.
class Repair {
 public:
  Repair(const ToolDef& tool, ToolContext& context, const Schema& schema)
      : tool_(tool), context_(context), schema_(schema) {}

  // Both parameters must hold the same content, once as text and once parsed. Decorated paths are
  // refused before the tool is asked, because to a tool they are strings like any other.
  bool accepts(std::string_view arguments, const Value& object) const {
    for (const FieldCheck& field : schema_.fields) {
      const std::string* path =
          field.type == FieldClass::path ? json::stringMember(object, field.name) : nullptr;
      if (path && isDecorated(*path)) return false;
    }
    if (tool_.accepts) return tool_.accepts(context_, arguments);
    return tool_.parse(context_, arguments).has_value();
  }

  // What a tool that takes the call all the same would not see.
  void tidy(Value& object) {
    for (const std::string_view name : nameFields(object, schema_)) note(name, "field_alias");
    // An empty text is what an edit puts in place of another.
    if (tool_.kind == ToolKind::edit || tool_.kind == ToolKind::command) return;
    // Required fields stay, as an empty text may be their meaning: a file can be written with no
    // content.
    for (const FieldCheck& field : schema_.fields) {
      const Value* value = field.required ? nullptr : object.find(field.name);
      if (!value || !value->string() || !value->string()->empty()) continue;
      object.remove(field.name);
      note(field.name, "blank_for_optional");
    }
  }

  // The arguments that the tool takes; nothing when they can't be had.
  std::optional<std::string> run(Value object) {
    // Without a note the object is still what the tool has just refused, so asking again is
    // spared.
    if (std::string text = json::toText(object); !done_.empty() && accepts(text, object)) return text;
    if (auto inner = unwrapped(object)) {
      object = std::move(*inner);
      note("", "wrapped_arguments");
      if (std::string text = json::toText(object); accepts(text, object)) return text;
    }
    // The second pass checks what the first has changed: tool_.repair runs last, so problemsOf
    // sees its result only then.
    for (int pass = 0; pass < 2; ++pass) {
      const std::size_t before = done_.size();
      tidy(object);
      for (const FieldCheck& field : schema_.fields) {
        const Value* value = field.required ? nullptr : object.find(field.name);
        // Zeros go only here, after the tool has refused the call; tidy leaves them, since a tool
        // may take 0 as a real value. A field that is no integer doesn't equal 0 and stays.
        if (!value || value->integer() != 0) continue;
        object.remove(field.name);
        note(field.name, "zero_for_optional");
      }
      auto problems = problemsOf(object, schema_);
      // Works on the same list, so a tool can add problems that its schema can't express.
      if (tool_.findProblems) tool_.findProblems(object, problems);
      for (const ArgumentProblem& problem : problems) {
        if (const std::string_view kind = fix(object, problem); !kind.empty()) note(problem.field, kind);
      }
      if (tool_.kind == ToolKind::edit) {
        // problemsOf looks at the top level only, so the entries of lists are checked against
        // their own schema. This follows the fixes above, which may first have turned a list sent
        // as text into a real one.
        for (const SchemaMember& member : tool_.text->parameters->members) {
          if (member.object && repairEntries(object, member)) note(member.name, "tool_rule");
        }
      }
      if (tool_.repair) {
        if (const auto changed = tool_.repair(object)) note(*changed, "tool_rule");
      }
      // Nothing was changed, so another pass would end the same way.
      if (done_.size() == before) return std::nullopt;
      if (std::string text = json::toText(object); accepts(text, object)) return text;
    }
    return std::nullopt;
  }

  void note(std::string_view field, std::string_view kind) {
    done_.push_back(fmt::format("{}:{}", field, kind));
  }
  const std::vector<std::string>& done() const { return done_; }

 private:
  // {"arguments": {…}}
  std::optional<Value> unwrapped(const Value& object) const {
    constexpr std::string_view wrappers[] = {"arguments",  "args",   "input",
                                             "parameters", "params", "tool_input"};
    // Beside a second member, the key could be a mistaken field rather than a wrapper.
    if (object.object()->size() != 1) return std::nullopt;
    const auto& [key, value] = object.object()->front();
    // A field of the tool's own with such a name is no wrapper either.
    if (schema_.find(key) || !text::isOneOf(key, wrappers)) return std::nullopt;
    if (value.object()) return value;
    return value.string() ? fromText(*value.string(), FieldClass::object) : std::nullopt;
  }

  const ToolDef& tool_;
  ToolContext& context_;
  const Schema& schema_;
  // Each as field:kind, such as file_path:field_alias; the field is empty where the whole object
  // was changed.
  std::vector<std::string> done_;
};

// parse has to be there because accepts falls back on it, and without parameters there is nothing
// to check against.
bool isRepaired(const ToolDef& tool) {
  return tool.parse && tool.kind != ToolKind::hostTool && tool.kind != ToolKind::toolbox &&
         tool.text->parameters && !tool.text->parameters->members.empty() &&
         tool.text->parameters->members.size() <= maxFields;
}

}  // namespace

void repair(ToolCall& call, const ToolDef& tool, ToolContext& context, std::string_view model) {
  if (call.argumentsState == ArgumentsState::malformedJson || !isRepaired(tool)) return;
  const Schema schema = schemaOf(*tool.text->parameters);
  Repair repair(tool, context, schema);
  std::optional<std::string> repaired;
  // Oversized input takes the path of a failed parse: no branch below applies, and the call is
  // only traced as invalid.
  auto sent =
      call.arguments.size() <= maxBytes ? json::parse(call.arguments, maxDepth) : fail(Error::TooDeep);
  if (sent && sent->object() && sent->object()->size() <= maxMembers) {
    repair.tidy(*sent);
    // Returns without writing JSON anew, which could change blanks or the spelling of the text. If
    // tidy did change something, run starts with its notes and returns at once when the tool
    // accepts.
    if (repair.done().empty() && repair.accepts(call.arguments, *sent)) return;
  }
  // The whole object was sent as a JSON string. One layer is taken off; if the inside is no
  // object, as with "[1]", the call stays as it was.
  if (sent && sent->string()) {
    sent = json::parse(std::string(*sent->string()), maxDepth);
    repair.note("", "object_as_text");
  }
  if (sent && sent->object() && sent->object()->size() <= maxMembers) repaired = repair.run(std::move(*sent));
  if (!repaired) return log::trace("tool", "event=tool_input_invalid model={} tool={}", model, call.name);
  log::trace("tool", "event=tool_input_repaired model={} tool={} repairs={}", model, call.name,
             fmt::join(repair.done(), ","));
  // The only place where the call is changed, and only with text that accepts has agreed to.
  call.arguments = std::move(*repaired);
  call.argumentsState = ArgumentsState::valid;
}

}  // namespace tarv::toolInput
