/*
 * Keeps copies of the settings text under names that carry kind, time and sequence, so that a
 * listing of the folder is enough to order them. writeCopy numbers the new copy one above the
 * highest found, writes it, then prunes its own kind; findNewest walks the same order to the first
 * backup that parses as an object. Listing and writing are separate steps with no lock taken here,
 * so two writers at once could pick the same sequence.
 */
#include "engine/config/settings/settings_backup.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/random_hex.h"
#include "engine/base/files/durable.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/number.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::settings_backup {
namespace {

// "settings.json.backup.<ms since 1970>-<sequence, 16 hexadecimal digits>-<32 random ones>"
constexpr std::string_view prefixes[] = {"settings.json.backup.", "settings.json.corrupt."};
constexpr std::size_t kept[] = {5, 3};

// One copy by its name. The sequence, common to both kinds, orders copies even when the clock was set back.
struct Copy {
  Kind kind;
  std::optional<std::uint64_t> sequence;
  std::optional<std::int64_t> stamp;
  std::string name;

  // An absent value compares below a present one: copies without a sequence count as older than
  // those with one and fall back to stamp and name.
  auto age() const { return std::tie(sequence, stamp, name); }
};

// Nothing for a name with neither prefix. After the prefix, `1700000000000-000000000000000a-` has
// its dashes at 13 and 13 + 17 = 30, which gives that stamp and sequence 10. Numbers that cannot
// be read leave their field empty, and the copy is still listed.
std::optional<Copy> parseName(const std::string& name) {
  for (const Kind kind : {Kind::backup, Kind::corrupt}) {
    const std::string_view prefix = prefixes[static_cast<int>(kind)];
    if (!name.starts_with(prefix)) continue;
    const std::string_view rest = std::string_view(name).substr(prefix.size());
    const std::size_t dash = std::min(rest.find('-'), rest.size());
    Copy copy{.kind = kind, .stamp = text::parseNumber<std::int64_t>(rest.substr(0, dash)), .name = name};
    if (rest.size() > dash + 17 && rest[dash + 17] == '-') {
      copy.sequence = text::parseNumber<std::uint64_t>(rest.substr(dash + 1, 16), 16);
    }
    return copy;
  }
  return {};
}

// All copies, the newest first.
Result<std::vector<Copy>> listCopies(const fs::Folder& folder) {
  std::vector<Copy> copies;
  for (const fs::Entry& entry : TRY(fs::list(folder))) {
    if (auto copy = parseName(entry.name)) copies.push_back(std::move(*copy));
  }
  std::ranges::sort(copies, std::greater(), &Copy::age);
  return copies;
}

// The copy's text, when it is a plain file of its own and not too large.
std::optional<std::string> readCopy(const fs::Folder& folder, const std::string& name) {
  const auto file = fs::openRegularFile(folder, name);
  if (!file) return {};
  auto text = fs::readWhole(*file, settings::mostFileBytes);
  if (!text) return {};
  return std::move(*text);
}

// Needs the newest first. Only copies of this kind with a stamp advance `position`, so with `keep`
// 5 the sixth of them is the first to go. A failed deletion is traced and does not fail the write.
void prune(const fs::Folder& folder, const std::vector<Copy>& copies, Kind kind, std::size_t keep) {
  std::size_t position = 0;
  for (const Copy& copy : copies) {
    if (copy.kind != kind || !copy.stamp || position++ < keep) continue;
    const auto info = fs::statPath(folder, copy.name);
    if (!info || !info->isFile() || info->links != 1) continue;
    if (const auto deleted = fs::deleteFile(folder, copy.name); !deleted) {
      log::trace("settings", "old copy not deleted err={}", errorName(deleted.error()));
    }
  }
}

}  // namespace

Result<> writeCopy(const fs::Folder& home, Kind kind, std::string_view contents) {
  const fs::Folder folder = TRY(durable::openPrivateDir(home, "backups"));
  std::vector<Copy> copies = TRY(listCopies(folder));
  if (kind == Kind::corrupt) {
    for (const Copy& copy : copies) {
      if (copy.kind == kind && readCopy(folder, copy.name) == contents) return {};
    }
  }

  std::uint64_t sequence = 0;
  for (const Copy& copy : copies) sequence = std::max(sequence, copy.sequence.value_or(0));
  // One more would wrap to 0 and make the newest copy sort as the oldest.
  if (sequence == UINT64_MAX) return fail(Error::BackupSequenceExhausted);
  const std::string name = fmt::format("{}{}-{:016x}-{}", prefixes[static_cast<int>(kind)], clock::nowMs(),
                                       sequence + 1, digest::randomHex(16));
  TRY(durable::writeFileAtomic(folder, name, contents));
  // The front is its sorted place, as its sequence exceeds all others; prune relies on that.
  copies.insert(copies.begin(), *parseName(name));
  prune(folder, copies, kind, kept[static_cast<int>(kind)]);
  return {};
}

Result<std::optional<std::string>> findNewest(const HomeDir& home) {
  if (!home) return std::nullopt;
  const auto folder = fs::open(home.folder, "backups", {.folder = true, .followLinks = false});
  if (!folder) {
    if (folder.error() == Error::FileNotFound) return std::nullopt;
    const bool unsafe = folder.error() == Error::SymLinkLoop || folder.error() == Error::NotDir;
    return fail(unsafe ? Error::DurablePathUnsafe : folder.error());
  }
  for (const Copy& copy : TRY(listCopies(*folder))) {
    // A backup that cannot be read or parsed is passed over for the next older one.
    if (copy.kind != Kind::backup || !copy.stamp) continue;
    const auto text = readCopy(*folder, copy.name);
    const auto value = text ? json::parse(*text) : fail(Error::FileNotFound);
    if (value && value->object()) return paths::join({home.path, "backups", copy.name});
  }
  return std::nullopt;
}

}  // namespace tarv::settings_backup
