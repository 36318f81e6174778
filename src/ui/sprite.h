// Animated characters, played from packs: "character/{layer}-{mood}.pack" among the assets.
#pragma once

#include "src/ui/element.h"

namespace tarv::sprite {

// The frames of one animation, each a WebP file, and the packs drawn over them.
struct Pack {
  struct Frame {
    std::size_t start = 0, length = 0;
  };
  std::vector<Frame> frames;
  std::vector<Pack> layers;
  std::string bytes;
  std::uint16_t fps = 0;
};

// "fur-snow+glasses-idle" is played from "fur-snow-idle" and "glasses-idle".
std::vector<std::string> layer_names(std::string_view key);
std::optional<Pack> parse_pack(std::string bytes);

// The animations in one folder of assets. Any thread may ask.
class Packs {
 public:
  explicit Packs(std::string assets) : assets_(std::move(assets)) {}
  bool has(std::string_view key) const;
  // None unless every layer is there and keeps the time of the first.
  std::shared_ptr<const Pack> load(std::string_view key) const;
  // Small characters have frames of their own.
  std::string pick_variant(float size, std::string key) const;

 private:
  std::string path(const std::string& layer) const;
  std::string assets_;
};

// One frame with its layers; none when a part of it can't be decoded.
ui::Picture frame_image(const Pack& pack, std::size_t index, ui::ImageReader& reader);

}  // namespace tarv::sprite

namespace tarv::ui {

struct Sprite : Element {
  struct Properties {
    std::string id;
    std::string key;  // "tarv-wave"
    float size = 0;
    std::string then;    // played from the first one's end on
    bool still = false;  // only the first frame
  };
  // Call it while a view renders.
  Sprite(Properties properties, Window& window);
};

}  // namespace tarv::ui
