// A JSON object split into its members without building a tree: what is only carried along stays the text it
// was.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/base/error.h"

namespace tarv::sessions {

// Where the JSON value that begins at `at` (blanks before it allowed) ends; npos when there is none.
std::size_t endOfValue(std::string_view text, std::size_t at);

// InvalidArgument unless `text` is exactly one JSON value with no blanks around it, TooLarge when it could
// not be part of a line.
Result<> validateRawValue(std::string_view text);

// An unsigned whole number, also when written as 1e3 or 100.0.
std::optional<std::uint64_t> parseU64Number(std::string_view raw);

// The elements' raw texts. BadBody when `raw` is no array.
Result<std::vector<std::string_view>> splitArray(std::string_view raw);

// Views into the text given to split; of several members with one name the first counts.
// The readers answer nothing for a missing member or null, and BadBody for another kind of value.
class RawFields {
 public:
  Result<> splitObject(std::string_view object);
  // Members as they stand between the braces: an empty text has none.
  Result<> splitMembers(std::string_view members);

  std::optional<std::string_view> rawValue(std::string_view key) const;
  // A copy of it.
  std::optional<std::string> optRaw(std::string_view key) const;
  Result<std::optional<std::string>> optText(std::string_view key) const;
  Result<std::string> requiredText(std::string_view key) const;
  Result<std::optional<std::uint64_t>> optU64(std::string_view key) const;
  Result<std::uint64_t> requiredU64(std::string_view key) const;
  Result<std::optional<bool>> optBool(std::string_view key) const;
  Result<std::vector<std::string>> textArray(std::string_view key) const;
  Result<std::vector<std::uint64_t>> u64Array(std::string_view key) const;

  // A member that holds one of `names`, or its position in them as a number.
  template <std::size_t N>
  Result<std::optional<std::size_t>> optName(std::string_view key, const std::string_view (&names)[N]) const {
    return optName(key, names, N);
  }
  template <class Enum, std::size_t N>
  Result<Enum> requiredName(std::string_view key, const std::string_view (&names)[N]) const {
    std::optional<std::size_t> found = TRY(optName(key, names, N));
    if (!found) return fail(Error::BadBody);
    return static_cast<Enum>(*found);
  }

  const std::vector<std::pair<std::string_view, std::string_view>>& members() const { return members_; }

 private:
  Result<std::optional<std::size_t>> optName(std::string_view key, const std::string_view* names,
                                             std::size_t count) const;

  std::vector<std::pair<std::string_view, std::string_view>> members_;
};

}  // namespace tarv::sessions
