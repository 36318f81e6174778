/*
 * Runs each engine as a child process with a thread that serves it. Lines sent through the
 * EngineClient wait in an Outbox until a second thread writes them to the child, while serve
 * passes the child's output back and keeps the end of its error output. Closing the outbox, at
 * shutdown or when the last owner lets go of the engine, starts a time limit for the child. The
 * registry keeps the threads so that shutdown_engines can join them.
 */
#include "src/client/child.h"

#include <deque>
#include <list>

#include "engine/base/error_text.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "native/file.h"
#include "src/text/outcome.h"

namespace tarv {

namespace {

constexpr std::int64_t patience_ms = 1500;  // for an engine whose input has ended
constexpr std::size_t kept_errors = 4000;

// Lines on their way to the engine. Whoever sends never waits for it to read.
class Outbox {
 public:
  bool send(std::string line) {
    const std::lock_guard lock(mutex_);
    // Checked under the lock that closing takes, so no line is queued after write_to has found the
    // outbox empty and closed. True means queued, not written.
    if (closed_.cancelled()) return false;
    lines_.push_back(std::move(line) + "\n");
    ready_.notify_one();
    return true;
  }
  void close() {
    const std::lock_guard lock(mutex_);
    closed_.cancel();
    ready_.notify_one();
  }
  CancelToken closed() const { return closed_.token(); }

  // Writes until the outbox is closed and empty, or nobody reads any more.
  void write_to(native::Handle pipe) {
    std::unique_lock lock(mutex_);
    while (true) {
      ready_.wait(lock, [&] { return !lines_.empty() || closed_.cancelled(); });
      if (lines_.empty()) return;
      const std::string line = std::move(lines_.front());
      lines_.pop_front();
      // Unlocked while writing: a full pipe can block for long, and send must not wait for that.
      lock.unlock();
      const bool written = write_all(pipe, line);
      lock.lock();
      // Later sends now fail, and serve, which waits on this token, starts its deadline.
      if (!written) return closed_.cancel();
    }
  }

 private:
  static bool write_all(const native::Handle& pipe, std::string_view rest) {
    while (!rest.empty()) {
      const auto moved = native::write(pipe, rest);
      if (!moved) return false;
      rest.remove_prefix(*moved);
    }
    return true;
  }

  std::mutex mutex_;
  std::condition_variable ready_;
  std::deque<std::string> lines_;
  CancelSource closed_;
};

// Closes the outbox with the engine whose `write` holds this.
struct Sender {
  explicit Sender(std::shared_ptr<Outbox> box) : outbox(std::move(box)) {}
  ~Sender() { outbox->close(); }
  Sender(const Sender&) = delete;
  std::shared_ptr<Outbox> outbox;
};

std::string last_line(std::string_view text) {
  std::string_view last;
  while (!text.empty()) {
    const std::string_view line = text::next(text, '\n');
    if (!text::isBlank(line)) last = line;
  }
  return text::toValidUtf8(last);
}

// An unfinished last line stays in the text for the next read: of "ab", a line break and "cd", it
// hands over "ab" and leaves "cd".
void hand_over_lines(std::string& text, const std::weak_ptr<EngineClient>& engine) {
  std::size_t start = 0;
  for (std::size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1) {
    if (const Engine alive = engine.lock()) alive->receive(std::string_view(text).substr(start, end - start));
  }
  text.erase(0, start);
}

// Reads until the engine's output ends. Once its input has, it gets some time for that.
void serve(process::Child child, const std::weak_ptr<EngineClient>& engine, Outbox& outbox) {
  std::jthread writer([&, input = std::move(child.input())]() mutable { outbox.write_to(std::move(input)); });
  native::PipeSet pipes;
  pipes.add(std::move(child.output()));
  pipes.add(std::move(child.errorOutput()));
  std::int64_t deadline = 0;  // none yet
  while (!pipes.ended(0)) {
    using Event = native::PipeSet::Event;
    // The token stays cancelled and would end each further wait at once, so after the deadline is
    // set only the time counts.
    const Event event = deadline ? pipes.wait(std::max<std::int64_t>(0, deadline - clock::monotonicMs()))
                                 : pipes.wait(-1, outbox.closed());
    if (event == Event::timeout) break;
    if (event == Event::cancelled) deadline = clock::monotonicMs() + patience_ms;
    hand_over_lines(pipes.text(0), engine);
    std::string& errors = pipes.text(1);
    // Cut only past twice the size, so that not every read moves bytes: 8001 bytes become the last
    // 4000.
    if (errors.size() > 2 * kept_errors) errors.erase(0, errors.size() - kept_errors);
  }
  outbox.close();
  // With a deadline of 11500 and output that ends at 10400, 1100 ms remain. An engine that ended
  // its output unasked gets the full 1500.
  if (!child.waitFor(deadline ? std::max<std::int64_t>(0, deadline - clock::monotonicMs()) : patience_ms))
    child.terminate(true);
  pipes.wait(0);  // its last words
  if (const Engine alive = engine.lock()) alive->ended(last_line(pipes.text(1)));
}

struct Running {
  std::shared_ptr<Outbox> outbox;
  std::atomic<bool> done = false;
  // Declared last, so it is destroyed and joined first, while outbox and done still exist.
  std::jthread thread;
};
struct Registry {
  std::mutex mutex;
  std::list<Running> running;
};
Registry& registry() {
  static Registry all;
  return all;
}

}  // namespace

std::expected<Engine, std::string> spawn_engine_child(process::StartOptions command, EngineEvents events) {
  command.arguments.emplace_back("acp");
  command.folder = env::homeDir().value_or("");
  command.input = process::Stream::pipe;
  auto child = process::startChild(command);
  if (!child)
    return told(i18n::tr_args("Couldn't start a session: {error}", {{"error", reason_of(child.error())}}));
  const auto outbox = std::make_shared<Outbox>();
  auto engine =
      std::make_shared<EngineClient>([sender = std::make_shared<Sender>(outbox)](
                                         std::string line) { return sender->outbox->send(std::move(line)); },
                                     std::move(events));

  Registry& all = registry();
  const std::lock_guard lock(all.mutex);
  all.running.remove_if([](const Running& each) { return each.done.load(); });
  Running& running = all.running.emplace_back();
  running.outbox = outbox;
  // The thread holds the engine weakly. Otherwise it would keep alive the very write function
  // whose end closes the outbox.
  running.thread =
      std::jthread([&running, child = std::move(*child), weak = std::weak_ptr(engine)]() mutable {
        serve(std::move(child), weak, *running.outbox);
        running.done = true;
      });
  return engine;
}

void shutdown_engines() {
  Registry& all = registry();
  const std::lock_guard lock(all.mutex);
  // All are closed before the first join, so their time limits run side by side instead of adding
  // up.
  for (Running& each : all.running) each.outbox->close();
  all.running.clear();  // waits for their threads
}

}  // namespace tarv
