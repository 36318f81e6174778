/*
 * Decides which tools the model hears of and runs the calls that come back. One table says for
 * each tool who answers it, through which function and under which preference, and the catalogue,
 * the lookup and the runner all read it. A started call gets its own thread, which passes the text
 * to the callback and then marks itself done, so that a later start can clear it away.
 */
#include "src/tools/desktop_tools.h"

#include "src/store/db.h"
#include "src/tools/definitions.h"
#include "src/tools/handlers.h"

namespace tarv::app_tools {
namespace {

struct Row {
  std::string_view name;
  AnsweredBy by = AnsweredBy::nobody;
  std::string (*answer)(const ToolCall& call) = nullptr;
  const char* preference = nullptr;  // false switches the tool off
};

// LATER: the tools without a function are neither offered nor answered. Those of the browser need a web
// engine.
constexpr Row rows[] = {
    {"todo", AnsweredBy::window},
    {"bg_task", AnsweredBy::here},
    {"browser_inspect"},
    {"browser_screenshot"},
    {"preview_audit"},
    {"font_pair_search"},
    {"motion_preset"},
    {"generate_icon_svg"},
    {"reference_search"},
    {"folio", AnsweredBy::here, folio_tool},
    {"memory_manage", AnsweredBy::here, memory_tool},
    {"media_generate"},
    {"document_create", AnsweredBy::here, document_tool},
    {"tides"},
    {"attention"},
    {"team_ask", AnsweredBy::here, team_tool, "agent_team"},
    {"crew_delegate", AnsweredBy::nobody, nullptr, "beta_crew"},
    {"computer_use", AnsweredBy::nobody, nullptr, "computer_use"},
};

const Row* find_row(std::string_view name) {
  const auto* row = std::ranges::find(rows, name, &Row::name);
  return row == std::end(rows) ? nullptr : row;
}

}  // namespace

bool is_offered(std::string_view name) {
  const Row* row = find_row(name);
  return row && row->by != AnsweredBy::nobody &&
         (!row->preference || db::preferences().flag(row->preference, true));
}

json::Value tool_catalogue() {
  json::Array tools;
  for (const Definition& definition : definitions()) {
    if (is_offered(definition.name)) tools.push_back(to_json(definition));
  }
  return tools;
}

AnsweredBy answered_by(std::string_view name) {
  const Row* row = find_row(name);
  return row ? row->by : AnsweredBy::nobody;
}

struct ToolRunner::Run {
  std::atomic<bool> done = false;
  // Declared after `done`, so it is destroyed and joined first, while the thread can still set the
  // flag.
  std::jthread thread;
};

ToolRunner::ToolRunner() = default;
// `runs_` is the last member and goes first: its threads are joined before `background_` and
// `mutex_`, which they may use, are gone.
ToolRunner::~ToolRunner() = default;

void ToolRunner::start(ToolCall call, std::function<void(std::string)> answer) {
  std::lock_guard lock(mutex_);
  // Erasing a run joins its thread, which has already given its answer, so the lock is not held
  // for a tool's work.
  std::erase_if(runs_, [](const auto& run) { return run->done.load(); });
  runs_.push_back(std::make_unique<Run>());
  Run& run = *runs_.back();
  // `run` stays valid when `runs_` grows, as the vector moves only the pointers.
  run.thread = std::jthread([this, &run, call = std::move(call), answer = std::move(answer)] {
    const Row* row = find_row(call.name);
    // bg_task goes by name, since a plain function pointer in the table could not reach
    // `background_`.
    answer(call.name == "bg_task" ? background_.handle(call.input, call.folder, call.cancel)
           : row && row->answer   ? row->answer(call)
                                  : "This tool is not available here.");
    run.done = true;
  });
}

}  // namespace tarv::app_tools
