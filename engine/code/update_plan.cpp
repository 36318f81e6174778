// The checklist that a model keeps for a task of several steps. Each call sends all of it; nothing is stored.
#include <fmt/format.h>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/code/rows.h"
#include "engine/tools/arguments.h"

namespace tarv::code_tools {
namespace {

constexpr std::size_t mostSteps = 50, longestStep = 400, longestExplanation = 2000;

enum class StepStatus : std::uint8_t { pending, inProgress, completed };

struct PlanStep {
  std::string text;
  StepStatus status = StepStatus::pending;
};

struct PlanUpdate final : ToolRequest {
  std::vector<PlanStep> steps;
  std::string explanation;  // may be empty

  std::size_t count(StepStatus status) const {
    return static_cast<std::size_t>(std::ranges::count(steps, status, &PlanStep::status));
  }
  Result<ToolOutput> run(ToolContext&) override;
};

std::optional<StepStatus> parseStatus(const std::string* word) {
  if (word && *word == "pending") return StepStatus::pending;
  if (word && *word == "in_progress") return StepStatus::inProgress;
  if (word && *word == "completed") return StepStatus::completed;
  return std::nullopt;
}

// The step, or what is wrong with it.
std::expected<PlanStep, std::string_view> readStep(const json::Value& item) {
  const auto wrong = [](std::string_view mistake) { return std::unexpected(mistake); };
  if (!item.object()) return wrong("must be an object with step and status");
  const json::Value* step = item.find("step");
  if (!step) return wrong("needs a \"step\" string");
  const std::string* text = step->string();
  if (!text || text::trim(*text).empty()) return wrong("needs a non-empty \"step\" string");
  if (text->size() > longestStep) return wrong("must be at most 400 bytes");
  const json::Value* status = item.find("status");
  if (!status) return wrong("needs a \"status\": pending, in_progress, or completed");
  const auto known = parseStatus(status->string());
  if (!known) return wrong("\"status\" must be pending, in_progress, or completed");
  return PlanStep{std::string(text::trim(*text)), *known};
}

void readSteps(tools::Arguments& arguments, PlanUpdate& plan) {
  const json::Value* list = arguments.find("plan");
  if (!list) return arguments.refuse("requires array field \"plan\"");
  const json::Array* items = list->array();
  if (!items) return arguments.refuseField("plan", "must be an array of {step, status}");
  if (items->empty()) return arguments.refuseField("plan", "must list at least one step");
  if (items->size() > mostSteps)
    return arguments.refuseField("plan", "must list at most 50 steps; group smaller ones");
  for (const json::Value& item : *items) {
    auto step = readStep(item);
    if (!step) return arguments.refuse(fmt::format("step {} {}", plan.steps.size() + 1, step.error()));
    plan.steps.push_back(std::move(*step));
  }
  const std::size_t running = plan.count(StepStatus::inProgress);
  if (running > 1)
    arguments.refuse(fmt::format("allows at most one step in_progress at a time; {} are", running));
}

Result<ToolOutput> PlanUpdate::run(ToolContext&) {
  constexpr std::string_view marks[] = {"[ ]", "[>]", "[x]"};
  const std::size_t done = count(StepStatus::completed);
  std::string text = fmt::format("Plan updated: {}/{} done\n", done, steps.size());
  if (!explanation.empty()) text += text::sanitized(explanation) + "\n";
  for (const PlanStep& step : steps)
    text += fmt::format("{} {}\n", marks[static_cast<std::size_t>(step.status)], text::sanitized(step.text));
  if (done == steps.size())
    text += "Every step is done.\n";
  else if (count(StepStatus::inProgress) == 0)
    text += "No step is in_progress; mark the one you start next.\n";
  return ToolOutput::success(std::move(text));
}

}  // namespace

ParsedCall parseUpdatePlan(ToolContext&, std::string_view text) {
  tools::Arguments arguments("update_plan", text);
  auto plan = std::make_unique<PlanUpdate>();
  if (const auto said = arguments.optionalText("explanation")) plan->explanation = text::trim(*said);
  if (plan->explanation.size() > longestExplanation)
    arguments.refuseField("explanation", "must be at most 2000 bytes");
  if (!arguments.refused()) readSteps(arguments, *plan);
  return arguments.answer(std::move(plan));
}

}  // namespace tarv::code_tools
