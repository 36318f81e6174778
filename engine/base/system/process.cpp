/*
 * Starts outside programs, records in a process-wide table who owns each, and ends them with what
 * they started. A start reserves a place, spawns, then files the pid under its owner; letting go
 * of a Child kills a program that still runs, waits for it, takes its pid out of the table and
 * only then reaps it. run() adds pipes and one deadline on top and leaves the killing to Child's
 * destructor. The table's mutex is not recursive, so code that holds it must not call a function
 * that takes it.
 */
#include "engine/base/system/process.h"

#include "engine/base/secret_string.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/system_error.h"
#include "native/job.h"
#include "native/paths.h"

namespace tarv::process {

namespace {

constexpr std::size_t maxChildren = 512;
constexpr std::int64_t unkillableMs = 3000;

// The children that run now and whose they are.
struct Table {
  std::mutex mutex;
  std::map<int, std::uint32_t> owners;
  std::set<int> ended;  // whose sessions were not seen empty yet
  // Reserved places that have no pid yet. They count towards the limit: with 510 running and 2
  // starting, the next start is refused.
  std::size_t starting = 0;
  bool closed = false;
};

Table& table() {
  static Table children;
  return children;
}

// A place in the table for a child that is being started.
class Place {
 public:
  static Result<Place> reserve() {
    std::lock_guard guard(table().mutex);
    if (table().closed) return fail(Error::Canceled);
    if (table().owners.size() + table().starting >= maxChildren) return fail(Error::TooManyChildren);
    ++table().starting;
    return Place();
  }
  Place(Place&& other) noexcept : held_(std::exchange(other.held_, false)) {}
  ~Place() {
    if (!held_) return;
    std::lock_guard guard(table().mutex);
    --table().starting;
  }

  // False when the engine began to exit meanwhile.
  bool fill(int pid, std::uint32_t owner) {
    // Filing and the look at `closed` share one lock: either the pid is in the table when
    // terminateAll walks it, or the starter learns here that it must end the child itself.
    std::lock_guard guard(table().mutex);
    table().owners[pid] = owner;
    return !table().closed;
  }

 private:
  Place() = default;
  bool held_ = true;
};

// The variables through which a running command calls back into the engine are for that command alone.
void dropCallSocket(std::optional<env::Map>& variables) {
  // A variable goes only when its value equals the engine's own; a value set for this child
  // differs and stays. An absent map means inheritance, so it first becomes a full copy that
  // something can be taken out of.
  constexpr std::string_view names[] = {"TARV_MCP_CALL_SOCKET", "TARV_MCP_CALL_TOKEN"};
  for (auto name : names) {
    auto ours = env::get(name);
    if (!ours) continue;
    bool inherited = !variables;
    if (inherited) variables = env::all();
    auto found = variables->find(name);
    if (found != variables->end() && found->second == *ours) variables->erase(found);
  }
}

std::vector<std::string> asTexts(const env::Map& variables) {
  std::vector<std::string> texts;
  for (auto& [name, value] : variables) texts.push_back(name + '=' + value);
  return texts;
}

Result<std::string> programPath(std::string_view name, const std::optional<env::Map>& variables) {
  if (name.contains('/')) return std::string(name);
  // The child's own PATH wins, then the engine's, then a fixed list. A given environment without
  // PATH falls back to the engine's.
  std::string_view path = env::get("PATH").value_or("/usr/local/bin:/usr/bin:/bin");
  if (variables) {
    if (auto given = variables->find("PATH"); given != variables->end()) path = given->second;
  }
  auto found = native::findProgram(name, path);
  if (!found) return fail(Error::FileNotFound);
  return std::move(*found);
}

}  // namespace

Result<Child> startChild(const StartOptions& options) {
  if (options.arguments.empty()) return fail(Error::FileNotFound);
  for (const std::string& argument : options.arguments) {
    if (argument.contains('\0')) return fail(Error::EmbeddedNul);  // it would end there
  }
  auto variables = options.environment;
  dropCallSocket(variables);
  native::SpawnOptions spawn{
      .program = TRY(programPath(options.arguments.front(), variables)),
      .arguments = options.arguments,
      .folder = options.folder,
      .input = options.input,
      .inputFrom = options.inputFrom,
      .output = options.output,
      .errorOutput = options.errorOutput,
  };
  if (variables) spawn.environment = asTexts(*variables);

  // Leaving the function on any path gives the reservation back, also when the spawn fails.
  Place place = TRY(Place::reserve());
  native::startKeeper();
  Child child(TRY(fromSystem(native::spawn(spawn))));
  native::keepChild(child.pid());
  if (!place.fill(child.pid(), options.owner)) child.terminate(true);
  return child;
}

Child& Child::operator=(Child&& other) noexcept {
  if (this != &other) {
    release();
    child_ = std::move(other.child_);
  }
  return *this;
}

std::optional<ExitStatus> Child::waitFor(std::int64_t milliseconds, const CancelToken& cancel) const {
  // The outcome of the wait is not looked at: poll() decides, and gives nothing while the program
  // still runs.
  native::waitReadable(child_.ended, milliseconds, cancel);
  return poll();
}

void Child::release() {
  if (!child_.ended) return;  // moved away
  if (!poll()) terminate(true);
  // One that runs as another user, as with sudo, ends when it likes.
  const bool gone = waitFor(unkillableMs).has_value();
  child_.ended.close();
  // Everyone forgets the number before it is given back.
  native::releaseChild(pid());
  {
    std::lock_guard guard(table().mutex);
    // The pid has to leave `owners` before reap(): afterwards the system may give it to a new
    // process, which terminateWhere would then kill.
    table().owners.erase(pid());
    table().ended.insert(pid());
  }
  if (gone) child_.reap();
}

namespace {

template <class Chosen>
void terminateWhere(Chosen chosen) {
  // Held through the kills, so release() can't take out and reap a pid between the lookup and the
  // signal.
  std::lock_guard guard(table().mutex);
  for (auto& [pid, owner] : table().owners) {
    if (chosen(owner)) native::killTree(pid, true);
  }
}

}  // namespace

bool leavesRunning() {
  std::lock_guard guard(table().mutex);
  native::dropEmptySessions(table().ended);
  return !table().ended.empty();
}

void terminateOwned(std::uint32_t owner) {
  terminateWhere([&](std::uint32_t whose) { return whose == owner; });
}

void terminateAll() {
  {
    // Closing has a lock of its own, as terminateWhere locks again. A child filed after that walk
    // finds `closed` set and is ended by startChild.
    std::lock_guard guard(table().mutex);
    table().closed = true;
  }
  terminateWhere([](std::uint32_t) { return true; });
}

Result<ProcessResult> run(const RunOptions& options) {
  std::int64_t end = clock::monotonicMs() + options.timeoutMs;
  auto left = [&] {
    // Below zero means no limit, so time that has run out must give 0: with a timeout of 50 and 70
    // ms gone, 0 and not -20.
    return options.timeoutMs < 0 ? -1 : std::max<std::int64_t>(end - clock::monotonicMs(), 0);
  };

  StartOptions start = options;
  start.output = start.errorOutput = Stream::pipe;
  if (!options.inputText.empty()) start.input = Stream::pipe;
  Child child = TRY(startChild(start));

  native::PipeSet pipes;
  pipes.add(std::move(child.output()), options.secret ? options.outputLimit : 0);
  pipes.add(std::move(child.errorOutput()), options.secret ? options.errorLimit : 0);
  if (child.input()) pipes.feed(std::move(child.input()), options.inputText);

  // Failures come back through one place, so that secret outputs are wiped before the return
  // whichever step failed.
  auto collect = [&]() -> Result<ExitStatus> {
    using Event = native::PipeSet::Event;
    for (Event event; (event = pipes.wait(left(), options.cancel)) != Event::end;) {
      if (event == Event::cancelled) return fail(Error::Cancelled);
      if (event == Event::timeout) return fail(Error::Timeout);
      if (pipes.text(0).size() > options.outputLimit) return fail(Error::StreamTooLong);
      // Warnings are no reason to lose what was printed.
      if (std::string& errors = pipes.text(1); errors.size() > options.errorLimit)
        errors.resize(options.errorLimit);
    }
    for (std::size_t pipe : {0, 1}) {
      if (auto error = pipes.error(pipe)) return fail(errorFromSystem(*error));
    }
    // A program can close its outputs and run on, so the end of the pipes is not its end. What is
    // left of the same timeout applies.
    if (auto status = child.waitFor(left(), options.cancel)) return *status;
    return fail(options.cancel.cancelled() ? Error::Cancelled : Error::Timeout);
  };
  auto status = collect();
  if (!status) {
    if (options.secret) {
      SecretString::wipe(pipes.text(0));
      SecretString::wipe(pipes.text(1));
    }
    return fail(status.error());
  }
  return ProcessResult{std::move(pipes.text(0)), std::move(pipes.text(1)), *status};
}

}  // namespace tarv::process
