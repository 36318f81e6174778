/*
 * Turns pack names into animation files. A name is a layer and a mood, such as fur-snow-idle:
 * all_packs lists the combinations, and write_pack splits the name again, asks pose_at for the
 * pose of each frame and has draw_layer paint the layer in it. A layer is a fur, an accessory
 * alone, or a named character, which is a fur with an accessory on top. The frames are saved as
 * images and joined behind a header.
 */
#include "assets/character/packs.h"

#include "assets/character/pen.h"
#include "engine/base/files/files.h"

namespace tarv::character {

namespace {

// The drawing's units, whatever the pack's pixels; the pen's ground point is chosen for this size.
constexpr float canvas = 288;
constexpr std::pair<std::string_view, std::uint32_t> furs[] = {
    {"fur-ink", 0x232A3A},  {"fur-blue", 0x2F7FD8},   {"fur-teal", 0x1D9F8C},   {"fur-mint", 0x9CC9B0},
    {"fur-lime", 0x9DBB35}, {"fur-gold", 0xD9A326},   {"fur-orange", 0xE0812C}, {"fur-red", 0xC42E55},
    {"fur-pink", 0xE58DB0}, {"fur-violet", 0x7060CF}, {"fur-cocoa", 0x7A4A2A},  {"fur-snow", 0xC9C5BF}};
// Characters with a name of their own, and what they wear.
constexpr std::array<std::string_view, 3> named[] = {{"tarv", "fur-ink", ""},
                                                     {"scout", "fur-orange", "goggles"},
                                                     {"maker", "fur-blue", "headphones"},
                                                     {"critic", "fur-snow", "glasses"},
                                                     {"tester", "fur-lime", "antenna"},
                                                     {"writer", "fur-red", "beret"},
                                                     {"keeper", "fur-violet", "cap"}};

// `t` runs from 0 to 1; the end meets the start.
Pose pose_at(std::string_view mood, float t) {
  // A sine with that many full turns over t. Whole numbers of turns make the loop close without a
  // jump.
  const auto wave = [&](float times, float shift = 0) { return std::sin((t * times + shift) * 6.2831853F); };
  Pose out;
  if (mood == "happy") {  // two jumps
    // The absolute value makes two arches from one turn, with peaks at t = 0.25 and 0.75. There
    // the lift is 18, the stretch 1.02 and the arms are up at -0.9; on the ground the body is
    // squashed to 0.94.
    const float jump = std::abs(wave(1));
    out.lift = 18 * jump;
    out.stretch = 0.94F + 0.08F * jump;
    out.left = out.right = 0.4F - 1.3F * jump;
    out.eyes = Eyes::happy;
  } else if (mood == "work") {
    out.stretch = 1 + 0.008F * wave(1);
    out.left = wave(3);
    out.right = -wave(3);
    // A blink: of 18 frames, 16 and 17 fall between the limits.
    out.eyes = t > 0.86F && t < 0.95F ? Eyes::closed : Eyes::down;
    out.works = true;
  } else {  // idle, wave
    out.stretch = 1 + 0.018F * wave(1);
    out.left = out.right = 1 + 0.08F * wave(1);
    if (t > 0.6F && t < 0.67F) out.eyes = Eyes::closed;
    if (mood == "wave") {
      // Goes from 0 to 1 in the first eighth and back in the last, so the wave begins and ends in
      // the idle pose. Of 48 frames, 6 to 42 have the arm fully up.
      const float up = std::clamp(std::min(t, 1 - t) * 8, 0.0F, 1.0F);
      out.right = out.right * (1 - up) + up * (-0.9F + 0.35F * wave(4));
      out.lean = -0.05F * up;
      // Replaces the blink set above, which falls while the arm is up.
      if (up >= 1) out.eyes = Eyes::happy;
    }
  }
  return out;
}

// A named character calls this again for its fur and then its accessory, which must come second to
// lie on top. A name found nowhere draws nothing.
void draw_layer(Pen& pen, std::string_view layer) {
  for (const auto& [name, color] : furs) {
    if (layer == name) return draw_body(pen, rgb(color));
  }
  for (const auto& [name, fur, accessory] : named) {
    if (layer != name) continue;
    draw_layer(pen, fur);
    return draw_layer(pen, accessory);
  }
  for (const Accessory& accessory : accessories()) {
    if (layer == accessory.name) accessory.draw(pen);
  }
}

}  // namespace

std::vector<Pack> all_packs() {
  std::vector<Pack> out = {{"tarv-idle", 36, 12, 576},  {"tarv-happy", 36, 24, 576},
                           {"tarv-wave", 48, 24, 576},  {"tarv-work", 18, 12},
                           {"tarv-idle-small", 36, 12}, {"tarv-happy-small", 36, 24},
                           {"tarv-wave-small", 48, 24}};
  // Furs and accessories get the same moods, frame counts and speeds, so that frame 5 of a hat
  // fits frame 5 of a fur.
  const auto add = [&](std::string_view layer, bool is_happy) {
    const std::string name(layer);
    out.push_back({name + "-idle", 24, 8});
    out.push_back({name + "-work", 18, 12});
    if (is_happy) out.push_back({name + "-happy", 18, 12});
  };
  for (const auto& character : named) {
    if (character[0] != "tarv") add(character[0], false);
  }
  for (const auto& fur : furs) add(fur.first, true);
  for (const Accessory& accessory : accessories()) add(accessory.name, true);
  return out;
}

bool write_pack(const Pack& pack, ui::TextSystem& text, const std::string& folder) {
  std::string_view layer = pack.name;
  // Must go before the split, or small would be taken for the mood.
  if (layer.ends_with("-small")) layer.remove_suffix(6);
  // The last dash, because layers have dashes too: fur-snow-idle gives fur-snow and idle.
  const std::size_t dash = layer.rfind('-');
  const std::string_view mood = layer.substr(dash + 1);
  layer = layer.substr(0, dash);

  ui::Surface surface(text, "");
  // A side of 576 gives a scale of 2.
  surface.resize({canvas, canvas}, static_cast<float>(pack.side) / canvas);
  const std::string path = folder + "/" + pack.name + ".pack", frame = path + ".webp";
  std::string head = "TSPR", images;
  const auto number = [&](std::size_t value, int size) {
    // Lowest byte first: 24 in two bytes is 24, 0.
    for (int i = 0; i < size; i++) head += static_cast<char>(value >> 8 * i);
  };
  number(static_cast<std::size_t>(pack.fps), 2);
  number(static_cast<std::size_t>(pack.frames), 2);
  // Dividing by the count keeps t below 1; a frame at 1 would repeat the first one.
  for (int i = 0; i < pack.frames; i++) {
    ui::Scene scene;
    scene.clear({canvas, canvas});
    ui::Painter painter(scene);
    Pen pen(painter, pose_at(mood, static_cast<float>(i) / static_cast<float>(pack.frames)));
    draw_layer(pen, layer);
    const ui::Rect all{0, 0, canvas, canvas};
    surface.paint(scene, {&all, 1}, true);
    if (!surface.save(frame)) return false;
    const auto image = fs::readFile(fs::here, frame);
    if (!image) return false;
    // Sizes gather in the head and images apart, so the file has all the sizes before the first
    // image.
    number(image->size(), 4);
    images += *image;
  }
  (void)fs::deleteFile(fs::here, frame);
  return fs::writeFile(fs::here, path, head + images).has_value();
}

}  // namespace tarv::character
