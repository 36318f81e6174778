/*
 * Holds decoded pictures by path, box and fit, and reads those that are lacking beside the main
 * thread. Painting calls find(), which gives what is there and queues a request; start_next()
 * hands due requests to the executor, and finish() comes back on the main thread to store the
 * picture, redraw the windows and start the next read. The maps and queues are touched in
 * main-thread work, so they need no lock; just the reader's work runs elsewhere.
 */
#include "src/ui/images.h"

#include "engine/base/files/files.h"
#include "src/ui/node.h"
#include "src/ui/window.h"

namespace tarv::ui {

namespace {
constexpr std::size_t most_bytes = 32 << 20;  // kept of pictures that don't show now
constexpr std::size_t most_files = 4096;      // whose sizes are remembered
constexpr std::size_t most_reading = 3;       // at a time
constexpr double settle_ms = 120;  // a picture that grows with its window is read once it stands still
}  // namespace

std::optional<PixelSize> ImageStore::size(const std::string& path) {
  const auto info = fs::statTarget(fs::here, path);
  // A path without a readable file counts as -1. A new entry starts at 0, so the first call
  // differs from it and looks at the head; later calls with the same time answer from memory.
  const std::int64_t changed = info && info->isFile() ? info->modifiedNs : -1;
  File& file = files_[path];
  if (file.changed != changed) {
    file.changed = changed;
    file.size = changed < 0 ? std::nullopt : app_.platform().images().size(path);
    file.is_broken = !file.size;
  }
  return file.size;
}

ImageStore::Found ImageStore::find(const std::string& path, Size box, Fit fit, const Window& window) {
  if (!files_.contains(path)) size(path);
  File& file = files_[path];
  if (file.is_broken) return {nullptr, true};
  Picture other;
  for (Version& version : file.versions) {
    version.used = ++clock_;
    if (version.box == box && version.fit == fit && version.changed == file.changed) return {version.picture};
    other = version.picture;
  }
  // One read for a path at a time. A second size is asked for again when finish() has the windows
  // redrawn.
  if (contains(reading_, path)) return {other};
  const auto asked = std::ranges::find_if(waiting_, [&](const Request& r) {
    return r.path == path && r.box == box && r.fit == fit && r.window == &window;
  });
  if (asked != waiting_.end()) {
    // The request is still wanted in this frame. Without the new number start_next() would drop it
    // as stale; its due time stays, so repainting doesn't put it off.
    asked->frame = window.frame();
    return {other};
  }
  const double wait = other ? settle_ms : 0;
  waiting_.push_back({path, box, fit, file.changed, &window, window.frame(), app_.now() + wait});
  app_.executor().after(wait, [this] { start_next(); });
  return {other};
}

void ImageStore::start_next() {
  // What its window has painted without since has scrolled away.
  std::erase_if(waiting_, [&](const Request& r) {
    // The window is looked up first, since the pointer may outlive the window and must not be
    // followed then.
    return !contains(app_.windows(), r.window) || r.window->frame() != r.frame;
  });
  while (reading_.size() < most_reading) {
    const auto due = std::ranges::find_if(waiting_, [&](const Request& r) { return r.due <= app_.now(); });
    if (due == waiting_.end()) return;
    Request next = std::move(*due);
    waiting_.erase(due);
    if (contains(reading_, next.path)) continue;
    reading_.push_back(next.path);
    app_.executor().in_background(
        [this, &executor = app_.executor(), &reader = app_.platform().images(), next = std::move(next)] {
          // The picture is read while the captures are made, thus still on the background thread;
          // the body runs on the main thread.
          executor.post([this, next, picture = reader.read(next.path, next.box, next.fit)]() mutable {
            finish(next, std::move(picture));
          });
        });
  }
}

void ImageStore::finish(const Request& request, Picture picture) {
  std::erase(reading_, request.path);
  File& file = files_[request.path];
  if (!picture) {
    // When the file has changed since the request, the failure says nothing about its new content,
    // which keeps its own try.
    if (file.changed == request.changed) file.is_broken = true;
  } else {
    std::erase_if(file.versions, [](const Version& old) { return old.picture.use_count() == 1; });
    // The newest clock value guards the picture in forget_unseen(), as no scene holds it yet.
    file.versions.push_back({request.box, request.fit, request.changed, std::move(picture), ++clock_});
    forget_unseen();
  }
  for (Window* window : app_.windows()) window->redraw();
  start_next();
}

std::size_t ImageStore::bytes() const {
  std::size_t out = 0;
  for (const auto& [path, file] : files_) {
    for (const Version& version : file.versions) out += version.picture->pixels.size() * 4;
  }
  return out;
}

// Whoever shows a picture holds it: the window's scene, for one.
void ImageStore::forget_unseen() {
  std::size_t kept = bytes();
  while (kept > most_bytes) {
    File* owner = nullptr;
    std::vector<Version>::iterator oldest;
    for (auto& [path, file] : files_) {
      for (auto at = file.versions.begin(); at != file.versions.end(); ++at) {
        // A use count above 1 means that someone outside the store holds the picture, so dropping
        // it here would free nothing.
        if (at->picture.use_count() > 1 || at->used == clock_ || (owner && at->used >= oldest->used))
          continue;
        owner = &file;
        oldest = at;
      }
    }
    // What is left is in use, so the total may stay above the limit.
    if (!owner) break;
    kept -= oldest->picture->pixels.size() * 4;
    owner->versions.erase(oldest);
  }
  if (files_.size() > most_files)
    std::erase_if(files_, [](const auto& f) { return f.second.versions.empty(); });
}

}  // namespace tarv::ui
