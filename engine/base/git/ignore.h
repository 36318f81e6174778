// Ignore files in git's format.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace tarv::ignore {

// What a file says about a path. Its last line that fits decides.
enum class Verdict : std::uint8_t { none, ignored, reincluded };

class RuleSet {
 public:
  // The rules hold for what lies below the folder `base`, a path below the repository's top ("" for the top).
  RuleSet(std::string_view base, std::string_view text, bool ignoreCase);
  RuleSet(RuleSet&&) = default;

  // `path`: below the repository's top and below `base`, without a "/" at its ends.
  Verdict match(std::string_view path, bool isFolder) const;
  bool empty() const { return rules_.empty(); }

 private:
  enum class Shape : std::uint8_t { name, nameEnd, wildName, path, wildPath };
  struct Rule {
    std::string text;         // without the marks for the rest of this
    std::size_t literal = 0;  // bytes before the first wildcard
    Shape shape = Shape::name;
    bool negated = false;
    bool folderOnly = false;
  };
  // The last rule for a name, for any kind of entry and for folders; -1: none.
  struct Last {
    int any = -1;
    int folder = -1;
  };

  void add(std::string_view line);
  bool fits(const Rule& rule, std::string_view path, std::string_view name) const;

  std::size_t baseLength_;  // with the "/" after it
  bool ignoreCase_;
  std::vector<Rule> rules_;
  // Most rules name a file, a folder or an extension: these are found by one look.
  std::unordered_map<std::string_view, Last> names_;
  std::unordered_map<std::string_view, Last> extensions_;  // with the dot
  std::vector<int> others_;
};

}  // namespace tarv::ignore
