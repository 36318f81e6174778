// How write_file and edit_file change a file: prepare() reads it and makes the new content, somebody agrees
// to the preview, commit() puts the new content in place. Whatever happens in between, the file holds the old
// or the new content, and the model learns why a change was refused.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/cancel.h"
#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/conversation/approval.h"
#include "engine/conversation/tool.h"

namespace tarv {

struct EditReplacement {
  std::string oldText;
  std::string newText;
  bool all = false;  // else it must occur exactly once
};

struct FileMutationRequest {
  std::string path;  // as the model wrote it
  bool edit = false;
  std::string content;                        // write_file
  std::vector<EditReplacement> replacements;  // edit_file: each works on what the one before made
};

// An object on the disk, told from any other that takes its name.
struct SeenObject {
  std::uint64_t id = 0;
  fs::FileKind kind = fs::FileKind::other;

  bool operator==(const SeenObject&) const = default;
};

// Where a change goes, and what stood there when it was judged.
struct ApprovedTarget {
  struct Folder {
    std::string name;
    std::optional<SeenObject> seen;  // nothing: it did not exist

    bool operator==(const Folder&) const = default;
  };

  std::string path;   // absolute, without links
  std::string named;  // the same as the model wrote it: links may lead from there to `path`
  std::string root;   // the workspace, or "/" for a target elsewhere
  SeenObject rootSeen;
  std::vector<Folder> folders;  // from the root down to the file's own
  std::string name;
  std::optional<SeenObject> seen;
  bool outsideWorkspace = false;

  bool operator==(const ApprovedTarget&) const = default;
};

struct PreparedFileMutation {
  std::string callId;
  std::string toolName;
  digest::Bytes32 argumentsDigest{};  // binds the change to the call that was judged
  bool edit = false;
  ApprovedTarget target;
  std::optional<std::string> before;  // nothing: there was no such file
  std::string after;
  DiffPreview preview;
  std::vector<native::Handle> held;  // folders and file, so that nothing else gets their identity
  std::atomic<bool> spent = false;   // committed, or given up at the last step: never to be tried again
};

namespace workspaceTarget {

// The path that a model wrote, with links followed. With `mayBeMissing`, the file and its folders need not
// exist.
// Errors as in paths.h.
Result<ApprovedTarget> resolve(std::string_view workspace, std::string_view path, bool mayBeMissing);

// "file mutation target resolution failed: file_not_found"; nothing for failures of the system, which end the
// call as errors.
std::optional<std::string> failureText(Error error);

}  // namespace workspaceTarget

namespace fileMutation {

inline constexpr std::size_t maxFileBytes = 16u << 20;

// Why a change can't be made.
struct Refusal {
  std::string text;           // for the model
  Error error = Error::None;  // or a failure of the machine, which ends the call without a text
};
using Prepared = std::expected<std::unique_ptr<PreparedFileMutation>, Refusal>;

// `target` as the permission engine resolved it; without one the request's own path is resolved. With
// `quoteFile`, refusals may quote lines of the file: only for callers that may read it.
Prepared prepare(const ToolCall& call, const FileMutationRequest& request, std::string_view workspace,
                 const ApprovedTarget* target, bool quoteFile);

enum class RejectionReason : std::uint8_t {
  bindingMismatch,
  stalePreimage,
  cancelled,
  traversalChanged,
  stagedSourceChanged,
  ioFailure,
  spent,
};

// A folder that was made for the file and could not be removed again.
struct CleanupResidue {
  std::string path;
  std::string_view state;
};

struct Rejection {
  RejectionReason reason = RejectionReason::ioFailure;
  std::vector<CleanupResidue> residue;
  std::string cause = {};  // of an ioFailure: the file and what is wrong

  std::string text() const;       // for the model
  std::string shortText() const;  // for the user
};

std::expected<void, Rejection> commit(const ToolCall& call, PreparedFileMutation& mutation,
                                      const CancelToken& cancel);
// For a change that leaves the content as it was: whether commit() would still find that content there.
std::expected<void, Rejection> verify(const ToolCall& call, PreparedFileMutation& mutation);

}  // namespace fileMutation
}  // namespace tarv
