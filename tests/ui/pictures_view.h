// Pictures in files, drawings and characters: what shows, what waits and what is broken.
#pragma once

#include "src/ui/element.h"
#include "src/ui/task.h"

namespace tarv::ui::gallery {

// Files to show, and the assets.
void write_samples(TextSystem& text, const std::string& assets, const std::string& folder);

class PicturesView {
 public:
  static Entity<PicturesView> create(App& app, std::string folder);
  Element render(Window& window, Context<PicturesView>& cx);

 private:
  struct Drawing {
    std::string text;
    std::expected<Picture, std::string> picture;
  };
  static Element photos(const std::string& folder, const App& app);
  Element files(const App& app) const;
  Element drawings(const App& app) const;
  static Element characters(Window& window);
  Element icons(const App& app) const;

  std::string folder_;
  std::vector<std::string> icons_;
  std::vector<Drawing> drawings_;
  Task<> drawing_;
};

}  // namespace tarv::ui::gallery
