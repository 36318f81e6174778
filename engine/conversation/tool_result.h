// The stored result of a tool call: what the model read, and what a person is shown of it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/conversation/image.h"

namespace tarv {

enum class DiffLineKind : std::uint8_t { context, addition, deletion, elision, notice };

struct DiffLine {
  std::string text;
  std::optional<std::uint32_t> oldLine;  // from 1
  std::optional<std::uint32_t> newLine;
  DiffLineKind kind = DiffLineKind::context;

  bool operator==(const DiffLine&) const = default;
};

// How the change of one file is shown.
struct FilePresentation {
  std::string path;
  bool edited = false;  // else the file was added
  std::vector<DiffLine> lines;
  std::uint64_t additions = 0;
  std::uint64_t deletions = 0;
  bool truncated = false;
  std::optional<std::string> previousContent;
  std::optional<std::string> afterContent;
  std::optional<std::pair<std::uint64_t, std::string>> lifecycleId;  // turn id, call id
  std::string contentHandle;                                         // a saved diff; may be empty
  std::optional<std::vector<DiffLine>> reviewLines;

  bool operator==(const FilePresentation&) const = default;
};

// A command's saved output.
struct OutputHandle {
  std::string handle;  // empty: there was output, but it was not kept
  std::uint64_t framedBytes = 0;

  bool operator==(const OutputHandle&) const = default;
};

struct ProcessOutcome {
  enum class Kind : std::uint8_t { exitCode, signal, timedOut, outputCaptureFailed };
  Kind kind = Kind::exitCode;
  std::int64_t value = 0;  // exit code or signal

  bool operator==(const ProcessOutcome&) const = default;
};

struct TerminalOutcome {
  enum class Kind : std::uint8_t { started, conditionMet, safetyCeiling, cancelled, exited, signal, failed };
  enum class Failure : std::uint8_t {
    invalidRequest,
    pathOutsideWorkspace,
    unsupportedHost,
    shellUnavailable,
    ptyUnavailable,
    startupFailed,
    processIdentityUnavailable,
    sessionLost,
    sessionNotFound,
    invalidLifecycle,
    authorityDenied,
    authorityRetired,
    leaseConflict,
    cursorGap,
    screenUnavailable,
    protocolIncompatible,
    capacityExceeded,
    cancelled,
  };
  Kind kind = Kind::started;
  std::int64_t value = 0;  // exit code or signal
  Failure failure = Failure::invalidRequest;

  bool operator==(const TerminalOutcome&) const = default;
};

// What an earlier call was about, by its kind and its subject.
struct OpenedRecord {
  enum class Kind : std::uint8_t { read, search, run, fetch, edit, write, mcp };
  Kind kind = Kind::read;
  std::string target;

  bool operator==(const OpenedRecord&) const = default;
};

struct ToolResult {
  std::string callId;
  std::string toolName;
  std::string output;  // what the model read
  bool failed = false;
  bool truncated = false;
  bool providerNative = false;  // the provider ran the call
  bool reviewFeedback = false;  // holds the safety review's advice

  std::string outputHandle;  // of the whole output where it was saved; may be empty
  std::optional<std::string> preview;
  std::uint64_t outputBytes = 0;  // of the whole output
  std::uint64_t storedBytes = 0;  // of what was kept
  std::int64_t createdAtMs = 0;

  std::vector<ToolImage> images;
  std::string imageHandle;  // may be empty
  std::vector<std::string> permissionFeedback;
  Shared<FilePresentation> file;
  std::optional<OutputHandle> replay;
  std::optional<ProcessOutcome> process;
  std::optional<TerminalOutcome> terminal;

  std::optional<std::string> displayOutput;  // for the user, where it is not the output
  std::optional<OpenedRecord> opened;        // read_tool_result: which earlier call it opened again
  bool subagentStarted = false;

  bool operator==(const ToolResult&) const = default;
};

}  // namespace tarv
