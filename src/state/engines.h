// The engines that run beside the window.
#pragma once

#include "src/state/acp.h"

namespace tarv::app {

struct EngineLinks {
  std::map<std::uint64_t, std::string> sessions;  // which task each living engine serves
  // What engines said of sessions that have no task or no prompt yet: the `params` of their updates.
  std::map<std::uint64_t, std::vector<json::Value>> early;
  // The folder whose next session is being made. Whoever makes it holds a copy: another pointer here means
  // that it is no longer wanted.
  std::shared_ptr<const std::string> preparing;
  std::vector<ConfigOption> options;          // of the latest session, for when no task is open
  std::map<std::string, std::string> chosen;  // of them, while the next session is being made
  std::optional<std::string> told;            // the notice that no session is ready, until one is
  bool provider_missing = false;              // no session without a key
  std::uint64_t prompts_sent = 0;
  // By provider, as its server lists them now. Those of a provider that isn't here are as the engine says.
  std::map<std::string, std::vector<std::string>> live_models;
  std::optional<double> models_asked;  // when that was; ui::App::now()
};

}  // namespace tarv::app
