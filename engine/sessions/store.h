// The folder that holds all sessions of a user, sessions/v2 in the engine's home, and its index.
#pragma once

#include <mutex>

#include "engine/sessions/index_file.h"

namespace tarv::sessions {

// Touches nothing until it is asked for something. Shared by everything that has a session of it open.
class SessionStore {
 public:
  explicit SessionStore(std::string userHome) : userHome_(std::move(userHome)) {}

  // The open folder, made when missing. SessionPathUnsafe when a link or a file stands in its place.
  Result<const fs::Folder*> root();
  // The same for readers: nothing when there is no store yet.
  Result<const fs::Folder*> existingRoot();

  // The folder around it, where sessions of the previous format lie. Nothing when it is missing.
  Result<std::optional<fs::Folder>> previousStore() const;

  // Nothing when there is no such folder. InvalidArgument for what is no session id.
  Result<std::optional<fs::Folder>> sessionFolder(std::string_view id);

  // False, with a trace, when it can't be written: listings mend the index.
  bool updateIndex(const IndexedSession& entry);
  IndexFile& index() { return index_; }

  const std::string& userHome() const { return userHome_; }
  std::string path() const;

 private:
  const std::string userHome_;
  std::mutex mutex_;
  fs::Folder root_;
  IndexFile index_;
};

}  // namespace tarv::sessions
