#include "src/tools/background_tasks.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/utf8.h"
#include "native/paths.h"
#include "src/ui/unicode.h"

namespace tarv::app_tools {
namespace {

constexpr std::size_t most_output = 24000, kept_output = 16000;

// The end of the text, begun with a whole character.
std::string_view tail(std::string_view text, std::size_t length) {
  if (text.size() <= length) return text;
  std::size_t from = text.size() - length;
  while (from < text.size() && utf8::isContinuation(text[from])) ++from;
  return text.substr(from);
}

std::string valid_text(std::string_view bytes) {
  std::string text;
  for (std::size_t at = 0; at < bytes.size();) {
    const auto [length, point] = utf8::decodeAt(bytes, at);
    utf8::append(text, point);
    at += length;
  }
  return text;
}

}  // namespace

struct BackgroundTasks::Task {
  Task(std::string id, std::string command, process::Child child)
      : id(std::move(id)),
        command(std::move(command)),
        child(std::move(child)),
        reader([this] { follow(); }) {}
  ~Task() {
    child.terminate(true);
    if (reader.joinable()) reader.join();
  }

  // Collects what the command writes, then how it ended.
  void follow() {
    native::PipeSet pipes;
    pipes.add(std::move(child.output()));
    pipes.add(std::move(child.errorOutput()));
    // What the command left running may hold the pipes open: its own end counts.
    constexpr std::int64_t look_again_ms = 250;
    for (bool open = true; open && !child.poll();) {
      open = pipes.wait(look_again_ms) != native::PipeSet::Event::end;
      take(pipes, false);
    }
    const process::ExitStatus status = child.wait();
    pipes.wait(0);
    take(pipes, true);
    std::lock_guard lock(mutex);
    exit_code = status.code();
    ended.notify_all();
  }

  // An unfinished character waits for its rest.
  void take(native::PipeSet& pipes, bool all) {
    std::lock_guard lock(mutex);
    for (const std::size_t pipe : {0, 1}) {
      std::string& bytes = pipes.text(pipe);
      const std::size_t whole = all ? bytes.size() : utf8::wholeLength(bytes);
      output += valid_text(std::string_view(bytes).substr(0, whole));
      bytes.erase(0, whole);
    }
    if (output.size() > most_output) output = std::string(tail(output, kept_output));
  }

  bool finished() {
    std::lock_guard lock(mutex);
    return exit_code.has_value();
  }

  // The members that all answers about a task share.
  void describe(json::JsonWriter& json, std::size_t output_length, std::optional<bool> timed_out = {}) {
    std::lock_guard lock(mutex);
    json.member("status", exit_code ? "finished" : "running");
    if (timed_out) json.member("timed_out", *timed_out);
    json.memberOrNull("exit_code", exit_code);
    json.member("elapsed_secs", (clock::monotonicMs() - started_ms) / 1000);
    if (output_length > 0) json.member("output", tail(output, output_length));
  }

  const std::string id, command;
  const std::int64_t started_ms = clock::monotonicMs();
  process::Child child;
  std::mutex mutex;
  std::condition_variable ended;
  std::string output;
  std::optional<int> exit_code;
  std::thread reader;
};

BackgroundTasks::~BackgroundTasks() = default;

std::string BackgroundTasks::handle(const json::Value& input, const std::string& folder,
                                    const CancelToken& cancel) {
  const std::string_view action = json::textMember(input, "action");
  if (action == "start") return start(input, folder);
  if (action != "status" && action != "wait" && action != "stop") return list();
  const std::string_view id = json::textMember(input, "task_id");
  const auto task = find(id);
  if (!task) return fmt::format("Unknown background task: {}", id);
  if (action == "wait") return wait(*task, input, cancel);
  std::string answer;
  json::JsonWriter json(answer);
  json.beginObject().member("task_id", task->id);
  if (action == "stop") {
    task->child.terminate(true);
    json.member("status", "stopped");
  } else {
    task->describe(json, 4000);
  }
  json.endObject();
  return answer;
}

std::string BackgroundTasks::start(const json::Value& input, const std::string& folder) {
  const std::string command(ui::trim_white_space(json::textMember(input, "command")));
  if (command.empty()) return "Provide a shell command to start in the background.";
  process::StartOptions options;
  options.arguments = {"/bin/sh", "-c", command};
  options.folder = paths::resolve({folder, json::textMember(input, "cwd")});
  auto child = process::startChild(options);
  if (!child) return fmt::format("Could not start background task: {}", errorMessage(child.error()));
  std::lock_guard lock(mutex_);
  forget_oldest();
  const auto task = std::make_shared<Task>(fmt::format("bg-{}", ++started_), command, std::move(*child));
  tasks_.push_back(task);
  std::string answer;
  json::JsonWriter(answer)
      .beginObject()
      .member("task_id", task->id)
      .member("status", "running")
      .member("command", command)
      .endObject();
  return answer;
}

std::string BackgroundTasks::wait(Task& task, const json::Value& input, const CancelToken& cancel) {
  constexpr std::uint64_t usual = 120, most = 600;
  const json::Value* given = input.find("timeout_secs");
  const std::uint64_t seconds =
      std::clamp<std::uint64_t>(given ? given->unsignedInteger().value_or(usual) : usual, 1, most);
  const std::int64_t deadline = clock::monotonicMs() + static_cast<std::int64_t>(seconds) * 1000;
  const auto is_over = [&] { return cancel.cancelled() || clock::monotonicMs() >= deadline; };
  {
    std::unique_lock lock(task.mutex);
    while (!task.exit_code && !is_over()) task.ended.wait_for(lock, std::chrono::milliseconds(200));
  }
  std::string answer;
  json::JsonWriter json(answer);
  json.beginObject().member("task_id", task.id);
  task.describe(json, 6000, !task.finished());
  json.endObject();
  return answer;
}

std::string BackgroundTasks::list() {
  std::lock_guard lock(mutex_);
  std::string answer;
  json::JsonWriter json(answer);
  json.beginObject().key("tasks").beginArray();
  for (const auto& task : tasks_) {
    json.beginObject().member("task_id", task->id).member("command", task->command);
    task->describe(json, 0);
    json.endObject();
  }
  json.endArray().endObject();
  return answer;
}

std::shared_ptr<BackgroundTasks::Task> BackgroundTasks::find(std::string_view id) {
  std::lock_guard lock(mutex_);
  const auto found = std::ranges::find(tasks_, id, &Task::id);
  return found == tasks_.end() ? nullptr : *found;
}

// The latest 31 finished ones stay.
void BackgroundTasks::forget_oldest() {
  constexpr std::int64_t most_finished = 31;
  auto finished = std::ranges::count_if(tasks_, [](const auto& task) { return task->finished(); });
  std::erase_if(tasks_, [&](const auto& task) {
    return finished > most_finished && task->finished() && finished-- > 0;
  });
}

}  // namespace tarv::app_tools
