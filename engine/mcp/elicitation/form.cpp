/*
 * Reads a requested schema into a list of fields and checks content against that list. readForm()
 * passes each property to readField(), which reads the parts that fields share and lets readKind()
 * branch by type. The first problem ends the reading with an error, so callers get a complete form
 * or none. A default is checked while its field is read, by the same checkValue() that
 * checkContent() uses for answers.
 */
#include "engine/mcp/elicitation/form.h"

#include <algorithm>

#include "engine/base/text/text.h"

namespace tarv::mcp_elicit {
namespace {

// A schema beyond these limits is refused, not cut short. The limit on choices also bounds the
// prompts, as a list field asks once for each choice.
constexpr std::size_t mostFields = 64;
constexpr std::size_t mostChoices = 64;
constexpr std::size_t longestName = 256;
constexpr std::size_t longestText = 1024;
constexpr std::size_t longestValue = 65'536;

using Kind = FormField::Kind;

Result<std::string> readText(const json::Value& object, std::string_view name, std::size_t longest) {
  const json::Value* value = object.find(name);
  // A missing text and an empty one look the same to callers; addChoice() relies on that to fill
  // in a title.
  if (!value) return std::string();
  if (!value->string() || value->string()->size() > longest) return fail(Error::InvalidSchema);
  return *value->string();
}

// Nothing for a missing member, which means no limit. A value that isn't a count is InvalidSchema,
// one over the given maximum LimitExceeded.
Result<std::optional<std::uint64_t>> readCount(const json::Value& object, std::string_view name,
                                               std::size_t most) {
  const json::Value* value = object.find(name);
  if (!value) return std::nullopt;
  const auto count = value->unsignedInteger();
  if (!count) return fail(Error::InvalidSchema);
  if (*count > most) return fail(Error::LimitExceeded);
  return count;
}

// Both limits go into the same two members, as lengths for a text and as numbers of items for a
// list. Equal limits are fine and ask for an exact size.
Result<> readCounts(const json::Value& schema, std::string_view least, std::string_view most,
                    std::size_t limit, FormField& field) {
  field.least = TRY(readCount(schema, least, limit));
  field.most = TRY(readCount(schema, most, limit));
  if (field.least && field.most && *field.most < *field.least) return fail(Error::InvalidSchema);
  return {};
}

Result<std::optional<Decimal>> readBound(const json::Value& schema, std::string_view name) {
  const json::Value* value = schema.find(name);
  if (!value) return std::nullopt;
  return TRY(Decimal::read(*value));
}

Result<> readBounds(const json::Value& schema, FormField& field) {
  field.minimum = TRY(readBound(schema, "minimum"));
  field.maximum = TRY(readBound(schema, "maximum"));
  field.multipleOf = TRY(readBound(schema, "multipleOf"));
  const bool crossed = field.minimum && field.maximum && *field.minimum > *field.maximum;
  // Decimal() is zero. A multipleOf of zero or less is refused because isMultipleOf() needs a
  // positive divisor.
  if (crossed || (field.multipleOf && *field.multipleOf <= Decimal())) return fail(Error::InvalidSchema);
  return {};
}

// The value is null when an option has no "const", which is refused like a value that isn't a
// string.
Result<> addChoice(FormField& field, const json::Value* value, FormChoice choice) {
  if (!value || !value->string()) return fail(Error::UnsupportedSchema);
  choice.value = *value->string();
  // Without a title the value is shown, so labels and reviews have a text to use.
  if (choice.title.empty()) choice.title = choice.value;
  // Values must be unique, as answers are traced back to their titles by value, and equal titles
  // are told apart by it.
  if (std::ranges::find(field.choices, choice.value, &FormChoice::value) != field.choices.end())
    return fail(Error::InvalidSchema);
  field.choices.push_back(std::move(choice));
  return {};
}

// ["a", "b"] with "enumNames", or [{"const": "a", "title": "A"}].
Result<> readChoices(const json::Value& schema, std::string_view objects, FormField& field) {
  const json::Value* options = schema.find(objects);
  // The list of objects wins if both are there, and "enumNames" is then ignored. If it is there
  // but no array, that is an error, with no fallback to "enum".
  const json::Value* values = options ? options : schema.find("enum");
  if (!values || !values->array() || values->array()->empty()) return fail(Error::InvalidSchema);
  if (values->array()->size() > mostChoices) return fail(Error::LimitExceeded);
  const json::Value* names = options ? nullptr : schema.find("enumNames");
  if (names && (!names->array() || names->array()->size() != values->array()->size()))
    return fail(Error::InvalidSchema);
  for (const json::Value& item : *values->array()) {
    FormChoice choice;
    if (options) {
      choice.title = TRY(readText(item, "title", longestText));
      choice.description = TRY(readText(item, "description", longestText));
    } else if (names) {
      // The item's distance from the start of its array is its index. Names and values have the
      // same number of entries, checked above, so the index fits both.
      const json::Value& name = (*names->array())[&item - values->array()->data()];
      if (!name.string() || name.string()->size() > longestText) return fail(Error::InvalidSchema);
      choice.title = *name.string();
    }
    TRY(addChoice(field, options ? item.find("const") : &item, std::move(choice)));
  }
  return {};
}

Result<> readTextField(const json::Value& schema, FormField& field) {
  using enum FormField::Format;
  constexpr std::pair<std::string_view, FormField::Format> formats[] = {
      {"email", email}, {"uri", uri}, {"date", date}, {"date-time", dateTime}};
  TRY(readCounts(schema, "minLength", "maxLength", longestValue, field));
  const std::string format = TRY(readText(schema, "format", longestName));
  for (const auto& [name, known] : formats) {
    // An unknown format is no error; the field just keeps the one it started with.
    if (format == name) field.format = known;
  }
  field.pattern = TRY(readText(schema, "pattern", 512));
  // Without a list of choices the field keeps its initial kind. Limits and pattern are read before
  // this, so a field with choices has them too.
  if (!schema.find("oneOf") && !schema.find("enum")) return {};
  field.kind = Kind::oneChoice;
  return readChoices(schema, "oneOf", field);
}

Result<> readKind(const json::Value& schema, FormField& field) {
  const json::Value* type = schema.find("type");
  if (!type) return fail(Error::InvalidSchema);
  // A type that isn't a string, such as a list of types, becomes an empty word and ends as
  // UnsupportedSchema; a missing one is InvalidSchema.
  const std::string_view word = type->string() ? std::string_view(*type->string()) : "";
  if (word == "string") return readTextField(schema, field);
  if (word == "number" || word == "integer") {
    field.kind = word == "number" ? Kind::number : Kind::integer;
    return readBounds(schema, field);
  }
  if (word == "boolean") {
    field.kind = Kind::boolean;
    return {};
  }
  if (word != "array") return fail(Error::UnsupportedSchema);
  field.kind = Kind::manyChoices;
  TRY(readCounts(schema, "minItems", "maxItems", mostChoices, field));
  const json::Value* items = schema.find("items");
  if (!items || !items->object()) return fail(Error::InvalidSchema);
  // The choices sit in the items. With neither "anyOf" nor "oneOf" the name passed isn't found,
  // and readChoices() turns to "enum".
  return readChoices(*items, items->find("anyOf") ? "anyOf" : "oneOf", field);
}

Result<FormField> readField(const std::string& name, const json::Value& schema, bool required) {
  if (!schema.object() || name.empty() || name.size() > longestName) return fail(Error::InvalidSchema);
  FormField field{.name = name,
                  .title = TRY(readText(schema, "title", longestText)),
                  .description = TRY(readText(schema, "description", longestText)),
                  .required = required};
  // Ends the reading before the rest of the schema counts, so a secret field is reported as one
  // even if its type is wrong too.
  if (looksLikeSecret(name) || looksLikeSecret(field.title)) return fail(Error::SecretField);
  TRY(readKind(schema, field));
  // Has to follow readKind(), since the check needs the kind and limits. A null default counts as
  // none. With minLength 2 a default of "x" fails the whole form.
  if (const json::Value* usual = schema.find("default"); usual && !usual->isNull()) {
    TRY(checkValue(field, *usual));
    field.usual = *usual;
  }
  return field;
}

}  // namespace

Result<Form> readForm(const json::Value& schema) {
  const json::Value* properties = schema.find("properties");
  if (json::textMember(schema, "type") != "object" || !properties || !properties->object())
    return fail(Error::InvalidSchema);
  if (properties->object()->size() > mostFields) return fail(Error::LimitExceeded);
  std::vector<std::string> required;
  if (const json::Value* names = schema.find("required")) {
    if (!names->array()) return fail(Error::InvalidSchema);
    for (const json::Value& name : *names->array()) {
      // A required name without a property could never be answered, so the schema is refused.
      if (!name.string() || !properties->find(*name.string())) return fail(Error::InvalidSchema);
      required.push_back(*name.string());
    }
  }
  Form form;
  for (const json::Member& property : *properties->object()) {
    const bool needed = std::ranges::find(required, property.key) != required.end();
    form.push_back(TRY(readField(property.key, property.value, needed)));
  }
  return form;
}

Result<> checkContent(const Form& form, const json::Value& content) {
  if (!content.object()) return fail(Error::InvalidResponse);
  // Names that the form doesn't have are refused first: with only a field a, the content
  // {"a":"b","c":1} fails at c.
  for (const json::Member& member : *content.object()) {
    if (std::ranges::find(form, member.key, &FormField::name) == form.end())
      return fail(Error::InvalidResponse);
  }
  for (const FormField& field : form) {
    const json::Value* value = content.find(field.name);
    // An optional field may be missing, but if it is there, its value has to fit.
    if (value) TRY(checkValue(field, *value));
    if (!value && field.required) return fail(Error::InvalidResponse);
  }
  return {};
}

}  // namespace tarv::mcp_elicit
