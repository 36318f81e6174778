// The sidebar's search through what was said in all tasks.
#include "src/app/app.h"
#include "src/tasks/session_log.h"
#include "src/text/words.h"
#include "src/ui/unicode.h"

namespace tarv::app {

namespace {
// Each change of the query replaces the waiting task, so the logs are read only after a pause in
// typing.
constexpr double settle_ms = 300;
// "ab" finds nothing, while a single character of three bytes in UTF-8 is enough.
constexpr std::size_t shortest = 3;  // bytes
}  // namespace

void TarvApp::search_tasks(Cx& cx) {
  std::string query = words::folded(ui::trim_white_space(sidebar.search.read().content()));
  if (query.size() < shortest) query.clear();
  // Compared after folding and trimming, so an added space at the end neither clears the hits nor
  // starts another search.
  if (query == sidebar.query) return;
  sidebar.hits.clear();
  sidebar.query = query;
  task_search_ = {};  // a search for less is over
  if (query.empty()) return;
  task_search_ =
      ui::start_task(cx, [&app = cx.app(), weak = cx.weak(), query, reading = TurnCancel()]() -> ui::Task<> {
        co_await ui::wait_ms(app, settle_ms);
        const auto search = [query, cancel = reading.token()] {
          return threads::search_session_logs(query, cancel);
        };
        std::set<std::string> hits = co_await ui::run_in_background(app, search);
        weak.update(app, [&](TarvApp& self, Cx& cx) {
          self.sidebar.hits = std::move(hits);
          cx.notify();
        });
      });
}

}  // namespace tarv::app
