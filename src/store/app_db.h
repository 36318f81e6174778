// The open tarv.db: one for the process, with what views read while they draw kept in memory beside it.
//
// When the file can't be used, everything goes on in memory, the user is told, and each later change tries
// the file again. A damaged file is kept under another name; what can be read of it goes into a new one.
#pragma once

#include <map>
#include <mutex>
#include <shared_mutex>

#include "engine/base/json/json.h"
#include "src/store/sqlite.h"
#include "src/text/outcome.h"

namespace tarv::db {

struct Project {
  std::optional<std::string> icon;
  std::uint32_t color = 0;
  bool pinned = false;
  std::int64_t last_used = 0;
};

struct Cache {
  std::map<std::string, json::Value, std::less<>> prefs;
  std::map<std::string, Project, std::less<>> projects;
  std::map<std::string, std::string, std::less<>> drafts;
};

using Work = std::function<sqlite::Result<>(sqlite::Connection&)>;

class AppDb {
 public:
  // An empty folder stands for one that can't be used.
  explicit AppDb(std::string folder);

  // Changes tables and then, when that succeeded, the cache. The work may run a second time, on the file,
  // when that could not be used at first.
  Outcome<> write(const Work& work, const std::function<void(Cache&)>& remember = {});
  Outcome<> read(const Work& work);
  // A quick look at the cache; never waits for the disk.
  template <class Look>
  auto look(const Look& look) const {
    std::shared_lock lock(cache_mutex_);
    return look(cache_);
  }

  // What the user should know about the file, once.
  std::optional<std::string> take_problem();

 private:
  std::string path() const { return folder_ + "/tarv.db"; }
  bool open_file();
  sqlite::Result<sqlite::Connection> open_sound_file();
  sqlite::Result<sqlite::Connection> replace_damaged_file();
  void work_in_memory();
  sqlite::Result<> load(sqlite::Connection& connection);
  std::unexpected<std::string> failed(const sqlite::Failure& failure);

  const std::string folder_;
  std::mutex mutex_;  // before cache_mutex_
  std::optional<sqlite::Connection> connection_;
  bool in_memory_ = false;
  std::int64_t last_try_ms_ = 0;
  std::vector<Work> unsaved_;  // changes that are only in memory
  std::optional<std::string> problem_;

  mutable std::shared_mutex cache_mutex_;
  Cache cache_;
};

// The process's own, opened at first use.
AppDb& app_db();
// Forgets it: the next use opens the file of the home folder as it then is. For tests, and for the end of the
// process.
void close();

}  // namespace tarv::db
