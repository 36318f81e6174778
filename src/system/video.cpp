/*
 * Gets pictures out of videos by running `ffmpeg` as a child process. A poster is one PNG in the
 * cache, made in the background and remembered in a map that is touched only by the caller's
 * thread and by work posted back to the executor. A stream has its own thread, which reads raw
 * pictures from the child's output into a short queue. The reader waits when the queue is full, so
 * the pace is set by whoever calls `next`.
 */
#include "src/system/video.h"

#include <fmt/format.h>

#include <deque>

#include "engine/base/files/home.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/process.h"

namespace tarv::video {

namespace {

constexpr std::int64_t poster_patience_ms = 8'000;
constexpr std::size_t most_waiting = 3;  // pictures

// Another one when the file changes.
std::string poster_path(const std::string& path) {
  const auto info = fs::statTarget(fs::here, path);
  // Size and time of change go into the hashed text, so a changed video gets another file name.
  const std::string seen = info ? fmt::format("{}/{}/{}", path, info->size, info->modifiedNs) : path;
  const std::string name = fmt::format("{:016x}.png", std::hash<std::string>()(seen));
  return resolveHomeFolder(env::homeDir().value_or(""), {"cache", "posters", name});
}

bool make_poster(const std::string& path, const std::string& to) {
  if (!ffmpeg() || !fs::makePathRecursive(paths::parent(to).value_or(""))) return false;
  // The first second is often black; shorter videos have only their start.
  for (const char* second : {"1", "0"}) {
    process::RunOptions options;
    // The `file:` in front keeps a colon in the path from being read as a protocol. The scale
    // never enlarges: 1920 × 1080 becomes 640 × 360, and -2 keeps the height even.
    options.arguments = {*ffmpeg(),
                         "-nostdin",
                         "-y",
                         "-v",
                         "error",
                         "-ss",
                         second,
                         "-i",
                         "file:" + path,
                         "-frames:v",
                         "1",
                         "-vf",
                         "scale='min(640,iw)':-2",
                         to};
    options.outputLimit = options.errorLimit = 1 << 16;
    options.timeoutMs = poster_patience_ms;
    const auto result = process::run(options);
    // When the start lies behind the end of the video, ffmpeg can succeed without writing a
    // picture, so the file has to be there too.
    if (result && result->succeeded() && fs::exists(fs::here, to)) return true;
  }
  return false;
}

}  // namespace

const std::optional<std::string>& ffmpeg() {
  static const std::optional<std::string> found =
      native::findProgram("ffmpeg", env::get("PATH").value_or("/usr/local/bin:/usr/bin"));
  return found;
}

std::optional<std::string> poster(const std::string& path, ui::Executor& executor,
                                  std::function<void()> done) {
  static std::map<std::string, std::optional<std::string>>
      known;  // without a file: being made, or impossible
  if (const auto found = known.find(path); found != known.end()) return found->second;
  const std::string file = poster_path(path);
  if (fs::exists(fs::here, file)) return known[path] = file;
  // Entered before the work starts, so that further calls don't start it again. If the making
  // fails this entry stays, and the video isn't tried again in this run.
  known[path] = std::nullopt;
  executor.in_background([path, file, &executor, done = std::move(done)] {
    if (!make_poster(path, file)) return;
    // The map has no lock, so the background work doesn't write to it but posts the change back.
    executor.post([path, file, done] {
      known[path] = file;
      done();
    });
  });
  return std::nullopt;
}

struct Stream::Queue {
  std::mutex mutex;
  // The `_any` variant can wait with a stop token, which wakes a reader stuck at a full queue when
  // the stream is closed.
  std::condition_variable_any room;
  std::deque<ui::Picture> pictures;
  bool ended = false;

  bool add(ui::Picture picture, const std::stop_token& stop) {
    std::unique_lock lock(mutex);
    // False only when a stop is asked for while there is no room; the picture is then dropped.
    if (!room.wait(lock, stop, [&] { return pictures.size() < most_waiting; })) return false;
    pictures.push_back(std::move(picture));
    return true;
  }
  void end() {
    const std::lock_guard lock(mutex);
    ended = true;
  }
};

namespace {

// Whole pictures only.
ui::Picture read_picture(const native::Handle& pipe, const std::stop_token& stop) {
  constexpr std::int64_t look_up_ms = 100;  // whether the user has closed the video
  auto picture = std::make_shared<ui::RenderImage>();
  picture->width = Stream::width;
  picture->height = Stream::height;
  picture->pixels.resize(static_cast<std::size_t>(Stream::width) * Stream::height);
  std::span<char> rest(reinterpret_cast<char*>(picture->pixels.data()),
                       picture->pixels.size() * sizeof(std::uint32_t));
  while (!rest.empty()) {
    if (stop.stop_requested()) return nullptr;
    // Waits in short turns, because a child that sends nothing would otherwise keep the thread
    // from seeing the stop.
    if (!native::waitReadable(pipe, look_up_ms)) continue;
    const auto read = native::readSome(pipe, rest);
    // The output ended or failed; a picture begun but not filled is thrown away.
    if (!read || *read == 0) return nullptr;
    rest = rest.subspan(*read);
  }
  return picture;
}

}  // namespace

Stream::Stream(const std::string& path) : queue_(std::make_shared<Queue>()) {
  // The thread has its own share of the queue and a copy of the path, and so doesn't depend on the
  // Stream object's address.
  reader_ = std::jthread([queue = queue_, path](const std::stop_token& stop) {
    // Fits the video into the frame and fills the rest with black: a square one becomes 540 × 540
    // with 210 columns on either side.
    const std::string fit = fmt::format(
        "fps=30,scale={0}:{1}:force_original_aspect_ratio=decrease,pad={0}:{1}:(ow-iw)/2:(oh-ih)/"
        "2:color=black",
        width, height);
    auto child = process::startChild(
        {.arguments = {ffmpeg().value_or("ffmpeg"), "-v", "error", "-nostdin", "-i", "file:" + path, "-an",
                       "-vf", fit, "-f", "rawvideo", "-pix_fmt", "bgra", "-"},
         .errorOutput = process::Stream::ignore});
    while (child && !stop.stop_requested()) {
      ui::Picture picture = read_picture(child->output(), stop);
      if (!picture || !queue->add(std::move(picture), stop)) break;
    }
    // Reached on every way out of the loop, also when the child couldn't be started, so that a
    // viewer doesn't wait forever.
    queue->end();
  });
}

Stream::Next Stream::next() const {
  const std::lock_guard lock(queue_->mutex);
  // The end is reported only once the queue is empty, so the last pictures are still shown.
  if (queue_->pictures.empty()) return {nullptr, queue_->ended};
  Next out{std::move(queue_->pictures.front())};
  queue_->pictures.pop_front();
  queue_->room.notify_one();
  return out;
}

}  // namespace tarv::video
