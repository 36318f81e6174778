// Pictures and videos over the whole window.
#pragma once

#include "src/system/video.h"
#include "src/ui/task.h"

namespace tarv::app {

struct VideoPlayer {
  std::unique_ptr<video::Stream> stream;
  ui::Picture picture;  // the latest
  bool playing = true, ended = false;
  ui::Task<> clock;
  bool failed() const { return ended && !picture; }
};

struct MediaViewer {
  std::vector<std::string> paths;  // of pictures and videos; never empty
  std::size_t index = 0;
  double opened = 0;                       // ui::App::now()
  std::optional<VideoPlayer> player = {};  // while a video shows
  const std::string& path() const { return paths[index]; }
};

}  // namespace tarv::app
