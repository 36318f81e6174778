// Reads one file of project instructions. It may come from anywhere, so it is trusted with nothing: no link
// out of its folder, no device, no half a character, and never more in memory than its limit needs.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "engine/config/values/context_limits.h"

namespace tarv {

// Why a file of instructions is not used. The numbers stand in stored digests.
enum class LeftOutReason : std::uint8_t {
  homeUnavailable,
  workspaceNotBelowHome,
  unsafeTarget,
  unreadable,
  oversized,
  notRegular,
  symlinked,
  selectionCap,
  hostCannotRead,
  vetoed,
};

// How files are reached: on this machine, or through a client that has them.
struct RuleFileAccess {
  enum class Kind : std::uint8_t { local, host, hostWithoutReader, none };
  struct HostText {
    std::string bytes;  // the beginning of the file
    std::uint64_t size = 0;
  };
  // At most so many bytes of a file; nothing when there is none.
  using ReadFile = std::function<std::expected<std::optional<HostText>, LeftOutReason>(std::string_view path,
                                                                                       std::uint64_t bytes)>;

  Kind kind = Kind::local;
  ReadFile readFile;                    // for `host`
  std::uint64_t mostHostBytes = 0;      // in one read
  std::optional<std::string> hostHome;  // the home folder there
};

struct RuleFile {
  std::string text;
  std::uint64_t size = 0;  // of the whole file, of which the text may be the beginning
  bool repaired = false;   // it is not all UTF-8; the text has U+FFFD in place of the rest
};

namespace projectRules {

// Nothing for a file that is missing or blank. A link may lead beside the file, or into `linksInto`.
using ReadOutcome = std::variant<std::monostate, LeftOutReason, RuleFile>;
ReadOutcome readRuleFile(const std::string& path, const RuleFileAccess& access,
                         const ContextLimitSetting& limit, std::string_view linksInto = {});

}  // namespace projectRules
}  // namespace tarv
