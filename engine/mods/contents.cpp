/*
 * Looks into a mod's folder in two ways. scanContents() lists skills, profiles and themes by the
 * entries of three subfolders, and leaves out what is missing or unfit without an error.
 * contentDigest() walks the files and sums up their paths, run bits and contents; it gives nothing
 * if one of them can't be read or a limit is passed, since a digest of a part would pass for the
 * whole.
 */
#include "engine/mods/contents.h"

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/mods/source.h"
#include "native/paths.h"

namespace tarv::mods {
namespace {

constexpr std::size_t mostListed = 256;

bool isFile(const std::string& path) {
  const auto info = fs::statPath(fs::here, path);
  return info && info->isFile();
}

// What `nameOf` makes of a folder's entries; an empty text leaves one out. The folder is no link.
template <class NameOf>
ContentList listNames(const std::string& path, NameOf nameOf) {
  ContentList list;
  // A mod without this folder, or with a link in its place, gets an empty list.
  const auto folder = fs::open(fs::here, path, {.folder = true, .followLinks = false});
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return list;
  for (const fs::Entry& entry : *entries) {
    std::string name = nameOf(entry);
    if (name.empty()) continue;
    // Of 300 fitting names, 256 are listed and `more` ends at 44.
    if (list.names.size() < mostListed)
      list.names.push_back(std::move(name));
    else
      ++list.more;
  }
  return list;
}

// The comparison with the lowered name keeps capitals out: `Docs` is no profile, `docs` can be
// one.
bool isProfileFolder(const fs::Entry& entry) {
  return entry.kind == fs::FileKind::folder && text::isName(entry.name, 64) &&
         text::lowered(entry.name) == entry.name && entry.name != "main";
}

std::string themeOf(const fs::Entry& entry) {
  constexpr std::string_view ending = ".json";
  if (entry.kind != fs::FileKind::regular || !entry.name.ends_with(ending)) return {};
  // `dark.json` gives `dark`. `..json` and `...json` would give `.` and `..`, which mean folders
  // in a path, so they are left out.
  std::string name = entry.name.substr(0, entry.name.size() - ending.size());
  return text::isName(name, 64, "-._") && name != "." && name != ".." ? name : std::string();
}

// Asks whether the key is there, whatever its value. A file that can't be read or parsed counts as
// not setting it.
bool setsMode(const std::string& profile) {
  const auto text =
      fs::readFile(fs::here, paths::join({profile, "profile.json"}), {.limit = 65536, .followLinks = false});
  const auto value = text ? json::parseObject(*text) : std::nullopt;
  return value && value->find("permission_mode");
}

// Feeds all files to the digest, in the order of their names; false for what stage() refuses.
class Digest {
 public:
  // Folders count through the files in them, so an empty one leaves no trace. The top is level 0
  // and level 64 is refused, which also bounds the recursion.
  bool add(const fs::Folder& folder, const std::string& prefix, int level) {
    const auto entries = fs::list(folder);
    if (!entries || level >= 64) return false;
    for (const fs::Entry& entry : *entries) {
      if (level == 0 && (entry.name == ".git" || entry.name == sourceRecordName)) continue;
      const std::string path = prefix + entry.name;
      if (entry.kind == fs::FileKind::folder) {
        const auto below = fs::open(folder, entry.name, {.folder = true, .followLinks = false});
        if (!below || !add(*below, path + "/", level + 1)) return false;
      } else if (!addFile(folder, entry.name, path)) {
        return false;
      }
    }
    return true;
  }
  digest::Bytes32 finish() const { return sum_.finish(); }

 private:
  bool addFile(const fs::Folder& folder, std::string_view name, const std::string& path) {
    const auto file = fs::openRegularFile(folder, name, {.severalLinks = true});
    const auto info = file ? fs::statFile(*file) : fail(file.error());
    // Both counters run over the whole tree: the 4096th file still passes, the next one fails.
    if (!info || ++files_ > 4096 || (bytes_ += info->size) > 64u << 20) return false;
    const auto text = fs::readWhole(*file, info->size);
    if (!text) return false;
    // The NUL ends the path and the length comes before the text, so different trees can't run
    // together into the same bytes. A runnable `bin/run` that holds `one` feeds `bin/run`, NUL,
    // `x`, `3:`, `one`.
    sum_.update(path).update(std::string_view("\0", 1)).update((info->mode & 0100) != 0 ? "x" : "-");
    sum_.update(std::to_string(text->size()) + ":").update(*text);
    return true;
  }

  digest::Sha256 sum_;
  std::size_t files_ = 0;
  std::uint64_t bytes_ = 0;
};

}  // namespace

ModContents scanContents(const std::string& modPath) {
  const auto folderOf = [&](std::string_view kind) { return paths::join({modPath, kind}); };
  ModContents contents;
  contents.skills = listNames(folderOf("skills"), [&](const fs::Entry& entry) {
    const bool isSkill = entry.kind == fs::FileKind::folder && !entry.name.starts_with('.') &&
                         isFile(paths::join({folderOf("skills"), entry.name, "SKILL.md"}));
    return isSkill ? entry.name : std::string();
  });
  contents.profiles = listNames(folderOf("agents"), [](const fs::Entry& entry) {
    return isProfileFolder(entry) ? entry.name : std::string();
  });
  // One flag for each listed profile, at the same index as its name.
  for (const std::string& name : contents.profiles.names)
    contents.setsMode.push_back(setsMode(paths::join({folderOf("agents"), name})));
  contents.themes = listNames(folderOf("themes"), themeOf);
  return contents;
}

std::optional<digest::Bytes32> contentDigest(const std::string& modPath) {
  const auto folder = fs::openDir(fs::here, modPath);
  Digest digest;
  return folder && digest.add(*folder, "", 0) ? std::optional(digest.finish()) : std::nullopt;
}

}  // namespace tarv::mods
