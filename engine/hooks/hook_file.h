// One file that configures hooks. A mistake in it costs only what it stands in.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/base/digest/digest.h"
#include "engine/hooks/event.h"
#include "engine/hooks/matcher.h"

namespace tarv::hooks {

// Where a hook comes from, as `tarv hook` names it.
enum class Source : std::uint8_t {
  profile,        // hooks.json in the engine's home folder
  workspace,      // what that file says of one workspace
  project,        // .tarv/hooks.json of a workspace
  claudeUser,     // .claude/settings.json in the user's home folder
  claudeProject,  // .claude/settings.json and settings.local.json of a workspace
};
std::string_view sourceName(Source source);
// Comes with the workspace itself, so that somebody else may have written it.
inline bool comesWithProject(Source source) {
  return source == Source::project || source == Source::claudeProject;
}
// Its scripts know tools and their arguments by other names than ours.
inline bool usesOutsideNames(Source source) {
  return source == Source::claudeUser || source == Source::claudeProject;
}

struct Hook {
  std::string id;
  HookEvent event{};
  std::string matcherText;
  Matcher matcher;
  std::vector<std::string> command;  // a program with its arguments, or one text
  bool shell = false;                // that text is for /bin/sh
  std::uint32_t timeoutMs = 60'000;
  bool blockOnFailure = false;
  Source source{};
  std::string path;        // of the entry in its file: hooks.PreToolUse[0].hooks[1]
  digest::Bytes32 digest;  // of everything that counts when it runs
};

// The command as a person reads it.
std::string commandText(const Hook& hook);
bool isValidHookId(std::string_view id);

struct FileProblem {
  std::string path;  // of the value; empty for the whole file
  std::string message;
};

struct HookFile {
  std::vector<Hook> hooks;
  std::vector<FileProblem> problems;
  bool claudeSettings = false;  // the user wants the hooks of .claude/settings.json, too

  // What an approval of this source's hooks in the file holds for.
  digest::Bytes32 sourceDigest(Source source) const;
};

// `source` says which kind of file it is. Of the profile's, the entry of this workspace is read as well.
HookFile parseHookFile(std::string_view text, Source source, std::string_view workspace);

}  // namespace tarv::hooks
