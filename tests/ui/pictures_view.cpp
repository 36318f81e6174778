/*
 * Paints sample pictures into a folder and shows a page that reads them back, next to SVG
 * drawings, icons and animated characters. The folder has to be written before the view is
 * created, because creation lists the icons through the links made there. Photos and files are
 * given to the image widgets as paths, while the SVG drawings are made by a background task that
 * hands each result to the view. Damaged and missing inputs are included on purpose, to show what
 * the page looks like then.
 */
#include "tests/ui/pictures_view.h"

#include <filesystem>

#include "engine/base/files/files.h"
#include "src/ui/painter.h"
#include "src/ui/qt/qt.h"
#include "src/ui/sprite.h"
#include "src/ui/widgets.h"
#include "tests/ui/gallery_view.h"

namespace tarv::ui::gallery {

namespace {

// All measures are shares of the size, so the same scene fits 1600 by 1200 as well as 320 by 200.
void paint_hills(Painter& painter, Size size, float hue) {
  const Color top{hue, 0.6F, 0.3F, 1}, bottom{hue + 0.08F, 0.8F, 0.72F, 1};
  painter.quad({0, 0, size.width, size.height}, gradient_down(top, bottom));
  const float sun = size.height * 0.2F;
  painter.quad({size.width * 0.62F, size.height * 0.3F, sun, sun}, rgb(0xFFF1C9), {{sun, sun, sun, sun}});
  // From back to front: each hill lies 0.12 of the height lower and is darker (lightness 0.24,
  // 0.17, 0.10), and is painted over the one before.
  for (int hill = 0; hill < 3; hill++) {
    // The outline begins with the two bottom corners and then follows the crest from left to
    // right, which closes the area below it.
    std::vector<Point> line{{size.width, size.height}, {0, size.height}};
    for (int i = 0; i <= 100; i++) {
      const float t = static_cast<float>(i) / 100, k = static_cast<float>(hill);
      line.push_back(
          {t * size.width, size.height * (0.62F + 0.12F * k + 0.06F * std::sin(t * 9 + k * 2 + hue * 20))});
    }
    painter.path({line}, {hue, 0.45F, 0.24F - 0.07F * static_cast<float>(hill), 1});
  }
}

Element labelled(Element shown, const char* label, const App& app) {
  return Box()
      .gap(6)
      .fill_rest()
      .child(std::move(shown))
      .child(Box().one_line().font_size(11.5F).color(theme_of(app).text_4).child(label));
}

}  // namespace

// The folder must exist and be fresh, since making a link throws when its name is already taken.
void write_samples(TextSystem& text, const std::string& assets, const std::string& folder) {
  // With these links the folder can serve as the assets folder while the samples lie beside them.
  for (const char* name : {"/icon", "/icons"})
    std::filesystem::create_directory_symlink(assets + name, folder + name);
  std::filesystem::create_directory_symlink(TARV_CHARACTERS, folder + "/character");
  Surface surface(text, assets);
  Scene scene;
  Painter painter(scene);
  // Paints whatever the scene holds at that moment. The ending of the name is all that tells the
  // surface which format to write.
  const auto save = [&](Size size, const std::string& name) {
    surface.resize(size, 1);
    const Rect all{0, 0, size.width, size.height};
    surface.paint(scene, {&all, 1});
    (void)surface.save(folder + "/" + name);
  };
  // The hue grows by 0.045 per photo up to 0.855, so even the lower colour, 0.08 further, stays
  // below 1.
  for (int i = 0; i < 20; i++) {
    scene.clear({1600, 1200});
    paint_hills(painter, scene.size, static_cast<float>(i) * 0.045F);
    save(scene.size, "photo" + std::to_string(i) + ".jpg");
  }
  scene.clear({320, 200});
  paint_hills(painter, scene.size, 0.5F);
  for (const char* name : {"small.png", "small.webp", "small.bmp", "small.ico"}) save(scene.size, name);
  // The first 200 bytes of a valid PNG give a file that starts correctly and breaks off.
  const auto png = fs::readFile(fs::here, folder + "/small.png");
  if (png) (void)fs::writeFile(fs::here, folder + "/cut.png", png->substr(0, 200));
}

Entity<PicturesView> PicturesView::create(App& app, std::string folder) {
  return app.create<PicturesView>([&](Context<PicturesView>& cx) {
    PicturesView out;
    out.folder_ = std::move(folder);
    // The empty group stands for the icons folder itself. Names keep their group and lose the four
    // characters of ".svg", so "brands/x.svg" is stored as "brands/x". The results are unwrapped
    // directly, so all three folders are expected to exist.
    for (const std::string group : {"", "providers/", "brands/"}) {
      const auto icons = fs::openDir(fs::here, out.folder_ + "/icons/" + group);
      const auto files = fs::list(icons.value()).value();
      for (const auto& file : files) {
        if (file.name.ends_with(".svg"))
          out.icons_.push_back(group + file.name.substr(0, file.name.size() - 4));
      }
    }
    const std::string head = "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 120 80'>";
    const std::string defs =
        "<defs><linearGradient id='g'><stop stop-color='#fb5486'/><stop offset='1' stop-color='#58a6ff'/>"
        "</linearGradient><clipPath id='c'><circle cx='60' cy='40' r='36'/></clipPath></defs>";
    const std::string body =
        "<g clip-path='url(#c)'><rect width='120' height='80' fill='url(#g)'/>"
        "<path d='M0 60 40 30 70 55 95 35 120 60V80H0z' fill='#1b1430'/></g>";
    // The second text cuts the body after 60 characters, in the middle of the rect's fill
    // attribute, so the XML is broken and drawings() has a mistake to report.
    for (const std::string& text :
         {head + defs + body + "</svg>", head + defs + body.substr(0, 60) + "</svg>"})
      out.drawings_.push_back({text, nullptr});
    // Captures the application and a weak handle, because cx ends with this callback while the
    // task runs on. The weak handle lets the task stop when the view is gone.
    out.drawing_ = start_task(cx, [&app = static_cast<App&>(cx), weak = cx.weak()]() -> Task<> {
      // The bound must match the two drawings added above.
      for (std::size_t i = 0; i < 2; i++) {
        // Locked anew for each drawing and held across the wait, so the view can't vanish between
        // the start of a drawing and its update.
        const auto self = weak.lock();
        if (!self) co_return;
        // Copies the text so that the background work doesn't touch the view.
        const auto draw = [&reader = app.platform().images(), text = self->read().drawings_[i].text] {
          return reader.draw_svg(text, {480, 320});
        };
        auto drawn = co_await run_in_background(app, draw);
        self->update(app, [&](PicturesView& view, Context<PicturesView>& context) {
          view.drawings_[i].picture = std::move(drawn);
          context.notify();
        });
      }
    });
    return out;
  });
}

Element PicturesView::photos(const std::string& folder, const App& app) {
  Element out = card("500 photos", app).fill_rest();
  out.child(
      RowList("photos", 500, [folder, theme = theme_of(app)](std::size_t first, std::size_t count, Window&) {
        std::vector<Element> rows;
        for (std::size_t i = first; i < first + count; i++) {
          const std::string name = "photo" + std::to_string(i % 20) + ".jpg";
          rows.push_back(
              Box(Id("photo", i))
                  .row()
                  .height(78)
                  .gap(12)
                  .align(Align::center)
                  .child(Image(folder + "/" + name, Fit::cover).width(96).height(66).fixed().corner_radius(8))
                  .child(Box().fill_rest().one_line().font_size(13).child(name)));
        }
        return rows;
      }).fill_rest());
  return out;
}

Element PicturesView::files(const App& app) const {
  const auto image = [&](const char* name, Fit fit = Fit::contain) {
    return Image(folder_ + "/" + name, fit).height(84).corner_radius(8);
  };
  Element out = card("Files", app);
  out.child(Box()
                .row()
                .gap(10)
                .child(labelled(image("small.png"), "PNG", app))
                .child(labelled(image("small.webp"), "WebP", app))
                .child(labelled(image("small.bmp"), "BMP", app))
                .child(labelled(image("small.ico"), "ICO", app)));
  out.child(Box()
                .row()
                .gap(10)
                .child(labelled(image("photo3.jpg", Fit::cover), "JPEG, cover", app))
                .child(labelled(image("cut.png"), "cut short", app))
                .child(labelled(image("missing.png"), "missing", app))
                .child(labelled(Image(folder_ + "/missing.png"), "missing, no size", app)));
  out.child(Image(folder_ + "/photo7.jpg").corner_radius(10));
  return out;
}

Element PicturesView::drawings(const App& app) const {
  const Theme& theme = theme_of(app);
  Element out = card("SVG files", app);
  Box row;
  row.row().gap(12);
  for (const Drawing& drawing : drawings_) {
    Box shown;
    shown.fill_rest().height(110).corner_radius(10).fill(theme.surface_3).padding(8);
    // Three states: an error shows its message, a null picture means the task isn't done and
    // leaves the frame empty, and otherwise the picture is shown. The error is tested first
    // because only a result without one may be dereferenced.
    if (!drawing.picture) {
      shown.font_size(12).color(theme.danger).child("This SVG has a mistake: " + drawing.picture.error());
    } else if (*drawing.picture) {
      shown.child(Image(*drawing.picture).full_size());
    }
    row.child(shown);
  }
  return out.child(row);
}

Element PicturesView::characters(Window& window) {
  Element out = card("Characters", window.app()).fill_rest();
  out.child(Box()
                .row()
                .align(Align::end)
                .child(Sprite({.id = "tarv", .key = "tarv-wave", .size = 190, .then = "tarv-idle"}, window))
                .child(Sprite({.id = "happy", .key = "tarv-happy", .size = 110}, window))
                .child(Sprite({.id = "work", .key = "tarv-work", .size = 110}, window)));
  Box all;
  all.row().wrap();
  // The look serves as id and, with the mood appended, as key: "scout" and "-work" give
  // "scout-work". Each look may therefore appear only once.
  const auto add = [&](const std::string& look, const char* mood) {
    all.child(Sprite({.id = look, .key = look + mood, .size = 78}, window));
  };
  for (const char* crew : {"scout", "maker", "critic", "tester", "writer", "keeper"}) add(crew, "-work");
  // The letter after "fur-" chooses the mood: "gold" comes before 'm' and gets "-idle", while
  // "mint" and "pink" get "-happy". Each look must therefore begin with a prefix of four
  // characters.
  for (const char* look : {"fur-mint+cape+shoes+glasses+crown", "fur-pink+medal+boots+shades+beanie",
                           "fur-gold+bowtie+monocle+tophat", "fur-teal+scarf+wizard", "fur-cocoa+party",
                           "fur-violet+bow", "fur-lime+flower", "fur-snow+headphones", "fur-red+antenna",
                           "fur-blue+cap", "fur-orange+beret", "fur-ink+goggles"})
    add(look, look[4] < 'm' ? "-idle" : "-happy");
  return out.child(Box().fill_rest().scroll_y().child(all));
}

Element PicturesView::icons(const App& app) const {
  const Theme& theme = theme_of(app);
  Element out = card("Icons", app).fill_rest();
  Box all;
  all.row().wrap().gap(8);
  for (const std::string& name : icons_) all.child(icon(name, 18, theme.text_2));
  return out.child(Box().fill_rest().scroll_y().child(all));
}

// Three columns of equal standing; photos, icons and characters fill what is left in theirs and
// scroll on their own.
Element PicturesView::render(Window& window, Context<PicturesView>& cx) {
  const Theme& theme = theme_of(cx);
  Box page;
  page.row().full_size().fill(theme.bg).color(theme.text).gap(16).padding(16);
  page.child(Box().fill_rest().child(photos(folder_, cx)));
  page.child(Box().fill_rest().gap(16).child(files(cx)).child(icons(cx)));
  return page.child(Box().fill_rest().gap(16).child(drawings(cx)).child(characters(window)));
}

}  // namespace tarv::ui::gallery
