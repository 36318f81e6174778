/*
 * Builds and takes apart the names in the mods folder, and looks up or opens the places they stand
 * for. The builders put a name and an ID together without checking them, so callers check a
 * foreign name with isValidName first. idOfTarget and idOfCopy go the other way and accept exactly
 * the form that linkTarget and copyName produce.
 */
#include "engine/mods/layout.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/text/text.h"

namespace tarv::mods {
namespace {

constexpr std::size_t idLength = 16;

Result<std::optional<fs::FileKind>> kindAt(const fs::Folder& folder, std::string_view name) {
  // The link itself is looked at, so a broken link still counts as there. Only a missing entry
  // becomes an empty value; other errors go to the caller.
  const auto info = TRY(fs::ifExists(fs::statPath(folder, name)));
  return info ? std::optional(info->kind) : std::nullopt;
}

}  // namespace

std::string folderPath(std::string_view userHome) {
  return resolveHomeFolder(userHome, {"mods"});
}

bool isValidName(std::string_view name) {
  // Dots are refused, so NAME.off and .store can never be taken for the name of a mod.
  return !name.empty() && name.size() <= 64 && name[0] != '-' &&
         std::ranges::all_of(name, [](char c) { return text::isLower(c) || text::isDigit(c) || c == '-'; });
}

std::string disabledLinkName(std::string_view name) {
  return fmt::format("{}.off", name);
}

std::string copyName(std::string_view name, std::string_view id) {
  return fmt::format("{}-{}", name, id);
}

std::string linkTarget(std::string_view name, std::string_view id) {
  return fmt::format(".store/{}-{}", name, id);
}

std::string newId() {
  // randomHex counts bytes, and each byte gives two digits: 8 bytes make 16.
  return digest::randomHex(idLength / 2);
}

bool isId(std::string_view text) {
  return text.size() == idLength &&
         std::ranges::all_of(text, [](char c) { return text::isDigit(c) || (c >= 'a' && c <= 'f'); });
}

std::optional<std::string_view> idOfCopy(std::string_view copy, std::string_view name) {
  // The length decides first, which also keeps the index in range. For "docs" it must be 4 + 1 +
  // 16 = 21, so the copy of a mod "docs-extra", with 27, isn't mistaken for one of "docs".
  if (copy.size() != name.size() + 1 + idLength || !copy.starts_with(name) || copy[name.size()] != '-')
    return {};
  const std::string_view id = copy.substr(name.size() + 1);
  return isId(id) ? std::optional(id) : std::nullopt;
}

// The result points into `target`, so that text has to outlive it.
std::optional<std::string_view> idOfTarget(std::string_view target, std::string_view name) {
  constexpr std::string_view store = ".store/";
  if (!target.starts_with(store)) return {};
  return idOfCopy(target.substr(store.size()), name);
}

Result<Links> findLinks(const fs::Folder& modsFolder, std::string_view name) {
  return Links{.on = TRY(kindAt(modsFolder, name)), .off = TRY(kindAt(modsFolder, disabledLinkName(name)))};
}

Result<fs::Folder> openLocks(const fs::Folder& modsFolder) {
  return durable::openPrivateDir(modsFolder, ".locks");
}

Result<fs::Folder> openPins(const fs::Folder& modsFolder) {
  // Opened first because it is the parent of "pins" and may have to be made.
  const fs::Folder locks = TRY(openLocks(modsFolder));
  return durable::openPrivateDir(locks, "pins");
}

}  // namespace tarv::mods
