// The toolbox menu: what the model can reach besides its own tools. It is written once per session and stands
// in every request from then on; when the toolbox changes, a note says what it holds now.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/config/values/context_limits.h"
#include "engine/conversation/frame.h"

namespace tarv::compaction {

struct MenuEntry {
  enum class Kind : std::uint8_t { skill, mcpServer, tool };
  Kind kind = Kind::tool;
  std::string name;
  std::string description;  // may be empty
  std::string openAs;       // where another entry has the same name; else empty
};

// The menu as the model has it, and the contents that it was told of last.
struct HeldMenu {
  ToolboxMenu menu;
  std::uint64_t notedHash = 0;
};
// From the turns and the latest compaction; nothing when the model has none yet.
std::optional<HeldMenu> restoreMenu(std::span<const ConversationFrame> history);

struct MenuContents {
  std::vector<MenuEntry> entries;              // skills, then servers, then tools
  std::string prefix;                          // lines before the menu
  std::string note;                            // for the user once the menu is written; may be empty
  ContextLimitSetting limit;                   // skill_catalog_bytes
  std::optional<std::uint64_t> contextWindow;  // of the model, in tokens
};
struct PreparedMenu {
  std::string text;        // for this turn's requests; may be empty
  std::string changeNote;  // a message for the model: the toolbox holds something else now. May be empty
  std::string warning;     // for the user: something was cut. May be empty
};
// At the start of a turn. Writes into its record what later turns need to know.
PreparedMenu prepareMenu(std::optional<HeldMenu>& held, const MenuContents& contents,
                         std::span<const ConversationFrame> history, TurnRecord& turn);

}  // namespace tarv::compaction
