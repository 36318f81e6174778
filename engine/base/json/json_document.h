// JSON read in place, without a Value for each part: for texts of which only little is wanted, and in a
// hurry.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/json/json.h"

namespace tarv::json {

// A value of the document, or none: members of what is absent are absent too. Valid until the next parse.
class Field {
 public:
  Field() = default;

  bool exists() const { return node_; }
  // Exists and is not null: most members may be either.
  bool given() const { return node_ && node_->kind != Kind::null; }
  bool is(Kind kind) const { return node_ && node_->kind == kind; }

  // Of several with one name the first.
  Field operator[](std::string_view name) const;
  std::optional<std::string_view> text() const;
  std::optional<bool> boolean() const;
  // An integer from 0 to 2^63 - 1, written without a fraction or an exponent.
  std::optional<std::uint64_t> count() const;
  // The elements of an array, or the values of an object; 0 for anything else.
  std::size_t size() const;

  // A copy of its own; null for none.
  Value value() const;

  // for (Field element : array.elements()), for (auto [name, value] : object.members())
  struct ElementIterator;
  struct MemberIterator;
  template <class Iterator>
  struct Range;
  Range<ElementIterator> elements() const;
  Range<MemberIterator> members() const;

 private:
  friend class Document;
  // Values lie in the order of the text, each followed by what it contains; a member's name is a value of its
  // own before the member's.
  struct Node {
    const char* data;  // a string's decoded text, anything else as written
    std::uint32_t length;
    std::uint32_t span;  // this and all that it contains
    Kind kind;
  };
  explicit Field(const Node* node) : node_(node) {}
  void copyTo(Value& value) const;
  std::string_view raw() const { return {node_->data, node_->length}; }

  const Node* node_ = nullptr;
};

struct Field::ElementIterator {
  const Node* node = nullptr;
  Field operator*() const { return Field(node); }
  ElementIterator& operator++() {
    node += node->span;
    return *this;
  }
  bool operator==(const ElementIterator&) const = default;
};

struct Field::MemberIterator {
  const Node* node = nullptr;
  std::pair<std::string_view, Field> operator*() const { return {Field(node).raw(), Field(node + 1)}; }
  MemberIterator& operator++() {
    node += 1 + node[1].span;
    return *this;
  }
  bool operator==(const MemberIterator&) const = default;
};

template <class Iterator>
struct Field::Range {
  Iterator first, last;
  Iterator begin() const { return first; }
  Iterator end() const { return last; }
};

// Whether one object may name a member twice; looking for it costs a little.
enum class Repeats : std::uint8_t { allowed, refused };

class Document {
 public:
  explicit Document(Repeats repeats = Repeats::allowed) : repeats_(repeats) {}

  // One whole JSON text, which must stay while its fields are read. Memory is kept for the next one.
  // Errors: TooDeep (more than `depth` levels, refused before anything is allocated), DuplicateField,
  // SyntaxError, TooLarge (4 GiB).
  Result<Field> parse(std::string_view text, std::size_t depth = maxDepth);
  // After an error: where it was found; the text's end when something is missing there.
  const char* stoppedAt() const { return at_; }

 private:
  Error parseValue();
  Error parseContainer();
  Error parseString();
  Error parseNumber();
  Error parseWord(std::string_view word, Kind kind);
  bool repeatsName(std::size_t object) const;
  void skipBlanks();

  const Repeats repeats_;
  const char* at_ = nullptr;
  const char* end_ = nullptr;
  std::vector<Field::Node> nodes_;
  std::string decoded_;  // the strings that had escapes; has room for the whole text, so it never moves
};

}  // namespace tarv::json
