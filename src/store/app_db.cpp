/*
 * Keeps one SQLite connection per AppDb, runs work on it under mutex_ and holds prefs, projects
 * and drafts in a cache with its own lock. Opening migrates the file, replays the changes in
 * unsaved_ and loads the cache; a damaged file is moved aside and rebuilt, and after other
 * failures a connection in memory takes over. While that lasts, write notes each change that
 * succeeded and tries the file again after a pause.
 */
#include "src/store/app_db.h"

#include <fmt/format.h>

#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "src/store/schema.h"

namespace tarv::db {
namespace {

std::mutex open_mutex;
// Atomic, so that app_db can return an open one without taking open_mutex.
std::atomic<AppDb*> current = nullptr;

std::string home_folder() {
  const auto user = env::homeDir();
  const auto home = user ? HomeDir::open(*user, HomeDir::Access::own) : fail(Error::HomeNotSet);
  return home ? home->path : std::string();
}

}  // namespace

AppDb& app_db() {
  if (AppDb* db = current) return *db;
  std::lock_guard lock(open_mutex);
  // Checked again under the lock: of two threads that both found null, only the first creates it.
  if (!current) current = new AppDb(home_folder());
  return *current;
}

void close() {
  std::lock_guard lock(open_mutex);
  // References from app_db() end here, so no other thread may still be using one.
  delete current.exchange(nullptr);
}

AppDb::AppDb(std::string folder) : folder_(std::move(folder)) {
  if (!open_file()) work_in_memory();
}

bool AppDb::open_file() {
  // Noted before the attempt, so failed ones count for the pause in write too.
  last_try_ms_ = clock::monotonicMs();
  if (folder_.empty()) {
    problem_ = "Tarv's folder can't be used. What you change now is forgotten when Tarv closes.";
    return false;
  }
  auto opened = open_sound_file();
  // Only damage leads to a replacement; after any other failure the file stays where it is.
  if (!opened && opened.error().damaged()) opened = replace_damaged_file();
  if (!opened) {
    problem_ = fmt::format("{} can't be opened: {}. What you change now is kept in memory until it can.",
                           path(), opened.error().text);
    return false;
  }
  // Reached only when all steps succeeded; until then a connection in memory stays in use.
  connection_ = std::move(*opened);
  in_memory_ = false;
  return true;
}

sqlite::Result<sqlite::Connection> AppDb::open_sound_file() {
  auto opened = TRY(sqlite::Connection::open(path()));
  TRY(migrate(opened, fs::readFile(fs::here, folder_ + "/app.json").value_or("")));
  // In their first order and before load, so the cache includes them. A failure leaves unsaved_
  // whole for the next try.
  for (const Work& work : unsaved_) TRY(work(opened));
  TRY(load(opened));
  unsaved_.clear();
  return opened;
}

sqlite::Result<sqlite::Connection> AppDb::replace_damaged_file() {
  const auto folder = fs::openDir(fs::here, folder_);
  if (!folder) return std::unexpected(sqlite::Failure{0, fileErrorText(folder.error())});
  const auto lock = fs::acquireLockFile(*folder, "tarv.db.lock", 5000);
  // Another window may have done it meanwhile.
  auto again = open_sound_file();
  if (again || !again.error().damaged()) return again;

  const std::string kept = fmt::format("tarv.db.damaged-{}", clock::nowMs());
  // SQLite's side files belong to the main one and must move with it, or they would lie beside the
  // new database. They may be missing, which is no failure.
  for (const char* end : {"", "-wal", "-shm"}) {
    const auto moved =
        fs::renameEntry(*folder, fmt::format("tarv.db{}", end), *folder, fmt::format("{}{}", kept, end));
    if (!moved && moved.error() != Error::FileNotFound) return again;
  }
  problem_ = fmt::format(
      "tarv.db was damaged. Tarv kept it as {} and took over what could still be read of it.", kept);
  auto fresh = TRY(sqlite::Connection::open(path()));
  TRY(migrate(fresh, ""));
  if (auto old = sqlite::Connection::openToRead(folder_ + "/" + kept)) copy_all(*old, fresh);
  TRY(load(fresh));
  return fresh;
}

void AppDb::work_in_memory() {
  in_memory_ = true;
  auto opened = sqlite::Connection::open("");
  // write and read use connection_ unchecked, so the constructor must not end without one.
  if (!opened || !migrate(*opened, "")) throw std::bad_alloc();
  if (auto file = sqlite::Connection::openToRead(path())) copy_all(*file, *opened);
  (void)load(*opened);
  connection_ = std::move(*opened);
}

// Fills a cache of its own and swaps it in at the end: a failed query leaves the old one, and
// views don't wait for the queries.
sqlite::Result<> AppDb::load(sqlite::Connection& connection) {
  Cache cache;
  // Those of single tasks stay in the file: they grow with the tasks.
  auto prefs = TRY(connection.query("SELECT key, value FROM prefs WHERE key NOT GLOB 'turns:*'"));
  while (TRY(prefs.step())) {
    if (auto value = json::parse(prefs.text(1))) cache.prefs[prefs.text(0)] = std::move(*value);
  }
  auto projects = TRY(connection.query("SELECT path, icon, color, pinned, last_used FROM projects"));
  while (TRY(projects.step())) {
    cache.projects[projects.text(0)] = {
        .icon = projects.isNull(1) ? std::nullopt : std::optional(projects.text(1)),
        .color = static_cast<std::uint32_t>(projects.integer(2)),
        .pinned = projects.integer(3) != 0,
        .last_used = projects.integer(4)};
  }
  auto drafts = TRY(connection.query("SELECT cwd, text FROM drafts"));
  while (TRY(drafts.step())) cache.drafts[drafts.text(0)] = drafts.text(1);
  std::unique_lock lock(cache_mutex_);
  cache_ = std::move(cache);
  return {};
}

std::unexpected<std::string> AppDb::failed(const sqlite::Failure& failure) {
  problem_ = fmt::format("tarv.db can't be changed: {}", failure.text);
  return told(failure.text);
}

Outcome<> AppDb::write(const Work& work, const std::function<void(Cache&)>& remember) {
  constexpr std::int64_t between_tries_ms = 2000;
  std::lock_guard lock(mutex_);
  // With the last try at 10,000 ms, a write at 11,500 stays in memory and one at 12,100 tries the
  // file.
  if (in_memory_ && clock::monotonicMs() - last_try_ms_ > between_tries_ms) {
    const auto told_before = problem_;
    if (!open_file()) problem_ = told_before;  // the user knows
  }
  if (const auto done = work(*connection_); !done) return failed(done.error());
  // Kept beyond this call, so a work must own what it captures. One that failed is not replayed.
  if (in_memory_) unsaved_.push_back(work);
  if (remember) {
    std::unique_lock cache_lock(cache_mutex_);
    remember(cache_);
  }
  return {};
}

Outcome<> AppDb::read(const Work& work) {
  std::lock_guard lock(mutex_);
  if (const auto done = work(*connection_); !done) return told(done.error().text);
  return {};
}

std::optional<std::string> AppDb::take_problem() {
  std::lock_guard lock(mutex_);
  return std::exchange(problem_, std::nullopt);
}

}  // namespace tarv::db
