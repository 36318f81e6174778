#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/display_text.h"
#include "engine/tools/mutation_steps.h"
#include "engine/tools/staged_file.h"

namespace tarv::fileMutation {
namespace {

using runtime::io;
using Doubt = std::optional<RejectionReason>;  // nothing: go on

// Whether the error means that something else stands at the name than what was approved.
bool meansChanged(Error error) {
  switch (error) {
    case Error::PathAlreadyExists:
    case Error::SymLinkLoop:
    case Error::FileNotFound:
    case Error::NotDir:
    case Error::IsDir:
    case Error::DurablePathUnsafe:
      return true;
    default:
      return false;
  }
}

std::string causeText(Error error) {
  switch (error) {
    case Error::AccessDenied:
    case Error::PermissionDenied:
      return "the system lets tarv write neither the file nor into its folder";
    case Error::DeviceBusy:
      return "it can't be replaced, since it is mounted by itself; change it with a shell command";
    default:
      return errorMessage(error);
  }
}

class Commit {
 public:
  Commit(const ToolCall& call, PreparedFileMutation& mutation, const CancelToken& cancel)
      : call_(call), mutation_(mutation), target_(mutation.target), cancel_(cancel) {}

  std::expected<void, Rejection> run() {
    if (!bound()) return std::unexpected(Rejection{RejectionReason::bindingMismatch});
    if (mutation_.spent) return std::unexpected(Rejection{RejectionReason::spent});
    if (cancel_.cancelled()) return std::unexpected(Rejection{RejectionReason::cancelled});
    durable::checkMutationHook();
    const Doubt doubt = replace();
    staged_.remove();
    if (!doubt) return {};
    return std::unexpected(Rejection{*doubt, removeCreatedFolders(), std::move(cause_)});
  }

  std::expected<void, Rejection> verify() {
    Doubt doubt = bound() ? openParent() : RejectionReason::bindingMismatch;
    if (!doubt) doubt = checkFile();
    if (doubt) return std::unexpected(Rejection{*doubt, {}, std::move(cause_)});
    return {};
  }

 private:
  struct Created {
    std::size_t index;  // among the target's folders
    SeenObject seen;
  };

  bool bound() const {
    return call_.id == mutation_.callId && call_.name == mutation_.toolName &&
           call_.name == (mutation_.edit ? "edit_file" : "write_file") &&
           digest::sha256(call_.arguments) == mutation_.argumentsDigest;
  }

  Doubt failedFor(Error error) {
    cause_ = fmt::format("{}: {}", target_.path, causeText(error));
    return RejectionReason::ioFailure;
  }
  Doubt doubtFor(Error error, RejectionReason whenChanged) {
    return meansChanged(error) ? whenChanged : failedFor(error);
  }

  Doubt replace() {
    if (auto doubt = openParent()) return doubt;
    if (auto doubt = checkFile()) return doubt;
    const auto written = writeStaged();
    if (!written && written.error() == Error::Cancelled) return RejectionReason::cancelled;
    if (!written) return failedFor(written.error());
    // All that took time. Once more, now that only the swap is left.
    lockFolder();
    if (auto doubt = checkFile()) return doubt;
    const auto whole = staged_.holds(mutation_.after);
    if (!whole) return doubtFor(whole.error(), RejectionReason::stagedSourceChanged);
    if (!*whole) return RejectionReason::stagedSourceChanged;
    if (auto doubt = checkFolders()) return doubt;
    if (cancel_.cancelled()) return RejectionReason::cancelled;
    if (mutation_.spent.exchange(true)) return RejectionReason::spent;
    return moveIntoPlace();
  }

  // Opens the approved folders one by one and makes those that were missing.
  Doubt openParent() {
    auto folder = openFolder(fs::here, target_.root);
    if (!folder) return doubtFor(folder.error(), RejectionReason::traversalChanged);
    if (seen(*folder) != target_.rootSeen) return RejectionReason::traversalChanged;
    for (std::size_t i = 0; i < target_.folders.size(); ++i) {
      const ApprovedTarget::Folder& step = target_.folders[i];
      if (!step.seen) {
        auto made = fs::makeDir(*folder, step.name);
        if (!made) return doubtFor(made.error(), RejectionReason::traversalChanged);
      }
      auto next = openFolder(*folder, step.name);
      auto object = next ? seen(*next) : Result<SeenObject>(fail(next.error()));
      if (!object) {
        if (!step.seen) (void)io().removeFolder(*folder, step.name);
        return doubtFor(object.error(), RejectionReason::traversalChanged);
      }
      if (!step.seen)
        created_.push_back({i, *object});
      else if (*object != *step.seen)
        return RejectionReason::traversalChanged;
      folder = std::move(next);
    }
    parent_ = std::move(*folder);
    return {};
  }

  // The target is still the file that was previewed, or is still missing.
  Doubt checkFile() {
    const auto info = fs::statPath(parent_, target_.name);
    if (!mutation_.before) {
      if (info) return RejectionReason::stalePreimage;
      if (info.error() == Error::FileNotFound) return {};
      return doubtFor(info.error(), RejectionReason::stalePreimage);
    }
    if (!info) return doubtFor(info.error(), RejectionReason::stalePreimage);
    if (seen(*info) != target_.seen || (mode_ && info->mode != *mode_)) return RejectionReason::stalePreimage;
    if (info->readOnly()) {
      cause_ = target_.path + ": the file is write-protected";
      return RejectionReason::ioFailure;
    }
    mode_ = info->mode;
    const auto same = holdsBefore(target_.name, &original_);
    if (!same) return doubtFor(same.error(), RejectionReason::stalePreimage);
    return *same ? Doubt() : RejectionReason::stalePreimage;
  }

  // Whether the file of that name is the one that was previewed, by all that users see of it.
  Result<bool> holdsBefore(std::string_view name, fs::File* opened = nullptr) const {
    fs::File file = TRY(fs::openRegularFile(parent_, name, {.severalLinks = true}));
    const fs::FileInfo info = TRY(fs::statFile(file));
    if (info.size != mutation_.before->size() || info.mode != *mode_) return false;
    const auto content = fs::readWhole(file, mutation_.before->size());
    if (!content && content.error() != Error::StreamTooLong) return fail(content.error());
    if (opened) *opened = std::move(file);
    return content == *mutation_.before;
  }

  Result<> writeStaged() {
    TRY(staged_.create(parent_, paths::parent(target_.path).value_or("/"), original_));
    return staged_.write(mutation_.after, cancel_);
  }

  // Runs of tarv look at the folder's files and swap one, each in its turn. Other programs don't ask.
  void lockFolder() {
    constexpr int longestMs = 5000;
    auto folder = fs::open(parent_, ".", {.folder = true});
    if (!folder) return;
    lock_.emplace(std::move(*folder));
    for (int waited = 0; waited < longestMs && !cancel_.cancelled(); waited += 5) {
      if (fs::lockFile(lock_->file()).value_or(true)) return;
      clock::sleepMs(5);
    }
  }

  // The approved path still leads to the folder that is open.
  Doubt checkFolders() {
    auto folder = openCheckedFolder(target_.folders.size());
    if (!folder) return doubtFor(folder.error(), RejectionReason::traversalChanged);
    return {};
  }

  // Walks to the folder above step `count` of the path; NotDir when something else took a place on the way.
  Result<fs::Folder> openCheckedFolder(std::size_t count) const {
    fs::Folder folder = TRY(openFolder(fs::here, target_.root));
    if (TRY(seen(folder)) != target_.rootSeen) return fail(Error::NotDir);
    for (std::size_t i = 0; i < count; ++i) {
      folder = TRY(openFolder(folder, target_.folders[i].name));
      if (TRY(seen(folder)) != expected(i)) return fail(Error::NotDir);
    }
    return folder;
  }

  std::optional<SeenObject> expected(std::size_t index) const {
    if (target_.folders[index].seen) return target_.folders[index].seen;
    const auto made = std::ranges::find(created_, index, &Created::index);
    return made == created_.end() ? std::nullopt : std::optional(made->seen);
  }

  Doubt moveIntoPlace() {
    auto moved = mutation_.before ? exchange() : rename();
    if (!moved && moved.error() == Error::OperationUnsupported) moved = rename();
    if (!moved && moved.error() == Error::PathAlreadyExists) return RejectionReason::stalePreimage;
    if (!moved) return doubtFor(moved.error(), RejectionReason::stalePreimage);
    if (!*moved) return RejectionReason::stalePreimage;
    // The new content stands, whatever becomes of this.
    if (lock_) (void)fs::sync(lock_->file());
    return {};
  }

  Result<bool> rename() {
    TRY(io().rename(parent_, staged_.name(), parent_, target_.name, mutation_.before.has_value()));
    return true;
  }

  // False when the file was saved between the last look and the swap. It comes out of the swap and is put
  // back; what was saved once more in that moment comes out then, and goes back too.
  Result<bool> exchange() {
    TRY(io().exchange(parent_, staged_.name(), target_.name));
    if (holdsBefore(staged_.name()).value_or(false)) return true;
    std::uint64_t expected = TRY(fs::statFile(staged_.file())).id;
    for (;;) {
      const auto saved = fs::statPath(parent_, staged_.name());
      const auto back = io().exchange(parent_, staged_.name(), target_.name);
      if (!back && back.error() != Error::FileNotFound) staged_.letGo();
      const auto out = fs::statPath(parent_, staged_.name());
      if (!saved || !back || !out || out->id == expected) return false;
      expected = saved->id;
    }
  }

  std::vector<CleanupResidue> removeCreatedFolders() {
    std::vector<CleanupResidue> residue;
    for (; !created_.empty(); created_.pop_back()) {
      const std::size_t index = created_.back().index;
      const std::string& name = target_.folders[index].name;
      auto above = openCheckedFolder(index);
      auto folder = above ? openFolder(*above, name) : Result<fs::Folder>(fail(above.error()));
      if (above && !folder && folder.error() == Error::FileNotFound) continue;
      std::string_view state;
      if (!folder || seen(*folder) != created_.back().seen) {
        state = "identity_changed";
      } else {
        const auto removed = io().removeFolder(*above, name);
        if (removed) continue;
        state = removed.error() == Error::DirNotEmpty ? "not_empty" : "remove_failed";
      }
      std::string path = target_.root;
      for (std::size_t i = 0; i <= index; ++i) path = paths::join({path, target_.folders[i].name});
      residue.push_back({std::move(path), state});
    }
    return residue;
  }

  const ToolCall& call_;
  PreparedFileMutation& mutation_;
  const ApprovedTarget& target_;
  const CancelToken& cancel_;

  fs::Folder parent_;
  fs::File original_;  // that is replaced; none for a new file
  std::optional<std::uint32_t> mode_;
  std::vector<Created> created_;
  StagedFile staged_;
  std::optional<fs::LockFile> lock_;
  std::string cause_;  // of an ioFailure
};

}  // namespace

std::expected<void, Rejection> commit(const ToolCall& call, PreparedFileMutation& mutation,
                                      const CancelToken& cancel) {
  return Commit(call, mutation, cancel).run();
}

std::expected<void, Rejection> verify(const ToolCall& call, PreparedFileMutation& mutation) {
  return Commit(call, mutation, {}).verify();
}

std::string Rejection::shortText() const {
  switch (reason) {
    case RejectionReason::stalePreimage:
      return "stale preview";
    case RejectionReason::cancelled:
      return "cancelled";
    default:
      return cause.empty() ? "rejected" : cause;
  }
}

std::string Rejection::text() const {
  static constexpr std::string_view texts[] = {
      "file mutation rejected because the approved call no longer matches",
      "file mutation rejected because the file changed after preview; make a new tool call for a fresh "
      "preview",
      "file mutation cancelled before commit",
      "file mutation rejected because the approved path traversal changed",
      "file mutation rejected because the staged file changed before commit",
      "file mutation failed before commit",
      "file mutation result contract is invalid",
  };
  std::string text(texts[static_cast<std::size_t>(reason)]);
  if (!cause.empty()) text += "; " + cause;
  if (!residue.empty()) text += "; approved parent cleanup residue:";
  for (const CleanupResidue& left : residue)
    text += fmt::format(" {} ({})", text::truncateWithEllipsis(left.path, 4096), left.state);
  return text;
}

}  // namespace tarv::fileMutation
