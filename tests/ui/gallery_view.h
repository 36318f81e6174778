// Every widget of the toolkit on one page.
#pragma once

#include "src/ui/smooth_scroll.h"
#include "src/ui/text_input.h"

namespace tarv::ui::gallery {

// A titled group of what a page shows.
Element card(const char* title, const App& app);

class Gallery {
 public:
  static Entity<Gallery> create(App& app);
  Element render(Window& window, Context<Gallery>& cx);

  Entity<TextInput> line, notes, secret;

 private:
  Element sidebar(Context<Gallery>& cx);
  Element controls(Window& window, Context<Gallery>& cx);
  Element texts(App& app) const;
  Element pictures(App& app) const;
  Element rows(App& app) const;

  bool on_ = true, menu_open_ = true;
  std::size_t theme_ = 0, item_ = 1;
  std::string effort_ = "high";
  int clicks_ = 0;
  ScrollHandle page_;
  std::shared_ptr<smooth_scroll::State> gliding_ = std::make_shared<smooth_scroll::State>();
  std::shared_ptr<const RenderImage> picture_;
};

}  // namespace tarv::ui::gallery
