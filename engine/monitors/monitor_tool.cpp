/*
 * Turns the monitor tool's argument text into a request object that runs against the context's
 * registry, and words the activity labels for a call. The request is held by value, so between
 * parsing and running it needs nothing but the context.
 */
#include "engine/monitors/monitor_tool.h"

#include "engine/monitors/monitors.h"
#include "engine/tools/call_titles.h"

namespace tarv::monitors {
namespace {

class MonitorCall final : public ToolRequest {
 public:
  explicit MonitorCall(MonitorRequest request) : request_(std::move(request)) {}

  Result<ToolOutput> run(ToolContext& context) override {
    // A context may carry no registry; the model then gets an ordinary failure answer instead of
    // an error.
    if (!context.monitors)
      return ToolOutput::failure("monitor is not available here: only terminal UI instances run monitors.");
    return context.monitors->run(request_, context);
  }

  bool readOnly() const override { return request_.action == MonitorRequest::Action::list; }
  // A start with an empty command is a reminder, which launches nothing.
  bool startsCommand() const override {
    return request_.action == MonitorRequest::Action::start && !request_.command.empty();
  }

 private:
  MonitorRequest request_;
};

}  // namespace

ParsedCall parseCall(ToolContext&, std::string_view text) {
  tools::Arguments arguments("monitor", text);
  return arguments.answer(std::make_unique<MonitorCall>(readRequest(arguments)));
}

std::optional<ActivityLabels> describeCall(const json::Value& arguments) {
  const std::string_view action = json::textMember(arguments, "action");
  if (action == "stop") return ActivityLabels{"Stopping monitor", "Stopped monitor", "monitor"};
  if (action == "list") return ActivityLabels{"Listing", "Listed", "monitors"};
  // From here on the action is start; an unknown one gets no labels.
  if (action != "start") return std::nullopt;
  return ActivityLabels{"Starting monitor", "Started monitor",
                        tools::monitorCommand(arguments) ? "command" : "reminder"};
}

}  // namespace tarv::monitors
