/*
 * Replays a parent's log to find work of subagents that has ended without the parent being told.
 * Session::owedReports hands the position kept in the journal to findOwedReports, which feeds the
 * parsed records to Search in log order. The position that comes back is kept for the next search,
 * so that settled parts of the log needn't be read again.
 */
#include "engine/sessions/owed_reports.h"

#include <algorithm>

#include "engine/sessions/log_reader.h"
#include "engine/sessions/raw_fields.h"
#include "engine/sessions/session.h"

namespace tarv::sessions {
namespace {

// Work is in open_ from its spawning to its end, and in owed_ from its end until a child_report
// item names it or other work replaces it. Both go by child and work id together.
class Search {
 public:
  void apply(const LogRecord& record) {
    if (const auto* spawned = std::get_if<ChildSpawned>(&record)) begin(*spawned);
    if (const auto* finished = std::get_if<ChildFinished>(&record)) end(*finished);
    if (const auto* item = std::get_if<Item>(&record); item && item->type == "child_report") told(item->data);
  }

  bool settled() const { return open_.empty() && owed_.empty(); }
  std::vector<OwedReport> take() { return std::move(owed_); }

 private:
  struct Open {
    std::string child;
    std::string workId;
    Sender sender = Sender::parent;
  };

  void begin(const ChildSpawned& spawned) {
    const auto data = spawned.data ? readSpawnData(*spawned.data, spawned.child) : std::nullopt;
    if (!data) return;
    if (data->work.replaces) forget(spawned.child, *data->work.replaces);
    if (data->report) open_.push_back({spawned.child, spawned.workId, data->work.sender});
  }

  void end(const ChildFinished& finished) {
    const auto open = std::ranges::find_if(open_, [&](const Open& each) {
      return each.child == finished.child && each.workId == finished.workId;
    });
    const bool awaited = open != open_.end();
    const Sender sender = awaited ? open->sender : Sender::parent;
    if (awaited) open_.erase(open);
    // An end whose spawning opened nothing here is read with Sender::parent and as not awaited;
    // the record decides with its own data whether a report is due.
    CloseRecord record = readCloseData(finished.data, finished.outcome, sender, awaited);
    if (!record.report.value_or(false)) return;
    // A second end of the same work takes the place of the first, so nothing is owed twice.
    forget(finished.child, finished.workId);
    owed_.push_back({finished.child, finished.workId, finished.outcome, std::move(record)});
  }

  void told(std::string_view data) {
    RawFields fields;
    if (!fields.splitObject(data)) return;
    const auto child = fields.requiredText("child"), work = fields.requiredText("work_id");
    if (child && work) forget(*child, *work);
  }

  void forget(std::string_view child, std::string_view work) {
    std::erase_if(owed_, [&](const OwedReport& each) { return each.child == child && each.workId == work; });
  }

  std::vector<Open> open_;
  std::vector<OwedReport> owed_;
};

}  // namespace

// A place that no longer fits the log costs a search from its beginning.
Result<std::vector<OwedReport>> Session::owedReports() {
  const SessionLogState state = journal_->state();
  std::vector<OwedReport> none;
  if (state.children.empty()) return none;
  const LogSource source = TRY(journal_->source());
  auto found = findOwedReports(source, state.reportsFrom);
  if (!found && state.reportsFrom) found = findOwedReports(source, std::nullopt);
  if (!found) return fail(found.error());
  journal_->setReportsFrom(found->from);
  return std::move(found->reports);
}

Result<OwedReports> findOwedReports(const LogSource& source, std::optional<LogPosition> from) {
  OwedReports found{.from = from};
  Search search;
  std::uint64_t ofAnother = 0;  // a fork begins with the records of its source
  LogReader log(source.log, from.value_or(LogPosition{1, 0}), source.end);
  while (const auto line = TRY(log.next())) {
    if (search.settled()) found.from = line->position();
    if (!line->head.kind) continue;
    const auto record = parseRecord(line->head);
    if (!record) continue;
    if (const auto* created = std::get_if<SessionCreated>(&*record); created && created->forkedFrom)
      ofAnother = created->forkedFrom->seq;
    // Work that the source of a fork spawned is not the fork's to hear of: with forkedFrom at 40,
    // record 41 is the first to be applied.
    if (line->head.seq > ofAnother) search.apply(*record);
  }
  found.reports = search.take();
  return found;
}

}  // namespace tarv::sessions
