/*
 * Writes diagnostic lines to a file, to standard error or to both, filtered by scope. configure()
 * sets up one shared state under a lock and then raises the atomic flag that callers test first,
 * so a switched-off log takes no lock. Plain traces and events both end in writeRecord(), which
 * checks the scope, adds time and scope, escapes the text to one ASCII line and writes it under
 * the lock.
 */
#include "engine/base/system/trace.h"

#include <fmt/format.h>

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/output.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::log {

// Initialized at compile time, so code that traces while other globals are still being constructed
// reads a proper false.
constinit std::atomic<bool> detail::active = false;

namespace {

constexpr std::uint64_t maxFileSize = 2u << 20;
constexpr std::size_t maxLineLength = 65534;

struct State {
  std::mutex lock;
  bool configured = false;
  bool toStandardError = false;
  fs::File file;
  std::string path;    // of the file
  std::string scopes;  // empty: all
};

// Never destroyed: threads may trace until the process ends.
State& state() {
  static State& state = *new State;
  return state;
}

Result<fs::File> openLog(std::string_view path) {
  // Without a slash rfind() gives npos, and adding 1 wraps to 0: the folder is empty and nothing
  // has to be made.
  std::string_view folder = path.substr(0, path.rfind('/') + 1);
  if (!folder.empty()) TRY(fs::makePathRecursive(folder));
  fs::OpenOptions options{.access = native::Access::append, .create = native::Create::ifMissing};
  options.followLinks = false;
  options.mode = 0600;
  auto opened = fs::open(fs::here, path, options);
  if (!opened && opened.error() == Error::IsDir) return fail(Error::DurablePathUnsafe);
  fs::File file = TRY(std::move(opened));
  fs::FileInfo info = TRY(fs::statFile(file));
  if (!info.isFile()) return fail(Error::DurablePathUnsafe);
  // The size is looked at only on opening. A file of 2,097,152 bytes is appended to; one more byte
  // and it moves to `.1`.
  if (info.size <= maxFileSize) return file;
  // The old lines may be the ones that somebody is looking for.
  TRY(fs::renameEntry(fs::here, path, fs::here, std::string(path) + ".1"));
  return fs::open(fs::here, path, options);
}

// One line of printable ASCII.
std::string printable(std::string_view text) {
  std::string line;
  line.reserve(text.size() + 1);
  for (char c : text) {
    bool plain = c >= 32 && c < 127;
    // Counts the room for this character, 4 when escaped as in `\x0a`, and for the line break. The
    // check comes before the append, so a long line is cut between characters and an escape is not
    // split.
    if (line.size() + (plain ? 1 : 4) + 1 >= maxLineLength) {
      line += "...";
      break;
    }
    if (plain) {
      line += c;
    } else {
      text::writeByteEscape(line, c);
    }
  }
  return line += '\n';
}

void writeRecord(std::string_view scope, std::string_view text) {
  // Takes and frees the lock itself, so it has to come before the guard below.
  if (!scopeEnabled(scope)) return;
  std::string line = printable(fmt::format("{} [{}] {}", clock::nowMs(), scope, text));
  State& log = state();
  std::lock_guard guard(log.lock);
  if (log.toStandardError) (void)output::standardError().write(line);
  if (log.file) (void)fs::writeAll(log.file, line);
}

}  // namespace

void detail::write(std::string_view scope, fmt::string_view format, fmt::format_args arguments) {
  writeRecord(scope, fmt::vformat(format, arguments));
}

void detail::writeEvent(const EventContext& context, std::string_view scope, std::string_view event,
                        fmt::string_view format, fmt::format_args arguments) {
  std::string text = fmt::format("event={}", event);
  auto add = [&](std::string_view name, std::uint64_t id) {
    if (id != 0) fmt::format_to(std::back_inserter(text), " {}={}", name, id);
  };
  add("turn_id", context.turn);
  add("step_id", context.step);
  add("subagent_id", context.subagent);
  if (format.size() > 0) {
    text += ' ';
    fmt::vformat_to(std::back_inserter(text), format, arguments);
  }
  writeRecord(scope, text);
}

bool scopeEnabled(std::string_view scope) {
  if (!enabled()) return false;
  State& log = state();
  std::lock_guard guard(log.lock);
  if (log.scopes.empty()) return true;
  // next() shortens `rest` by one item each time. " session, mcp ,," gives "session", "mcp" and
  // blanks, which are skipped. The comparison respects case, so "Session" does not match.
  std::string_view rest = log.scopes;
  while (!rest.empty()) {
    std::string_view item = text::trim(text::next(rest, ','));
    if (!item.empty() && item == scope) return true;
  }
  return false;
}

void initFromEnvironment(std::string_view baseFolder) {
  std::optional<std::string> path;
  if (auto given = env::get("TARV_TRACE_LOG")) {
    path = text::trim(*given);
    // Set but blank, this variable turns off all that the environment could switch on, TARV_TRACE
    // and TARV_TRACE_STDERR included.
    if (path->empty()) return;
    if (!path->starts_with('/')) path = std::string(baseFolder) + '/' + *path;
  } else if (env::isTruthy(env::get("TARV_TRACE"))) {
    auto home = env::homeDir();
    if (home) (void)HomeDir::open(*home, HomeDir::Access::own);  // a first run makes it, and makes it private
    path = home ? resolveHomeFolder(*home, {"logs", "trace.log"})
                : fmt::format("/tmp/tarv-trace-{}.log", clock::nowMs());
  }
  bool toStandardError = env::isTruthy(env::get("TARV_TRACE_STDERR"));
  if (path || toStandardError) configure(path, env::get("TARV_TRACE_SCOPES"), toStandardError);
}

void configure(std::optional<std::string_view> path, std::optional<std::string_view> scopes,
               bool toStandardError) {
  State& log = state();
  Error problem = Error::None;
  {
    std::lock_guard guard(log.lock);
    // Marked even if the file then can't be opened, so another attempt needs reset() first.
    if (std::exchange(log.configured, true)) return;
    log.toStandardError = toStandardError;
    log.scopes = text::trim(scopes.value_or(""));
    if (path) {
      if (auto file = openLog(*path)) {
        log.file = std::move(*file);
        log.path = *path;
      } else {
        problem = file.error();
      }
    }
    detail::active = log.file || toStandardError;
  }
  // trace() takes the same lock, so this waits until the block above has freed it. The line is
  // seen only with standard error on, as the log is otherwise inactive after a failed opening.
  if (problem != Error::None) trace("trace", "the trace log could not be opened: {}", errorName(problem));
}

void reset() {
  State& log = state();
  std::lock_guard guard(log.lock);
  detail::active = false;
  log.configured = false;
  log.toStandardError = false;
  log.file.close();
  log.path.clear();
  log.scopes.clear();
}

std::string filePath() {
  State& log = state();
  std::lock_guard guard(log.lock);
  return log.path;
}

}  // namespace tarv::log
