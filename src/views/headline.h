// Large titles, with one word set apart by its letters.
#pragma once

#include "src/ui/element.h"

namespace tarv::views {

// The text in the font of the element around it. `size` is that font's; only English has such words.
ui::Element headline_text(const std::string& text, float size);

}  // namespace tarv::views
