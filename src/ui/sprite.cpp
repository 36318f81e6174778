#include "src/ui/sprite.h"

#include "engine/base/files/files.h"
#include "src/ui/node.h"
#include "src/ui/painter.h"
#include "src/ui/raster.h"
#include "src/ui/task.h"
#include "src/ui/window.h"

namespace tarv::sprite {

std::vector<std::string> layer_names(std::string_view key) {
  const std::size_t dash = key.rfind('-');
  if (dash == key.npos || !key.substr(0, dash).contains('+')) return {std::string(key)};
  const std::string mood(key.substr(dash));
  std::vector<std::string> out;
  for (std::size_t start = 0; start <= dash;) {
    const std::size_t end = std::min(key.find('+', start), dash);
    out.push_back(std::string(key.substr(start, end - start)) + mood);
    start = end + 1;
  }
  return out;
}

std::optional<Pack> parse_pack(std::string bytes) {
  const auto number = [&](std::size_t at, int size) {
    std::uint32_t out = 0;
    for (int i = size; i-- > 0;)
      out = out << 8 | static_cast<std::uint8_t>(bytes[at + static_cast<std::size_t>(i)]);
    return out;
  };
  if (bytes.size() < 8 || !bytes.starts_with("TSPR")) return std::nullopt;
  Pack out;
  out.fps = static_cast<std::uint16_t>(number(4, 2));
  const std::size_t count = number(6, 2);
  std::size_t start = 8 + 4 * count;
  if (out.fps == 0 || count == 0 || start > bytes.size()) return std::nullopt;
  for (std::size_t i = 0; i < count; i++) {
    const std::size_t length = number(8 + 4 * i, 4);
    if (length > bytes.size() - start) return std::nullopt;
    out.frames.push_back({start, length});
    start += length;
  }
  out.bytes = std::move(bytes);
  return out;
}

// A look is a text that the user's data holds: it names nothing but packs.
std::string Packs::path(const std::string& layer) const {
  return layer.contains('/') ? "" : assets_ + "/character/" + layer + ".pack";
}

bool Packs::has(std::string_view key) const {
  return std::ranges::all_of(layer_names(key),
                             [&](const std::string& layer) { return fs::exists(fs::here, path(layer)); });
}

std::shared_ptr<const Pack> Packs::load(std::string_view key) const {
  std::optional<Pack> base;
  for (const std::string& layer : layer_names(key)) {
    auto bytes = fs::readFile(fs::here, path(layer));
    auto pack = bytes ? parse_pack(std::move(*bytes)) : std::nullopt;
    if (!pack) return nullptr;
    if (!base) {
      base = std::move(pack);
    } else if (pack->fps == base->fps && pack->frames.size() == base->frames.size()) {
      base->layers.push_back(std::move(*pack));
    } else {
      return nullptr;
    }
  }
  return std::make_shared<const Pack>(std::move(*base));
}

std::string Packs::pick_variant(float size, std::string key) const {
  return size <= 170 && has(key + "-small") ? key + "-small" : key;
}

ui::Picture frame_image(const Pack& pack, std::size_t index, ui::ImageReader& reader) {
  if (index >= pack.frames.size()) return nullptr;
  const auto [start, length] = pack.frames[index];
  const ui::Picture base = reader.decode(std::string_view(pack.bytes).substr(start, length));
  if (!base || pack.layers.empty()) return base;
  auto out = std::make_shared<ui::RenderImage>(*base);
  const auto [width, height, pixels] = *base;
  const ui::RoundRect all({0, 0, static_cast<float>(width), static_cast<float>(height)}, {});
  for (const Pack& layer : pack.layers) {
    const ui::Picture over = frame_image(layer, index, reader);
    if (!over) return nullptr;
    if (over->width != width || over->height != height) continue;
    ui::draw_image({out->pixels.data(), width, height}, {{0, 0, width, height}, {}}, *over, 0, 0, 1, all);
  }
  return out;
}

}  // namespace tarv::sprite

namespace tarv::ui {

namespace {

constexpr double look_again_ms = 400;  // whether an inactive window is active again

struct Playing {
  Task<> task;
  std::string key;
  int pixels = 0;  // of a side
  Picture frame;
};

struct Player {
  App& app;
  Window* window;
  WeakEntity<Playing> sprite;
  sprite::Packs packs;
  std::string key, then;
  bool still;

  bool is_shown() const { return contains(app.windows(), window) && sprite.lock(); }
  // Nothing here may keep the sprite: it owns this task.
  int side() const {
    const auto self = sprite.lock();
    return self ? self->read().pixels : 1;
  }

  // False when nobody looks any more. The window paints anew, but no view renders.
  bool show(Picture picture) const {
    const auto self = sprite.lock();
    if (!self || !is_shown()) return false;
    if (!picture) return true;
    self->update(app, [&](Playing& playing, Context<Playing>&) { playing.frame = std::move(picture); });
    window->redraw();
    return true;
  }

  Task<> operator()() {
    while (true) {
      const auto load = [this_packs = packs, name = key] { return this_packs.load(name); };
      const auto pack = co_await run_in_background(app, load);
      if (!pack) co_return;
      const double interval = std::floor(1e6 / pack->fps) / 1000;
      for (std::size_t i = 0;; i++) {
        if (i == pack->frames.size()) {
          if (!then.empty()) break;
          i = 0;
        }
        const double due = app.now() + interval;
        const auto decode = [&reader = app.platform().images(), pack, i, side = side()] {
          const Picture frame = sprite::frame_image(*pack, i, reader);
          return frame ? std::make_shared<const RenderImage>(resized(*frame, side, side)) : nullptr;
        };
        Picture picture = co_await run_in_background(app, decode);
        if (!show(std::move(picture)) || still) co_return;
        co_await wait_ms(app, due - app.now());
        while (is_shown() && !window->platform().is_active()) co_await wait_ms(app, look_again_ms);
        if (!is_shown()) co_return;
      }
      key = std::exchange(then, "");
    }
  }
};

}  // namespace

Sprite::Sprite(Properties p, Window& window) {
  App& app = window.app();
  const sprite::Packs packs(app.platform().assets());
  const std::string key = packs.pick_variant(p.size, p.key);
  const auto playing =
      window.element_state<Playing>("sprite-" + p.id, [](Context<Playing>&) { return Playing(); });
  playing.update(app, [&](Playing& self, Context<Playing>&) {
    self.pixels = static_cast<int>(std::lround(p.size * window.platform().scale()));
    if (self.key == key) return;
    self.key = key;
    const std::string then = p.then.empty() ? "" : packs.pick_variant(p.size, p.then);
    self.task =
        start_task(app, Player{app, &window, playing, packs, key, then, p.still || app.reduced_motion});
  });
  node().id = p.id;
  size(p.size).fixed().child(Canvas({}, [playing](Rect bounds, Painter& painter, Window&) {
                               painter.image(playing.read().frame, bounds);
                             }).full_size());
}

}  // namespace tarv::ui
