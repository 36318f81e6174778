/*
 * Keeps folios on disk as JSON files and holds nothing in memory, so each call opens the folder
 * anew. A set's name goes through set_name to a folder and an id through file_of to a file;
 * saving, finding and deleting share that way, so a saved id leads back to its file. Without an
 * id, slug makes the file's name from the title. Listing, moving and dropping a whole set open the
 * folders by path instead of through open_set.
 */
#include "src/store/folios.h"

#include "engine/base/digest/digest.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/ui/unicode.h"

namespace tarv::folios {
namespace {

using ui::trim_white_space;

constexpr std::size_t digest_length = 8;

bool is_ascii(std::string_view text) {
  return std::ranges::none_of(text, [](char c) { return (c & 0x80) != 0; });
}

std::string short_digest(std::string_view text) {
  return digest::sha256Hex(text).substr(0, digest_length);
}

// "Q3 Report: Sales!" as "q3-report-sales". What other texts would share their name with gets a digest.
std::string slug(std::string_view text) {
  constexpr std::size_t most = 48;
  text = trim_white_space(text);
  std::string name;
  for (const char c : text) {
    if (text::isLetterOrDigit(c)) {
      name += text::toLower(c);
    } else if (!name.empty() && !name.ends_with('-')) {
      name += '-';
    }
  }
  if (name.ends_with('-')) name.pop_back();
  if (name.empty()) name = "folio";
  // Tests the text and not the name, since characters that were dropped no longer show in the
  // name.
  if (is_ascii(text) && name.size() <= most) return name;
  // Leaves 48 - 8 - 1 = 39 bytes, so that with the hyphen and the digest the name has 48 at most.
  // The cut can fall just behind a hyphen, which goes before the next one is added.
  name.resize(std::min(name.size(), most - digest_length - 1));
  while (name.ends_with('-')) name.pop_back();
  // The digest covers the whole trimmed text, so long titles that differ only behind the cut stay
  // apart.
  return name + "-" + short_digest(text);
}

// An id is a file's name already; another text becomes one.
std::string file_of(const fs::Folder& folder, std::string_view id) {
  const std::string name = std::string(id) + ".json";
  // An id is looked up as it stands only if it is an entry's name. Without such a file it is
  // slugged: "Q3 Report" leads to "q3-report.json".
  return !id.empty() && paths::isEntryName(name) && fs::exists(folder, name) ? name : slug(id) + ".json";
}

std::string set_name(std::string_view set) {
  if (set.empty()) return "default";
  std::string name(set);
  std::ranges::replace_if(
      name, [](char c) { return !text::isLetterOrDigit(c) && c != '-'; }, '_');
  constexpr std::size_t most = 200;
  if (is_ascii(set) && name.size() <= most) return name;
  // At most 200 + 1 + 8 = 209 bytes. The digest is taken from the set as given, before characters
  // became underscores.
  return name.substr(0, most) + "_" + short_digest(set);
}

Result<fs::Folder> open_set(std::string_view set) {
  const auto home = TRY(HomeDir::open(env::homeDir().value_or(""), HomeDir::Access::own));
  const auto all = TRY(durable::openPrivateDir(home.folder, "folios"));
  return durable::openPrivateDir(all, set_name(set));
}

std::optional<Folio> read_folio_file(const fs::Folder& folder, const std::string& name) {
  const auto text = fs::readFile(folder, name);
  const auto value = text ? json::parseObject(*text) : std::nullopt;
  const std::string* id = value ? json::stringMember(*value, "id") : nullptr;
  // Only the id is required; other members fall back to defaults. The id comes from the file's
  // text, not from its name.
  if (!id) return {};
  const auto text_or = [&](std::string_view key, const char* otherwise) {
    const std::string* found = json::stringMember(*value, key);
    return found ? *found : std::string(otherwise);
  };
  const auto number_or = [&](std::string_view key, std::uint64_t otherwise) {
    const json::Value* found = value->find(key);
    return found ? found->unsignedInteger().value_or(otherwise) : otherwise;
  };
  return Folio{.id = *id,
               .title = text_or("title", "Untitled"),
               .kind = text_or("kind", "markdown"),
               .content = text_or("content", ""),
               .updated_ms = number_or("updated_ms", 0),
               .version = static_cast<std::uint32_t>(number_or("version", 1))};
}

}  // namespace

Outcome<Folio> save_folio(std::string_view set, std::string_view id, std::string_view title,
                          std::string_view kind, std::string_view content) {
  const auto folder = open_set(set);
  if (!folder) return told(folder.error());
  title = trim_white_space(title);
  kind = trim_white_space(kind);
  id = trim_white_space(id);
  std::string stem = id.empty() ? slug(title) : file_of(*folder, id);
  // file_of returns a name with its ending, slug one without; from here on both are a bare stem.
  if (!id.empty()) stem.resize(stem.size() - std::string_view(".json").size());
  const auto before = read_folio_file(*folder, stem + ".json");
  // Title and kind are not carried over from the earlier save: an empty title becomes the stem, an
  // empty kind "markdown". The version stops at its highest value, because 4294967295 + 1 wraps to
  // 0 and max then keeps the old number.
  Folio folio{.id = stem,
              .title = std::string(title.empty() ? stem : title),
              .kind = kind.empty() ? "markdown" : text::lowered(kind),
              .content = std::string(content),
              .updated_ms = static_cast<std::uint64_t>(clock::nowMs()),
              .version = before ? std::max(before->version, before->version + 1) : 1};
  const json::Value value =
      json::Object{{"id", folio.id},           {"title", folio.title},           {"kind", folio.kind},
                   {"content", folio.content}, {"updated_ms", folio.updated_ms}, {"version", folio.version}};
  const auto written = durable::writeFileAtomic(*folder, stem + ".json", json::toIndentedText(value));
  if (!written) return told(written.error());
  return folio;
}

std::vector<Folio> list_folios(std::string_view set) {
  std::vector<Folio> folios;
  const auto folder =
      fs::openDir(fs::here, resolveHomeFolder(env::homeDir().value_or(""), {"folios", set_name(set)}));
  // A set without a folder, or one that can't be listed, counts as empty.
  const auto entries = folder ? fs::list(*folder) : fail(folder.error());
  if (!entries) return folios;
  for (const fs::Entry& entry : *entries) {
    if (!entry.name.ends_with(".json")) continue;
    if (auto folio = read_folio_file(*folder, entry.name)) folios.push_back(std::move(*folio));
  }
  // Stable, so folios saved in the same millisecond keep the order of the listing.
  std::ranges::stable_sort(folios, std::greater(), &Folio::updated_ms);
  return folios;
}

std::optional<Folio> find_folio(std::string_view set, std::string_view id) {
  const auto folder = open_set(set);
  return folder ? read_folio_file(*folder, file_of(*folder, id)) : std::nullopt;
}

Outcome<bool> delete_folio(std::string_view set, std::string_view id) {
  const auto folder = open_set(set);
  if (!folder) return told(folder.error());
  const auto deleted = fs::deleteFile(*folder, file_of(*folder, id));
  if (deleted) return true;
  if (deleted.error() == Error::FileNotFound) return false;
  return told(deleted.error());
}

void move_folios(std::string_view from, std::string_view to) {
  const auto all = fs::openDir(fs::here, resolveHomeFolder(env::homeDir().value_or(""), {"folios"}));
  // Renames the whole folder, so ids stay the same. If the target exists already, both sets stay
  // as they are.
  if (all && !fs::exists(*all, set_name(to))) (void)fs::renameEntry(*all, set_name(from), *all, set_name(to));
}

void delete_folios(std::string_view set) {
  const auto all = fs::openDir(fs::here, resolveHomeFolder(env::homeDir().value_or(""), {"folios"}));
  // An empty set means the folder "default" here too, and that folder is deleted with all it
  // holds.
  if (all) (void)fs::deleteTree(*all, set_name(set));
}

}  // namespace tarv::folios
