#include "engine/acp/options/slash.h"

namespace tarv::acp {

// LATER: all of them.
std::optional<std::string> findCommand(const AcpServer&, const json::Value&) {
  return std::nullopt;
}

PromptOutcome runCommand(PromptContext&, const std::string&) {
  return {};
}

void announceCommands(AcpServer&) {}

}  // namespace tarv::acp
