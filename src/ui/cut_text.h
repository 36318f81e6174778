// Texts that are too long for their place end in "…".
#pragma once

#include "src/ui/text_system.h"

namespace tarv::ui {

// The longest start of `text` that leaves room for "…". `full` is the text shaped whole.
Line cut_text(const ShapedLine& full, std::string_view text, const Font& font, std::span<const TextRun> runs,
              float width, TextSystem& system);

}  // namespace tarv::ui
