// The JSON of one stream event, read in place: a text delta costs no allocation. What is to be kept whole is
// turned into a json::Value.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"
#include "engine/base/json.h"

namespace tarv::providers {

// A value of the event, or none: members of what is absent are absent too. Valid until the next parse.
class Field {
 public:
  Field() = default;

  bool exists() const { return node_; }
  // Exists and is not null: most members may be either.
  bool given() const { return node_ && node_->kind != json::Kind::null; }
  bool is(json::Kind kind) const { return node_ && node_->kind == kind; }

  Field operator[](std::string_view name) const;
  std::optional<std::string_view> text() const;
  std::optional<bool> boolean() const;
  // An integer from 0 to 2^63 - 1, written without a fraction or an exponent.
  std::optional<std::uint64_t> count() const;
  // The elements of an array, or the values of an object; 0 for anything else.
  std::size_t size() const;

  json::Value value() const;

  // for (Field element : array.elements()), for (auto [name, value] : object.members())
  class Elements;
  class Members;
  Elements elements() const;
  Members members() const;

 private:
  friend class EventJson;
  // Values lie in the order of the text, each followed by what it contains; a member's name is a value of its
  // own before the member's.
  struct Node {
    const char* data;  // a string's decoded text, anything else as written
    std::uint32_t length;
    std::uint32_t span;  // this and all that it contains
    json::Kind kind;
  };
  explicit Field(const Node* node) : node_(node) {}
  std::string_view raw() const { return {node_->data, node_->length}; }

  const Node* node_ = nullptr;
};

class Field::Elements {
 public:
  struct Iterator {
    const Node* node;
    Field operator*() const { return Field(node); }
    Iterator& operator++() {
      node += node->span;
      return *this;
    }
    bool operator==(const Iterator&) const = default;
  };
  Iterator begin() const { return first_; }
  Iterator end() const { return last_; }

 private:
  friend class Field;
  Iterator first_{};
  Iterator last_{};
};

class Field::Members {
 public:
  struct Iterator {
    const Node* node;
    std::pair<std::string_view, Field> operator*() const { return {Field(node).raw(), Field(node + 1)}; }
    Iterator& operator++() {
      node += 1 + node[1].span;
      return *this;
    }
    bool operator==(const Iterator&) const = default;
  };
  Iterator begin() const { return first_; }
  Iterator end() const { return last_; }

 private:
  friend class Field;
  Iterator first_{};
  Iterator last_{};
};

class EventJson {
 public:
  static constexpr std::size_t maxDepth = 64;

  // One whole JSON text, which must stay while its fields are read.
  // Errors: TooDeep (more than `depth` levels), DuplicateField, SyntaxError.
  Result<Field> parse(std::string_view text, std::size_t depth = maxDepth);

 private:
  Error parseValue(std::size_t depth);
  Error parseContainer(std::size_t depth);
  Error parseString();
  Error parseNumber();
  Error parseWord(std::string_view word, json::Kind kind);
  bool repeatsName(std::size_t object) const;
  void skipBlanks();

  const char* at_ = nullptr;
  const char* end_ = nullptr;
  std::size_t depth_ = maxDepth;
  std::vector<Field::Node> nodes_;
  std::string decoded_;  // the strings that had escapes; has room for the whole text, so it never moves
};

}  // namespace tarv::providers
