/*
 * Finds a newer release in the site's manifest and puts it in the installed program's place. A
 * check yields an UpdateInfo only when the entry for this platform is usable and newer; that value
 * is then all an install needs. The install holds a lock from before the old download is cleared
 * until the new one is removed, and hashes the bytes as they arrive. Nothing of the installed
 * program is touched before the checksum matches, and new files are first written beside the old
 * ones and then renamed. Starting the new program is a separate call.
 */
#include "src/system/updates.h"

#include <fmt/format.h>

#include <charconv>

#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "engine/base/system/process.h"
#include "engine/base/text/text.h"
#include "engine/base/version.h"
#include "engine/net/http.h"
#include "native/folders.h"

namespace tarv::updates {
namespace {

constexpr std::string_view platform = "linux-x86_64";

// Plain http is accepted for this machine only. The colon belongs to the prefix: without it, a
// host whose name merely begins with "localhost" would pass too.
bool is_safe_address(std::string_view url) {
  return url.starts_with("https://") || url.starts_with("http://127.0.0.1:") ||
         url.starts_with("http://localhost:");
}

std::string site() {
  std::string_view address = env::get("TARV_SITE").value_or("");
  // An unset variable is an empty string here, fails the same test and so leads to the built-in
  // site.
  if (!is_safe_address(address)) address = TARV_WEB_SITE;
  return std::string(address.substr(0, address.find_last_not_of('/') + 1));
}

// Turns "v0.2" into {0, 2} and "0.1.37-beta" into {0, 1, 37}. Zeros at the end are dropped so that
// "1.2.0" equals "1.2"; an empty text gives an empty list, which is lower than any other.
std::vector<std::uint64_t> numbers(std::string_view version) {
  std::vector<std::uint64_t> parts;
  // Without a character other than "v" the search gives npos, which substr would answer with an
  // exception; hence the min.
  version = version.substr(std::min(version.find_first_not_of('v'), version.size()));
  while (!version.empty()) {
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(version.data(), version.data() + version.size(), number);
    version.remove_prefix(static_cast<std::size_t>(end - version.data()));
    // Ends at the first part that isn't a number, doesn't fit 64 bits or runs into other
    // characters: "1.2x" gives {1}.
    if (error != std::errc() || !(version.empty() || std::string_view(".-+").contains(version[0]))) break;
    parts.push_back(number);
    if (!version.empty()) version.remove_prefix(1);
  }
  while (!parts.empty() && parts.back() == 0) parts.pop_back();
  return parts;
}

Outcome<> download(const UpdateInfo& info, const std::string& path, const CancelToken& cancel) {
  const auto failed = told("Could not download the update");
  net::Request request{.url = info.url, .followRedirects = true, .cancel = cancel};
  // This limits the whole transfer, not the wait for a single piece.
  request.deadline = std::chrono::steady_clock::now() + std::chrono::minutes(15);
  net::Exchange exchange;
  if (!exchange.send(request) || exchange.head().status != 200) return failed;
  // The mode matters beyond the download: a plain program file is installed with the mode it has
  // here.
  const auto file = fs::open(
      fs::here, path, {.access = native::Access::write, .create = native::Create::ifMissing, .mode = 0700});
  if (!file) return told(file.error());
  digest::Sha256 digest;
  while (true) {
    const auto piece = exchange.read();
    if (!piece) return failed;
    // An empty piece is the end of the body; an error is no piece at all.
    if (piece->empty()) break;
    digest.update(*piece);
    if (const auto written = fs::writeAll(*file, *piece); !written) return told(written.error());
  }
  std::string found;
  for (const std::uint8_t byte : digest.finish()) found += fmt::format("{:02x}", byte);
  // Compares lower-case digits, so an UpdateInfo has to carry its checksum in lower case, as the
  // check for updates makes it. By now the file is fully written, but failing here keeps it from
  // being installed.
  if (found != info.sha256) return told("The update did not match its checksum, so it was not installed");
  return {};
}

// Files that stand beside the ones whose names they take.
class NewFiles {
 public:
  NewFiles() = default;
  // A copy would delete the same files a second time, perhaps before the first object has renamed
  // them.
  NewFiles(const NewFiles&) = delete;
  ~NewFiles() {
    // After a successful renaming these names are gone and there is nothing to delete. Otherwise
    // this removes what was written before the failure.
    for (const std::string& target : targets_) (void)fs::deleteFile(fs::here, beside(target));
  }
  Result<> add(const std::string& source, const std::string& target) {
    const fs::FileInfo info = TRY(fs::statPath(fs::here, source));
    const std::string bytes = TRY(fs::readFile(fs::here, source, {.limit = 1u << 30}));
    // Noted before the write, so that a file that was only partly written is removed as well.
    targets_.push_back(target);
    return fs::writeFile(fs::here, beside(target), bytes, info.mode);
  }
  // Every file of an unpacked archive.
  Result<> add_all(const std::string& source, const std::string& target) {
    const fs::Folder folder = TRY(fs::openDir(fs::here, source));
    const std::vector<fs::Entry> entries = TRY(fs::list(folder));
    TRY(fs::makePathRecursive(target));
    for (const fs::Entry& entry : entries) {
      const std::string from = paths::join({source, entry.name}), to = paths::join({target, entry.name});
      if (entry.kind == fs::FileKind::folder) TRY(add_all(from, to));
      // Links and other special entries match neither kind and are left out.
      if (entry.kind == fs::FileKind::regular) TRY(add(from, to));
    }
    return {};
  }
  // Once all are written, so that a full disk leaves the old program whole. It keeps its open files.
  Result<> take_places() {
    // Each rename swaps one name in a single step; whoever has the old file open goes on reading
    // the old one.
    for (const std::string& target : targets_)
      TRY(fs::renameEntry(fs::here, beside(target), fs::here, target));
    return {};
  }

 private:
  // The same folder means the same file system, which a rename needs.
  static std::string beside(const std::string& target) { return target + ".new"; }
  std::vector<std::string> targets_;
};

// The folder of the archive that holds the program.
std::string find_program_folder(const std::string& folder, int depth = 0) {
  // Looks before the depth is checked, so the folder itself and three levels below it are
  // searched. For an archive that holds `tarv-9/bin/tarv` this returns the `bin` folder at depth
  // 2. An empty string means not found.
  if (fs::exists(fs::here, folder + "/tarv")) return folder;
  const auto opened = fs::openDir(fs::here, folder);
  const auto entries = opened ? fs::list(*opened) : fail(opened.error());
  if (!entries || depth == 3) return {};
  for (const fs::Entry& entry : *entries) {
    if (entry.kind != fs::FileKind::folder) continue;
    if (std::string found = find_program_folder(paths::join({folder, entry.name}), depth + 1); !found.empty())
      return found;
  }
  return {};
}

Outcome<> put_in_place(const std::string& file, const std::string& folder) {
  const std::string target = native::installedProgram();
  // The name of the download decides: an archive is unpacked, anything else is taken as the
  // program itself and gets the target's name.
  if (!file.ends_with(".tar.gz") && !file.ends_with(".tgz")) {
    NewFiles files;
    Result<> done = files.add(file, target);
    if (done) done = files.take_places();
    return done ? Outcome<>()
                : told(i18n::tr_args("The update can't be put in place: {error}",
                                     {{"error", reason_of(done.error())}}));
  }
  const std::string unpacked = folder + "/unpacked";
  (void)fs::makePathRecursive(unpacked);
  process::RunOptions unpack;
  // When root unpacks, tar would otherwise give the files to the owners recorded in the archive.
  unpack.arguments = {"tar", "-xzf", file, "-C", unpacked, "--no-same-owner"};
  const auto done = process::run(unpack);
  if (!done || !done->succeeded()) return told("The update can't be unpacked");
  const std::string program = find_program_folder(unpacked);
  if (program.empty()) return told("The update holds no program");
  NewFiles files;
  // The archive's files go in beside the installed program, under their own names. Files there
  // that the archive doesn't have stay.
  Result<> replaced = files.add_all(program, std::string(paths::parent(target).value_or("/")));
  if (replaced) replaced = files.take_places();
  if (!replaced)
    return told(
        i18n::tr_args("The update can't be put in place: {error}", {{"error", reason_of(replaced.error())}}));
  return {};
}

}  // namespace

bool is_newer(std::string_view version, std::string_view than) {
  // Vectors compare number by number from the left, so {0, 2} is above {0, 1, 37}.
  return numbers(version) > numbers(than);
}

Outcome<std::optional<UpdateInfo>> check_for_update(const CancelToken& cancel) {
  constexpr std::size_t most_bytes = 1 << 20;
  // The time in seconds makes each address a new one, so that a cache on the way doesn't answer
  // with an old manifest.
  net::Request request{.url = fmt::format("{}/latest.json?t={}", site(), clock::nowMs() / 1000),
                       .headers = {{"Cache-Control", "no-cache"}},
                       .followRedirects = true,
                       .cancel = cancel};
  request.deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  const auto response = net::requestCancellable(request, most_bytes);
  const auto manifest =
      response && response->head.status == 200 ? json::parseObject(response->body) : std::nullopt;
  if (!manifest) return told("Could not check for updates");
  const json::Value* files = manifest->find("files");
  const json::Value* file = files ? files->find(platform) : nullptr;
  // A manifest that was read but has nothing for this platform means no update, unlike a failed
  // request, which is an error.
  if (!file) return std::nullopt;
  UpdateInfo info{.version = std::string(json::textMember(*manifest, "version")),
                  .url = std::string(json::textMember(*file, "url")),
                  .sha256 = text::lowered(json::textMember(*file, "sha256"))};
  if (const std::string* notes = json::stringMember(*manifest, "notes")) info.notes = *notes;
  const bool sound = info.sha256.size() == 64 && std::ranges::all_of(info.sha256, text::isHexDigit);
  // An entry with a malformed checksum or an address that isn't accepted counts as no update too.
  if (!sound || !is_safe_address(info.url) || !is_newer(info.version, desktop_version)) return std::nullopt;
  return info;
}

Outcome<> install_update(const UpdateInfo& info, const CancelToken& cancel) {
  const std::string folder = resolveHomeFolder(env::homeDir().value_or(""), {"updates"});
  const std::string home(*paths::parent(folder));
  if (const auto made = fs::makePathRecursive(home); !made) return told(made.error());
  // Another window, or one that was closed meanwhile, may be at it.
  const auto opened = fs::openDir(fs::here, home);
  // Zero means not to wait for the other one. The lock lives until this function returns, so it
  // also covers the deletion of the folder at the end.
  const auto lock = opened ? fs::acquireLockFile(*opened, "updates.lock", 0) : fail(opened.error());
  if (!lock && lock.error() == Error::LockBusy) return told("An update is being installed already");
  if (!lock) return told(lock.error());
  (void)fs::deleteTree(fs::here, folder);
  if (const auto made = fs::makePathRecursive(folder); !made) return told(made.error());
  // The query is cut off because the ending of the name matters later: `tarv.tgz?x=1` has to count
  // as an archive.
  const std::string_view name = paths::name(std::string_view(info.url).substr(0, info.url.find('?')));
  const std::string file = folder + "/" + std::string(paths::isEntryName(name) ? name : "update");
  Outcome<> done = download(info, file, cancel);
  if (done) done = put_in_place(file, folder);
  (void)fs::deleteTree(fs::here, folder);
  return done;
}

void restart_after_exit() {
  // The outer shell puts the loop in the background and ends at once, so reaping it doesn't wait
  // for this process. The loop asks every 0.2 seconds whether the process still exists. Its number
  // and the program's path are passed as arguments, so no character in the path is read as shell
  // code.
  auto child =
      native::spawn({.program = "/bin/sh",
                     .arguments = {"sh", "-c",
                                   "(while kill -0 \"$1\" 2>/dev/null; do sleep 0.2; done; exec \"$2\") "
                                   ">/dev/null 2>&1 &",
                                   "sh", std::to_string(native::ownPid()), native::installedProgram()}});
  if (child) child->reap();
}

}  // namespace tarv::updates
