/*
 * Builds the log text of a copied session out of another session's log. copyRecords reads the
 * source forward, leaves out damaged lines and session_created records, renumbers the rest and
 * sums them up in a state. writeCopiedLog then puts a new first record before those lines and the
 * session's own records after them, numbering on from lastSeq.
 */
#include "engine/sessions/log_copy.h"

#include "engine/base/text/text.h"
#include "engine/sessions/line.h"
#include "engine/sessions/log_reader.h"

namespace tarv::sessions {
namespace {

Result<> addNumbered(std::string& lines, std::string_view line, std::uint64_t seq) {
  // The dereference relies on the reader having checked the line. The first "seq" found is the one
  // in the head, so with seq 7 a body that begins {"v":1,"seq":9,"ts":5 comes to begin
  // {"v":1,"seq":7,"ts":5.
  const std::string_view body = *verifyLineCrc(line);
  const std::size_t number = body.find("\"seq\":") + 6;
  const std::size_t start = lines.size();
  lines.append(body.substr(0, number)).append(std::to_string(seq));
  lines += body.substr(body.find(',', number));
  return appendLineCrc(lines, start);
}

}  // namespace

Result<CopiedRecords> copyRecords(const fs::File& log, const LoadedLog& source, const CopyEnd& end) {
  CopiedRecords copied;
  const std::uint64_t forkSeq = source.created.forkedFrom ? source.created.forkedFrom->seq : 0;
  LogReader reader(log, {1, 0}, source.end);
  reader.passOverDamage();
  while (const auto line = TRY(reader.next())) {
    const RecordHead& head = line->head;
    if (head.timeMs > end.timeMs) break;
    if (head.kindName == "session_created") continue;
    // A record that can't be parsed, or whose kind is unknown, adds nothing to the state, but its
    // line is still copied.
    const auto record = head.kind ? parseRecord(head) : fail(Error::UnsupportedVersion);
    const auto* start = record ? std::get_if<TurnStarted>(&*record) : nullptr;
    if (start && start->turn == end.turn) break;
    if (record) copied.state.apply(*record, line->position(), forkSeq);

    copied.lastMs = head.timeMs;
    // The first copied record gets 2, because 1 belongs to the new first record.
    const std::uint64_t seq = ++copied.lastSeq;
    if (record && std::holds_alternative<Snapshot>(*record))
      // It knows places in its own file: a mark without meaning takes its number.
      TRY(encodeRecord(copied.lines, head.version, seq, head.timeMs, Closed{}));
    else if (head.seq == seq)
      copied.lines += line->line;
    else
      TRY(addNumbered(copied.lines, line->line, seq));
  }
  return copied;
}

Result<std::string> writeCopiedLog(const CopiedRecords& copied, unsigned version, SessionCreated created,
                                   const std::vector<LogRecord>& own) {
  if (created.forkedFrom) created.forkedFrom->seq = copied.lastSeq;
  const std::uint64_t now = lineTime();
  std::string log;
  TRY(encodeRecord(log, version, 1, now, created));
  log += copied.lines;
  std::uint64_t seq = copied.lastSeq;
  for (const LogRecord& record : own) TRY(encodeRecord(log, version, ++seq, now, record));
  return log;
}

}  // namespace tarv::sessions
