// All hooks of one workspace as its files hold them, and which of them may run.
#pragma once

#include "engine/hooks/trust_store.h"

namespace tarv::hooks {

// The hooks of one source in one file: the user agrees to them together.
struct Group {
  std::string path;
  Source source{};
  digest::Bytes32 digest{};
  Trust trust = Trust::waiting;
};

struct ConfiguredHook {
  Hook hook;
  std::size_t group = 0;
  bool disabled = false;  // by the user, in this workspace
};

struct SetProblem {
  std::string file;
  std::string path;  // in the file; may be empty
  std::string message;
};

// What a file looked like; nothing for one that was not there.
struct WatchedFile {
  std::string path;
  std::optional<fs::FileInfo> seen;

  bool isUnchanged() const;
};

struct HookSet {
  std::string workspace;
  std::string home;                   // the engine's folder; may be empty
  std::vector<ConfiguredHook> hooks;  // in the order in which they run
  std::vector<Group> groups;
  std::vector<SetProblem> problems;
  std::vector<WatchedFile> watched;
  bool folderTrusted = false;
  bool trustRefused = false;  // the trust file can't be used: no hook may run

  // Those that have changed may: they are looked at once more, and then object.
  bool mayRun(const ConfiguredHook& hook) const {
    return !trustRefused && !hook.disabled && groupOf(hook).trust != Trust::waiting;
  }
  const Group& groupOf(const ConfiguredHook& hook) const { return groups[hook.group]; }
  // How `tarv hook` and the status line count it.
  bool hasTrust(const ConfiguredHook& hook, Trust trust) const {
    return !hook.disabled && groupOf(hook).trust == trust;
  }
};

// "~/.tarv/hooks.json", fit to be shown.
std::string shownPath(const HookSet& set, std::string_view path);

// Without a home folder only the project's own hooks are there, and none may run.
HookSet loadHookSet(const std::optional<std::string>& userHome, const std::string& workspace);

// As which a file with such hooks is read.
inline Source fileSource(Source source) {
  return source == Source::workspace ? Source::profile : source;
}
// The hooks of one file as it is now. Nothing when the file is missing or can't be used; then `problem` says
// why, unless it is missing.
std::optional<HookFile> readHookFile(const std::string& path, Source source, std::string_view workspace,
                                     std::string& problem);

}  // namespace tarv::hooks
