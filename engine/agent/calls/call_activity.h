// Tells of tool calls while the model still writes them: a provider's own searches run before its answer
// ends.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/agent/turn/turn_host.h"

namespace tarv {

// Of one answer.
class CallActivity {
 public:
  CallActivity(const TurnHost& host, std::uint64_t turnId) : host_(host), turnId_(turnId) {}

  // `arguments`: as much of them as there is. Each call is told when it begins, and once more when it has a
  // title.
  void tell(std::string_view id, std::string_view name, std::string_view arguments);

 private:
  struct Told {
    std::string id;
    bool titled = false;
  };

  std::string titleOf(std::string_view name, std::string_view arguments) const;

  const TurnHost& host_;
  const std::uint64_t turnId_;
  std::vector<Told> told_;
};

}  // namespace tarv
