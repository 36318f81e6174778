// What a session remembers of the permissions that were given in it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace tarv {

// Given for the rest of the session. Ends with it; never stored.
struct SessionGrant {
  std::string kind;              // what rules call the tool: "bash", "edit", "web_fetch" …
  std::string pattern;           // over the call's subject
  std::uint64_t generation = 0;  // commands: of the startup files that it was given under

  bool operator==(const SessionGrant&) const = default;
};

// One stored decision about one exact action.
struct StoredPermission {
  enum class Kind : std::uint8_t { command, fileMutation, structuredTool };

  std::uint64_t id = 0;          // from 1
  std::uint64_t generation = 0;  // at least the id
  Kind kind = Kind::command;
  std::string canonical;                  // 1 to 4096 bytes: the exact action
  std::array<std::uint8_t, 32> digest{};  // SHA-256 of it
  std::string display;                    // 1 to 4096 bytes
  bool deny = false;

  bool operator==(const StoredPermission&) const = default;
};

// How a command runs that nobody agreed to.
struct UnaskedCommand {
  std::string text;         // in place of the call's
  bool cleanShell = false;  // without the user's start-up files, whatever the call says

  bool operator==(const UnaskedCommand&) const = default;
};

struct PermissionState {
  std::uint64_t nextGeneration = 1;     // above every id and generation
  std::vector<StoredPermission> rules;  // at most 1024

  bool operator==(const PermissionState&) const = default;
};

}  // namespace tarv
