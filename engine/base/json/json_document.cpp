/*
 * Checks a JSON text in one pass and lays its values out in one flat vector, in the order of the
 * text; reading is then a walk over that vector. parse() refuses by depth and size, then
 * parseValue() picks a parser by the first byte, and parseContainer() calls it again for what lies
 * inside. On success a parser leaves at_ just behind what it took. A finished node holds a span by
 * which readers jump over its contents, and Fields are bare pointers to such nodes.
 */
#include "engine/base/json/json_document.h"

#include <bit>
#include <charconv>
#include <cstring>

#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::json {
namespace {

// The first quote, backslash or control character; eight bytes at a time. Of the marks in a word the lowest
// is always right.
const char* skipRun(const char* at, const char* end) {
  constexpr std::uint64_t ones = 0x0101010101010101, tops = 0x8080808080808080;
  for (; end - at >= 8; at += 8) {
    std::uint64_t word;
    std::memcpy(&word, at, 8);
    const std::uint64_t quotes = word ^ (ones * '"'), slashes = word ^ (ones * '\\');
    // The xor turns a wanted byte into 0, and taking 1 from that sets its top bit; the ~ drops
    // bytes that had the top bit before. A borrow runs upwards from a marked byte and may mark the
    // next one wrongly, but never one below.
    const std::uint64_t found =
        (((word - ones * 0x20) & ~word) | ((quotes - ones) & ~quotes) | ((slashes - ones) & ~slashes)) & tops;
    if (found) return at + std::countr_zero(found) / 8;
  }
  while (at != end && static_cast<unsigned char>(*at) >= 0x20 && *at != '"' && *at != '\\') ++at;
  return at;
}

}  // namespace

Field Field::operator[](std::string_view name) const {
  if (!is(Kind::object)) return {};
  // A name takes one node, so its value is at member[1]. In {"a":[1],"b":2} the nodes are object,
  // a, array, 1, b, 2: from a the step is 1 + 2, past the array and its element to b.
  for (const Node* member = node_ + 1; member != node_ + node_->span; member += 1 + member[1].span) {
    if (member->length == name.size() && std::memcmp(member->data, name.data(), name.size()) == 0) {
      return Field(member + 1);
    }
  }
  return {};
}

std::optional<std::string_view> Field::text() const {
  if (!is(Kind::string)) return std::nullopt;
  return raw();
}

std::optional<bool> Field::boolean() const {
  if (!is(Kind::boolean)) return std::nullopt;
  return *node_->data == 't';
}

std::optional<std::uint64_t> Field::count() const {
  if (!is(Kind::number)) return std::nullopt;
  // Read as signed, so 2^63 and above are out of range, while "-0" still gives 0. At "1.0" or
  // "1e3" reading stops before the end, which gives none too.
  std::int64_t number = 0;
  const char* end = node_->data + node_->length;
  const auto [stop, error] = std::from_chars(node_->data, end, number);
  if (error != std::errc{} || stop != end || number < 0) return std::nullopt;
  return static_cast<std::uint64_t>(number);
}

std::size_t Field::size() const {
  std::size_t count = 0;
  if (is(Kind::object)) {
    for ([[maybe_unused]] const auto& member : members()) ++count;
  } else {
    for ([[maybe_unused]] const Field element : elements()) ++count;
  }
  return count;
}

Value Field::value() const {
  Value copy;
  if (node_) copyTo(copy);
  return copy;
}

// Needs a node, so value() asks for one first, and a target that is still null, as the null case
// writes nothing.
void Field::copyTo(Value& value) const {
  switch (node_->kind) {
    case Kind::null:
      break;
    case Kind::boolean:
      value = *node_->data == 't';
      break;
    case Kind::number:
      value = Number{std::string(raw())};
      break;
    case Kind::string:
      value = std::string(raw());
      break;
    case Kind::array:
      value = Array();
      value.array()->reserve(size());
      for (const Field element : elements()) element.copyTo(value.array()->emplace_back());
      break;
    case Kind::object:
      value = Object();
      value.object()->reserve(size());
      for (const auto [name, member] : members()) {
        Member& copy = value.object()->emplace_back();
        copy.key = name;
        member.copyTo(copy.value);
      }
  }
}

Field::Range<Field::ElementIterator> Field::elements() const {
  if (!is(Kind::array)) return {};
  // The first element follows its array at once. An empty array has a span of 1, so both ends
  // meet.
  return {{node_ + 1}, {node_ + node_->span}};
}

Field::Range<Field::MemberIterator> Field::members() const {
  if (!is(Kind::object)) return {};
  return {{node_ + 1}, {node_ + node_->span}};
}

inline void Document::skipBlanks() {
  while (at_ != end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
}

Result<Field> Document::parse(std::string_view text, std::size_t depth) {
  // First of all, so that a hostile text costs no memory and the parser may call itself.
  if (textNestsDeeperThan(text, depth)) return fail(Error::TooDeep);
  // Lengths and spans are 32 bits wide. A node takes at least one byte of text, so the count of
  // nodes fits as well.
  if (text.size() > std::numeric_limits<std::uint32_t>::max()) return fail(Error::TooLarge);
  at_ = text.data();
  end_ = at_ + text.size();
  nodes_.clear();
  decoded_.clear();
  decoded_.reserve(text.size());
  nodes_.reserve(text.size() / 16 + 8);

  Error error = parseValue();
  skipBlanks();
  if (error == Error::None && at_ != end_) error = Error::SyntaxError;
  // The parsers let bytes from 0x80 up pass inside strings, so the encoding is checked here, once
  // for the whole text.
  if (error == Error::None && !utf8::isValid(text)) error = Error::SyntaxError;
  if (error != Error::None) return fail(error);
  return Field(nodes_.data());
}

Error Document::parseValue() {
  skipBlanks();
  if (at_ == end_) return Error::SyntaxError;
  switch (*at_) {
    case '"':
      return parseString();
    case '{':
    case '[':
      return parseContainer();
    case 't':
      return parseWord("true", Kind::boolean);
    case 'f':
      return parseWord("false", Kind::boolean);
    case 'n':
      return parseWord("null", Kind::null);
    default:
      return parseNumber();
  }
}

Error Document::parseContainer() {
  const char* start = at_++;
  const bool object = *start == '{';
  const char close = object ? '}' : ']';
  // An index, not a pointer, as nodes added for the contents may move the vector. Length and span
  // stay 0 until the closing bracket is found.
  const std::size_t self = nodes_.size();
  nodes_.push_back({start, 0, 0, object ? Kind::object : Kind::array});
  skipBlanks();
  // At the text's end the loop is entered too, so that its checks report what is missing. After a
  // comma it runs again, so "[1,]" fails at the bracket, where a value is due.
  bool more = at_ == end_ || *at_ != close;
  while (more) {
    if (object) {
      skipBlanks();
      if (at_ == end_ || *at_ != '"') return Error::SyntaxError;
      if (const Error error = parseString(); error != Error::None) return error;
      skipBlanks();
      if (at_ == end_ || *at_ != ':') return Error::SyntaxError;
      ++at_;
    }
    if (const Error error = parseValue(); error != Error::None) return error;
    skipBlanks();
    if (at_ == end_ || (*at_ != ',' && *at_ != close)) return Error::SyntaxError;
    more = *at_ == ',';
    if (more) ++at_;
  }
  ++at_;
  nodes_[self].length = static_cast<std::uint32_t>(at_ - start);
  nodes_[self].span = static_cast<std::uint32_t>(nodes_.size() - self);
  // Comes last, since members() needs the span just set.
  return object && repeats_ == Repeats::refused && repeatsName(self) ? Error::DuplicateField : Error::None;
}

bool Document::repeatsName(std::size_t object) const {
  const auto members = Field(&nodes_[object]).members();
  // The span counts nested nodes too, so an object with few but large members may also be sorted;
  // the answer is the same. Up to 64 nodes hold at most 31 members, or 465 comparisons.
  if (nodes_[object].span > 64) {
    std::vector<std::string_view> names;
    for (const auto& [name, value] : members) names.push_back(name);
    std::ranges::sort(names);
    return std::ranges::adjacent_find(names) != names.end();
  }
  for (auto member = members.begin(); member != members.end(); ++member) {
    for (auto earlier = members.begin(); earlier != member; ++earlier) {
      if ((*earlier).first == (*member).first) return true;
    }
  }
  return false;
}

Error Document::parseString() {
  const char* start = ++at_;
  bool escaped = false;
  while (true) {
    at_ = skipRun(at_, end_);
    if (at_ == end_) return Error::SyntaxError;
    if (*at_ == '"') break;
    if (*at_ != '\\' || end_ - at_ < 2) return Error::SyntaxError;
    escaped = true;
    // Steps over the escaped byte as well, so that \" doesn't end the string. Whether the escape
    // is a valid one is left to unescape().
    at_ += 2;
  }
  std::string_view text(start, at_++);
  if (escaped) {
    const std::size_t from = decoded_.size();
    if (!unescape(decoded_, text)) return Error::SyntaxError;
    text = std::string_view(decoded_).substr(from);
  }
  nodes_.push_back({text.data(), static_cast<std::uint32_t>(text.size()), 1, Kind::string});
  return Error::None;
}

Error Document::parseNumber() {
  const char* start = at_;
  const auto digits = [this] {
    const char* from = at_;
    while (at_ != end_ && text::isDigit(*at_)) ++at_;
    return at_ != from;
  };
  const auto takes = [this](std::string_view any) {
    const bool found = at_ != end_ && any.contains(*at_);
    if (found) ++at_;
    return found;
  };
  takes("-");
  // A leading 0 stands alone: of "01" the 1 is left over, and the caller refuses it.
  if (!takes("0") && !digits()) return Error::SyntaxError;
  if (takes(".") && !digits()) return Error::SyntaxError;
  if (takes("eE")) {
    takes("+-");
    if (!digits()) return Error::SyntaxError;
  }
  nodes_.push_back({start, static_cast<std::uint32_t>(at_ - start), 1, Kind::number});
  return Error::None;
}

Error Document::parseWord(std::string_view word, Kind kind) {
  if (!std::string_view(at_, end_).starts_with(word)) return Error::SyntaxError;
  nodes_.push_back({at_, static_cast<std::uint32_t>(word.size()), 1, kind});
  at_ += word.size();
  return Error::None;
}

}  // namespace tarv::json
