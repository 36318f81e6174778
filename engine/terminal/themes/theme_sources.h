// Where themes come from: the user's folder, the enabled mods, and tarv itself.
#pragma once

#include "engine/mods/installed.h"
#include "engine/terminal/themes/shipped_themes.h"
#include "engine/terminal/themes/theme_file.h"

namespace tarv::terminal {

enum class ThemeSource : std::uint8_t { none, shipped, file, mod, twoMods };
std::string_view sourceName(ThemeSource source);  // "file"

struct ThemeEntry {
  std::string name;
  ThemeSource source = ThemeSource::none;
  ThemeFolder folder = {};
  std::optional<bool> light = {};            // nothing: it has a form for each mode
  std::optional<ThemeFailure> failure = {};  // why it does not load
};

class ThemeSources {
 public:
  // Looks at no theme yet. The mods stay as they are as long as this lives.
  ThemeSources();

  // The source that a name means; a file of the user's goes before all others.
  struct Found {
    ThemeSource source = ThemeSource::none;
    ThemeFolder folder = {};
  };
  Found find(std::string_view name) const;

  struct Catalog {
    std::vector<ThemeEntry> entries;
    bool capped = false;  // a folder holds more than are listed
  };
  static constexpr std::size_t mostListed = 500;
  Catalog list() const;

 private:
  std::optional<ThemeFolder> own_;
  mods::PinnedSet pinned_;
  std::vector<ThemeFolder> mods_;
};

// "off, tarv, light, dark, geist, or beige"
std::string acceptedThemes(const ThemeSources::Catalog& catalog);

}  // namespace tarv::terminal
