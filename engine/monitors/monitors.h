// The monitors of a run, and what the model asks of them.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/conversation/tool_context.h"
#include "engine/conversation/tool_output.h"
#include "engine/monitors/monitor_request.h"

namespace tarv {

class Monitor;

// Its end is theirs. Several calls may come at once.
class MonitorRegistry {
 public:
  // `tell` takes what monitors have to say, from any thread.
  explicit MonitorRegistry(std::function<void(std::string)> tell);
  ~MonitorRegistry();

  // Refusals are answers.
  Result<ToolOutput> run(const MonitorRequest& request, const ToolContext& call);

  // Whether one may still have something to say.
  bool watching() const;

 private:
  using Hold = std::shared_ptr<Monitor>;

  Result<ToolOutput> start(const MonitorRequest& request, const ToolContext& call);
  ToolOutput stop(std::string_view id);
  ToolOutput list();
  Result<Hold> add(const MonitorRequest& request, const ToolContext& call);
  void remove(const Hold& monitor);

  const std::function<void(std::string)> tell_;
  mutable std::mutex mutex_;  // guards the rest
  std::vector<Hold> monitors_;
  std::uint64_t nextNumber_ = 1;
};

}  // namespace tarv
