// The panel on the right.
#pragma once

#include "src/state/sidebar.h"
#include "src/store/folios.h"

namespace tarv::app {

struct PanelTab {
  enum class Kind : std::uint8_t { review, files, browser, ios, folios, tasks, memory, document };
  Kind kind = Kind::review;
  std::uint32_t document = 0;
  bool operator==(const PanelTab&) const = default;
};

struct RightPanelState {
  bool open = false;
  std::optional<Slide> slide;
  float width = 440;
  bool resizing = false;
  std::vector<PanelTab> tabs{PanelTab()};
  PanelTab tab;
  std::string preview_url;
  std::vector<Folio> folios;  // the open task's documents, the latest first
  std::string folio_set;      // whose they are
  std::optional<std::string> selected_folio;
  ui::Entity<ui::TextInput> preview_address, file_search;
};

}  // namespace tarv::app
