// The fonts that shaped glyphs refer to, shared by shaping and painting. For the files of this folder.
#pragma once

#include <QRawFont>

#include "src/ui/text_system.h"

namespace tarv::ui {

class Faces : public TextSystem {
 public:
  const QRawFont& face(std::uint32_t index) const { return faces_[index]; }

 protected:
  std::uint32_t index_of(const QRawFont& font);
  std::vector<QRawFont> faces_;
};

}  // namespace tarv::ui
