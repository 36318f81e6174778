/*
 * Turns the text of a folio into tables, slides or chart points, and maps its kind to a label and
 * a file ending. Tables and charts are tried as JSON first and then read as delimited lines. What
 * doesn't fit is skipped or taken as plain text, so the parsers report no errors. They keep no
 * state between calls, and their results own their strings.
 */
#include "src/store/folio_content.h"

#include <charconv>
#include <cmath>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "src/ui/unicode.h"

namespace tarv::folios {
namespace {

using ui::trim_white_space;

struct Kind {
  std::string_view name, label, extension;
};
// Texts under the ending of an office document are no such document: they are exported as what they are.
constexpr std::array<Kind, 17> kinds{{{"3d", "3D", "obj"},
                                      {"mdx", "MDX", "mdx"},
                                      {"pdf", "PDF", "md"},
                                      {"html", "HTML", "html"},
                                      {"code", "Code", "txt"},
                                      {"diff", "Diff", "diff"},
                                      {"xlsx", "Sheet", "csv"},
                                      {"spreadsheet", "Sheet", "csv"},
                                      {"docx", "Word", "md"},
                                      {"document", "Word", "md"},
                                      {"pptx", "Slides", "md"},
                                      {"presentation", "Slides", "md"},
                                      {"chart", "Chart", "json"},
                                      {"table", "Table", "csv"},
                                      {"media", "Media", "md"},
                                      {"diagram", "Diagram", "mmd"},
                                      {"terminal", "Terminal", "log"}}};

// Ignores case, so the names in the table must be lower case. An unknown kind counts as a "Doc"
// with the ending md. The reference is to static storage and stays valid.
const Kind& kind_named(std::string_view name) {
  static constexpr Kind other{"", "Doc", "md"};
  const auto found = std::ranges::find(kinds, text::lowered(name), &Kind::name);
  return found == kinds.end() ? other : *found;
}

// Collects the columns of all objects first, in order of appearance, so that each row gets a cell
// for every column. [{"a":1},{"b":"x","a":null}] gives the columns a, b and the rows "1","" and
// "","x". Items that aren't objects are left out.
Table table_of_objects(const json::Array& items) {
  Table table;
  for (const json::Value& item : items) {
    const json::Object* object = item.object();
    if (!object) continue;
    for (const auto& [key, value] : *object) {
      if (std::ranges::find(table.columns, key) == table.columns.end()) table.columns.push_back(key);
    }
  }
  for (const json::Value& item : items) {
    if (!item.object()) continue;
    std::vector<std::string> row;
    for (const std::string& column : table.columns) {
      const json::Value* cell = item.find(column);
      const std::string* text = cell ? cell->string() : nullptr;
      // Strings go in without their quotes; a missing or null member is an empty cell, and
      // anything else is its JSON text.
      row.push_back(text ? *text : !cell || cell->isNull() ? "" : json::toText(*cell));
    }
    table.rows.push_back(std::move(row));
  }
  return table;
}

// Reads quoted, delimited text one character at a time. quoted_ decides whether delimiters and
// line ends count as text; fields gather in record_, and records in records_.
class DelimitedReader {
 public:
  // A tab anywhere in the first line makes tabs the delimiter for the whole text, otherwise it is
  // the comma.
  explicit DelimitedReader(std::string_view text)
      : rest_(text), delimiter_(text.substr(0, text.find('\n')).contains('\t') ? '\t' : ',') {}

  std::vector<std::vector<std::string>> read() {
    while (!rest_.empty()) step(next());
    // The last line may lack a line end. After "a," the field is empty but the record isn't, so it
    // still ends as two fields.
    if (!field_.empty() || !record_.empty()) end_record();
    // Moves the records out, so a reader serves for one call.
    return std::move(records_);
  }

 private:
  char next() {
    const char c = rest_.front();
    rest_.remove_prefix(1);
    return c;
  }
  void step(char c) {
    if (quoted_) {
      if (c != '"') {
        field_ += c;
      } else if (rest_.starts_with('"')) {
        // Two quotes within a quoted field stand for one; the second is consumed here so that it
        // doesn't end the field.
        field_ += next();
      } else {
        quoted_ = false;
      }
    } else if (c == '"' && field_.empty()) {
      // A quote opens only at the start of a field: in 5" it stays an ordinary character.
      quoted_ = true;
    } else if (c == delimiter_) {
      end_field();
    } else if (c == '\n' || c == '\r') {
      // Takes \r\n as one line end; a lone \r ends a record too.
      if (c == '\r' && rest_.starts_with('\n')) next();
      end_record();
    } else {
      field_ += c;
    }
  }
  void end_field() {
    // Trims quoted fields as well, so white space at their edges is lost.
    record_.emplace_back(trim_white_space(field_));
    field_.clear();
  }
  void end_record() {
    end_field();
    // Drops empty lines and those with only delimiters, such as ",,".
    const bool blank = std::ranges::all_of(record_, &std::string::empty);
    if (!blank) records_.push_back(std::move(record_));
    // A moved-from vector has no promised content, so it is emptied before the next record.
    record_.clear();
  }

  std::string_view rest_;
  char delimiter_;
  bool quoted_ = false;
  std::string field_;
  std::vector<std::string> record_;
  std::vector<std::vector<std::string>> records_;
};

std::optional<double> number_in(std::string_view text) {
  // std::from_chars takes no leading plus.
  if (text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  const auto [end, problem] = std::from_chars(text.begin(), text.end(), value);
  // The whole text must be a finite number: "12%" is refused for its rest, and "inf" and "nan"
  // although they parse.
  if (problem != std::errc() || end != text.end() || !std::isfinite(value)) return {};
  return value;
}

std::vector<ChartPoint> points_of(const json::Array& items) {
  std::vector<ChartPoint> points;
  for (const json::Value& item : items) {
    const std::string* label = json::stringMember(item, "label");
    if (!label) label = json::stringMember(item, "name");
    const json::Value* value = item.find("value");
    // "y" is used when "value" is missing or no number; an item without a label or number is
    // skipped.
    if (!value || !value->real()) value = item.find("y");
    if (label && value && value->real()) points.push_back({*label, *value->real()});
  }
  return points;
}

}  // namespace

std::string_view kind_label(std::string_view kind) {
  return kind_named(kind).label;
}
std::string_view export_extension(std::string_view kind) {
  return kind_named(kind).extension;
}

Table parse_table(std::string_view text) {
  text = trim_white_space(text);
  if (text.starts_with('[')) {
    const auto value = json::parse(text);
    // A text that begins with a bracket but isn't a JSON array goes on to the delimited reader.
    if (const json::Array* items = value ? value->array() : nullptr) return table_of_objects(*items);
  }
  std::vector<std::vector<std::string>> records = DelimitedReader(text).read();
  if (records.empty()) return {};
  // The first record names the columns. The rows keep their own lengths, so a row may have fewer
  // or more cells than there are columns.
  Table table{.columns = std::move(records.front())};
  records.erase(records.begin());
  table.rows = std::move(records);
  return table;
}

std::vector<std::string> split_slides(std::string_view text) {
  std::vector<std::string> slides;
  std::string slide;
  bool in_code = false;
  const auto end_slide = [&] {
    const std::string_view content = trim_white_space(slide);
    if (!content.empty()) slides.emplace_back(content);
    slide.clear();
  };
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = text::next(rest, '\n');
    // Fences are toggled before the separator check, so a --- inside a code block stays part of
    // its slide.
    if (trim_white_space(line).starts_with("```")) in_code = !in_code;
    if (!in_code && trim_white_space(line) == "---") {
      end_slide();
    } else {
      slide.append(line).append("\n");
    }
  }
  end_slide();
  // Blank text or bare separators still give one slide, so the result is never empty: "---"
  // becomes a slide with that text.
  if (slides.empty()) slides.emplace_back(trim_white_space(text));
  return slides;
}

std::vector<ChartPoint> parse_chart(std::string_view text) {
  text = trim_white_space(text);
  if (const auto value = json::parse(text)) {
    // A JSON array settles it, even when none of its items makes a point; only JSON without a list
    // goes on to the lines below.
    if (const json::Array* items = value->array()) return points_of(*items);
    const json::Value* data = value->find("data");
    if (const json::Array* items = data ? data->array() : nullptr) return points_of(*items);
  }
  std::vector<ChartPoint> points;
  while (!text.empty()) {
    const std::string_view line = text::next(text, '\n');
    const std::size_t comma = line.find(',');
    if (comma == line.npos) continue;
    // All that follows the first comma must be the number. "Jan, 12" gives Jan and 12, while a
    // heading such as "month,sales" is skipped.
    const auto value = number_in(trim_white_space(line.substr(comma + 1)));
    std::string_view label = trim_white_space(line.substr(0, comma));
    while (label.starts_with('"')) label.remove_prefix(1);
    while (label.ends_with('"')) label.remove_suffix(1);
    if (value) points.push_back({std::string(label), *value});
  }
  return points;
}

}  // namespace tarv::folios
