// The characters' animations, drawn frame by frame into packs.
#pragma once

#include "src/ui/qt/qt.h"

namespace tarv::character {

struct Pack {
  std::string name;  // "fur-snow-idle"
  int frames = 0, fps = 0;
  int side = 288;  // px
};
std::vector<Pack> all_packs();

// Writes "{name}.pack" into the folder; false when that fails.
bool write_pack(const Pack& pack, ui::TextSystem& text, const std::string& folder);

}  // namespace tarv::character
