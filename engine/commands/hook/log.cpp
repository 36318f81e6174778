/*
 * Prints the latest lines of the hook run log, as JSON or as a table. showLog takes the lines of
 * the older and the current file, keeps the last request.limit of them, parses these and sets
 * aside the ones that lack the expected members. Both formatters dereference the members of an
 * entry without a test, so an entry must have passed isEntry before it reaches them. Lines in that
 * range that fail are counted and reported beside the entries.
 */
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/commands/hook/context.h"
#include "engine/hooks/hook_log.h"
#include "engine/terminal/table.h"

namespace tarv::hook_cli {
namespace {

using json::Value;

// The log's lines, oldest first, those of its older file before them.
Result<std::vector<std::string>> readLines(const std::string& path) {
  constexpr std::size_t mostBytes = 16u << 20;
  std::vector<std::string> lines;
  for (const std::string& name : {path + ".1", path}) {
    // A file that doesn't exist gives an empty optional and adds no lines, so a log without an
    // older file, or no log at all, is no error. Other read errors end the call.
    const auto text = TRY(fs::ifExists(fs::readFile(fs::here, name, {.limit = mostBytes})));
    std::string_view rest = text ? std::string_view(*text) : "";
    while (!rest.empty()) {
      const std::string_view line = text::next(rest, '\n');
      // The views point into this round's text, so the line is copied out before that text goes
      // away. Blank lines are left out here and count neither toward the limit nor as skipped.
      if (!line.empty()) lines.emplace_back(line);
    }
  }
  return lines;
}

// Holds when the ten members that asJson copies are there with the right type. A member that may
// be null must still be present. Further members are tolerated, but asJson doesn't pass them on.
bool isEntry(const Value& line) {
  const auto holds = [&line](std::string_view name, auto fits) {
    const Value* value = line.find(name);
    return value && fits(*value);
  };
  const auto isText = [](const Value& value) { return value.string() != nullptr; };
  const auto isTextOrNull = [](const Value& value) { return value.string() || value.isNull(); };
  const auto isNumber = [](const Value& value) { return value.integer().has_value(); };
  return holds("time_ms", isNumber) && holds("event", isText) && holds("match", isTextOrNull) &&
         holds("surface", isText) && holds("session_id", isTextOrNull) && holds("ran", isNumber) &&
         holds("decision", isText) && holds("decided_by", isTextOrNull) && holds("reason", isTextOrNull) &&
         holds("notices", isNumber);
}

std::string asJson(const std::string& path, const std::vector<Value>& entries, std::size_t skipped) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("kind", "hook_log").member("file", path).key("entries").beginArray();
  for (const Value& entry : entries) {
    out.beginObject();
    for (const char* name : {"time_ms", "event", "match", "surface", "session_id", "ran", "decision",
                             "decided_by", "reason", "notices"})
      out.member(name, *entry.find(name));
    out.endObject();
  }
  out.endArray().member("skipped_lines", static_cast<std::uint64_t>(skipped)).endObject();
  return text + '\n';
}

std::string timeOf(const Value& entry) {
  const std::int64_t ms = *entry.find("time_ms")->integer();
  // A negative time would wrap to a huge number in the unsigned cast, so it is turned away first
  // and shown as "unknown".
  const auto time = ms < 0 ? std::nullopt : time::localDateTimeFromMs(static_cast<std::uint64_t>(ms));
  return time ? fmt::format("{}-{:02}-{:02} {:02}:{:02}:{:02}", time->year, time->month, time->day,
                            time->hour, time->minute, time->second)
              : "unknown";
}

std::string asText(const Context& context, const std::string& path, const std::vector<Value>& entries,
                   std::size_t skipped) {
  std::string text;
  if (entries.empty()) {
    text = fmt::format("No hook has run yet.\nLog: {}\n", shownPath(context.set, path));
  } else {
    const auto cell = [](const Value& entry, const char* name) {
      const std::string* value = json::stringMember(entry, name);
      return value ? *value : std::string("-");
    };
    std::vector<terminal::Row> rows;
    for (const Value& entry : entries) {
      rows.push_back({timeOf(entry), cell(entry, "event"), cell(entry, "match"),
                      std::to_string(*entry.find("ran")->integer()), cell(entry, "decision"),
                      cell(entry, "decided_by")});
    }
    // The table is laid out as a whole so that its columns line up, then cut into lines again to
    // put a reason under its row. This counts on one heading line and one line for a row, in the
    // order of the entries.
    const std::string table =
        terminal::table({{"TIME"}, {"EVENT"}, {"MATCH"}, {"RAN"}, {"DECISION"}, {"BY"}}, rows);
    std::string_view lines = table;
    text = std::string(text::next(lines, '\n')) + '\n';
    for (const Value& entry : entries) {
      text += std::string(text::next(lines, '\n')) + '\n';
      if (const std::string* reason = json::stringMember(entry, "reason"))
        text += fmt::format("  reason: {}\n", text::sanitized(*reason));
    }
  }
  if (skipped > 0) text += fmt::format("{} line{} could not be read.\n", skipped, skipped == 1 ? "" : "s");
  return text;
}

}  // namespace

Result<int> showLog(const Context& context, const Request& request) {
  const std::string path = hooks::logPath(context.userHome);
  const auto lines = readLines(path);
  if (!lines) {
    return refuse(context, request, errorName(lines.error()),
                  fmt::format("could not read the run log: {}", errorName(lines.error())));
  }
  std::vector<Value> entries;
  // The limit counts lines, not entries: with 250 lines and a limit of 100, reading starts at 150.
  // The comparison keeps the unsigned subtraction from wrapping when the log is shorter.
  const std::size_t first = lines->size() > request.limit ? lines->size() - request.limit : 0;
  for (std::size_t at = first; at < lines->size(); ++at) {
    auto entry = json::parseObject((*lines)[at]);
    if (entry && isEntry(*entry)) entries.push_back(std::move(*entry));
  }
  // Counts failures within the range that was read: 100 lines that gave 97 entries make 3 skipped.
  // Older lines are not part of it.
  const std::size_t skipped = lines->size() - first - entries.size();
  TRY(context.out.write(request.json ? asJson(path, entries, skipped)
                                     : asText(context, path, entries, skipped)));
  return commands::succeeded;
}

}  // namespace tarv::hook_cli
