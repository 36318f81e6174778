// What a SKILL.md says of itself before its instructions: a name and a description, in the plain YAML that
// people and other agents write.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv::skills {

// Why a skill can't be taken; its name stands in warnings and traces.
enum class FrontmatterCause : std::uint8_t {
  frontmatterTooLong,
  missingClosingDelimiter,
  missingName,
  duplicateRecognizedKey,
  invalidName,
  nameTooLong,
  malformedQuote,
  unsupportedMultiline,
  invalidUtf8,
  controlByte,
};
std::string_view causeName(FrontmatterCause cause);

struct SkillFrontmatter {
  bool present = false;  // else the whole text is the body
  std::optional<FrontmatterCause> problem;
  std::string name;
  std::string description;
  std::string_view body;  // of the text that was parsed
};
// A longer block is no skill's.
inline constexpr std::size_t longestFrontmatter = 65536;
SkillFrontmatter parseFrontmatter(std::string_view text);

// Under which name a skill goes: that of its front matter, else its folder's.
struct DeclaredName {
  std::string name;
  std::optional<FrontmatterCause> problem;
};
DeclaredName declaredName(const SkillFrontmatter& front, std::string_view folder);

// Whether a name can be a folder's.
bool isSkillName(std::string_view name);

}  // namespace tarv::skills
