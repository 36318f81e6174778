// What the user has allowed to run: hooks-trust.json in the engine's home folder. No hook runs without it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/json/json.h"
#include "engine/hooks/hook_file.h"

namespace tarv::hooks {

enum class Trust : std::uint8_t {
  trusted,
  waiting,  // nobody has agreed to it yet
  changed,  // it is not what the user has agreed to
};

// Hooks of one source in one file, as the user has seen them.
struct Approval {
  std::string path;
  std::optional<std::string> workspace;  // for hooks that the user's own file holds for one workspace
  std::string hooksSha256;

  bool operator==(const Approval&) const = default;
};

struct DisabledHook {
  std::string workspace;
  std::string id;

  bool operator==(const DisabledHook&) const = default;
};

struct TrustStore {
  std::vector<std::string> folders;  // workspaces whose own hooks may run once they are approved, too
  std::vector<Approval> approvals;
  std::vector<DisabledHook> disabled;
  json::Array others;  // entries that hooks have no use for; they are kept

  bool trustsFolder(std::string_view folder) const {
    return std::ranges::find(folders, folder) != folders.end();
  }
  bool isDisabled(std::string_view workspace, std::string_view id) const;
  Trust judge(Source source, std::string_view path, const digest::Bytes32& digest,
              std::string_view workspace) const;

  // Each tells whether that changed anything.
  bool addFolder(std::string_view folder);
  bool approve(Source source, std::string_view path, const digest::Bytes32& digest,
               std::string_view workspace);
  bool setDisabled(std::string_view workspace, std::string_view id, bool disabled);
};

std::string trustPath(std::string_view userHome);

// A missing file is an empty store. Errors: TrustFileUnsafe (others can write it), TrustFileNotRegular,
// TrustFileInvalid, TrustFileUnreadable. After any of them no hook may run.
Result<TrustStore> readTrust(const std::string& path);
// What the user is told of such an error; the file's path stands before it.
std::string_view trustProblem(Error error);

// Reads the store for a change while no other process can. Errors: TrustFileBusy, those of readTrust and of
// the home folder.
class TrustEdit {
 public:
  static Result<TrustEdit> begin(std::string_view userHome);
  Result<> save();

  TrustStore store;

 private:
  TrustEdit(HomeDir home, fs::LockFile lock) : home_(std::move(home)), lock_(std::move(lock)) {}

  HomeDir home_;
  fs::LockFile lock_;
};

}  // namespace tarv::hooks
