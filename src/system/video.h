// Videos, as the program `ffmpeg` reads them: a still picture, or one picture after the other.
#pragma once

#include "src/ui/executor.h"
#include "src/ui/images.h"

namespace tarv::video {

// Looked for once. Without it no video shows.
const std::optional<std::string>& ffmpeg();

// The picture file of a video, kept in the home folder's `cache`. The first call for a video has it made
// beside the main thread, and `done` is called when it is there. Nothing until then, and where it can't be
// made. For the main thread.
std::optional<std::string> poster(const std::string& path, ui::Executor& executor,
                                  std::function<void()> done);

// A video that runs at 30 pictures a second while somebody takes them.
class Stream {
 public:
  static constexpr int width = 960, height = 540;
  explicit Stream(const std::string& path);

  struct Next {
    ui::Picture picture;  // null: none is ready
    bool ended = false;
  };
  Next next() const;

 private:
  struct Queue;
  std::shared_ptr<Queue> queue_;
  std::jthread reader_;
};

}  // namespace tarv::video
