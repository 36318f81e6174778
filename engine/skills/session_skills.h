// The skills of one conversation: which there are, and how its toolbox opens and finds them.
#pragma once

#include "engine/config/values/context_limits.h"
#include "engine/skills/discovery.h"
#include "engine/tools/toolbox_host.h"

namespace tarv::skills {

class SessionSkills final : public SkillToolbox {
 public:
  // Lent. `surface` names the run in the trace.
  struct Setup {
    std::string_view surface;
    const std::string& workspace;
    const std::vector<std::string>& linkFolders;
    const ContextLimitTable& limits;
  };
  explicit SessionSkills(const Setup& setup) : setup_(setup) {}

  // Before each turn: looks what there is now. During a turn nothing changes.
  void refresh();
  const SkillCatalog& all() const { return catalog_; }

  bool holds(std::string_view name) const override;
  // The texts of the skills that the user's prompt asks for by name.
  struct Requested {
    std::string text;    // for the model; empty when it asks for none
    std::string notice;  // for the user: which were loaded, and why others were not
  };
  Requested loadRequested(std::string_view prompt, const CancelToken& cancel) const;

  Result<std::optional<ToolOutput>> open(const Opening& opening, ToolContext& context) override;
  Matches search(std::string_view words, std::uint64_t limit, const ToolContext& context) const override;

 private:
  SkillCatalog look() const;

  const Setup setup_;
  SkillCatalog catalog_;
};

}  // namespace tarv::skills
