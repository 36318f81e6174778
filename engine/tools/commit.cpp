#include <fmt/format.h>

#include "engine/base/files/durable.h"
#include "engine/base/files/io.h"
#include "engine/base/files/paths.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/display_text.h"
#include "engine/tools/mutation_steps.h"
#include "native/random.h"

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
RejectionReason reasonFor(Error error, RejectionReason whenChanged) {
  return meansChanged(error) ? whenChanged : RejectionReason::ioFailure;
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
    if (!doubt) return {};
    removeStaged();
    return std::unexpected(Rejection{*doubt, removeCreatedFolders()});
  }

  std::expected<void, Rejection> verify() {
    Doubt doubt = bound() ? openParent() : RejectionReason::bindingMismatch;
    if (!doubt) doubt = checkFile(std::nullopt);
    if (doubt) return std::unexpected(Rejection{*doubt});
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

  Doubt replace() {
    if (auto doubt = openParent()) return doubt;
    if (auto doubt = checkFile(std::nullopt)) return doubt;
    if (auto doubt = writeStaged()) return doubt;
    // All that took time. Once more, now that only the rename is left.
    if (auto doubt = checkFile(mode_)) return doubt;
    if (auto doubt = checkStaged()) return doubt;
    if (auto doubt = checkFolders()) return doubt;
    if (cancel_.cancelled()) return RejectionReason::cancelled;
    if (mutation_.spent.exchange(true)) return RejectionReason::spent;
    return moveIntoPlace();
  }

  // Opens the approved folders one by one and makes those that were missing.
  Doubt openParent() {
    auto folder = openFolder(fs::here, target_.root);
    if (!folder) return reasonFor(folder.error(), RejectionReason::traversalChanged);
    if (seen(*folder) != target_.rootSeen) return RejectionReason::traversalChanged;
    for (std::size_t i = 0; i < target_.folders.size(); ++i) {
      const ApprovedTarget::Folder& step = target_.folders[i];
      if (!step.seen) {
        auto made = fs::makeDir(*folder, step.name);
        if (!made) return reasonFor(made.error(), RejectionReason::traversalChanged);
      }
      auto next = openFolder(*folder, step.name);
      auto object = next ? seen(*next) : Result<SeenObject>(fail(next.error()));
      if (!object) {
        if (!step.seen) (void)io().removeFolder(*folder, step.name);
        return reasonFor(object.error(), RejectionReason::traversalChanged);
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
  Doubt checkFile(std::optional<std::uint32_t> mode) {
    const auto info = fs::statPath(parent_, target_.name);
    if (!mutation_.before) {
      if (info) return RejectionReason::stalePreimage;
      if (info.error() == Error::FileNotFound) return {};
      return reasonFor(info.error(), RejectionReason::stalePreimage);
    }
    if (!info) return reasonFor(info.error(), RejectionReason::stalePreimage);
    if (seen(*info) != target_.seen || info->size != mutation_.before->size() ||
        (mode && info->mode != *mode))
      return RejectionReason::stalePreimage;
    if (info->readOnly()) return RejectionReason::ioFailure;
    mode_ = info->mode;

    auto file = fs::openRegularFile(parent_, target_.name, {.severalLinks = true});
    if (!file) return reasonFor(file.error(), RejectionReason::stalePreimage);
    const auto opened = seen(*file);
    const auto content = fs::readWhole(*file, maxFileBytes);
    if (!opened || (!content && content.error() != Error::StreamTooLong)) return RejectionReason::ioFailure;
    if (*opened != target_.seen || !content || *content != *mutation_.before)
      return RejectionReason::stalePreimage;
    original_ = std::move(*file);
    return {};
  }

  Doubt writeStaged() {
    constexpr std::size_t chunk = 64u << 10;
    unsigned char random[16];
    native::randomBytes(random);
    stagedName_ = fmt::format(".tarv-stage-{:02x}", fmt::join(random, ""));
    auto file = fs::open(parent_, stagedName_,
                         {.access = native::Access::readWrite,
                          .create = native::Create::newOnly,
                          .followLinks = false,
                          .mode = mode_ ? *mode_ & 0700 : 0666});
    if (!file) return RejectionReason::ioFailure;
    staged_ = std::move(*file);
    const auto object = seen(staged_);
    if (!object) return RejectionReason::ioFailure;
    stagedSeen_ = *object;
    if (original_) native::copyOwner(original_, staged_);
    if (mode_ && !io().setMode(staged_, *mode_)) return RejectionReason::ioFailure;
    const std::string_view content = mutation_.after;
    for (std::size_t at = 0; at < content.size(); at += chunk) {
      if (cancel_.cancelled()) return RejectionReason::cancelled;
      if (!fs::writeAllAt(staged_, content.substr(at, chunk), at)) return RejectionReason::ioFailure;
    }
    if (!fs::sync(staged_)) return RejectionReason::ioFailure;
    return {};
  }

  // The staged file is ours, under its name, and holds what was written.
  Doubt checkStaged() {
    const auto named = fs::statPath(parent_, stagedName_);
    if (!named) return reasonFor(named.error(), RejectionReason::stagedSourceChanged);
    if (seen(*named) != stagedSeen_ || named->links != 1) return RejectionReason::stagedSourceChanged;
    const auto content = fs::readWhole(staged_, maxFileBytes);
    if (!content && content.error() != Error::StreamTooLong) return RejectionReason::ioFailure;
    if (!content || *content != mutation_.after) return RejectionReason::stagedSourceChanged;
    return {};
  }

  // The approved path still leads to the folder that is open.
  Doubt checkFolders() {
    auto folder = openCheckedFolder(target_.folders.size());
    if (!folder) return reasonFor(folder.error(), RejectionReason::traversalChanged);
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
    for (int wait = 15;; wait *= 2) {
      const auto moved =
          io().rename(parent_, stagedName_, parent_, target_.name, mutation_.before.has_value());
      if (moved) break;
      const Error error = moved.error();
      if (error == Error::PathAlreadyExists) return RejectionReason::stalePreimage;
      const bool mayPass =
          error == Error::AccessDenied || error == Error::PermissionDenied || error == Error::FileBusy;
      if (!mayPass || wait > 480) return RejectionReason::ioFailure;
      clock::sleepMs(wait);
    }
    // The new content stands, whatever becomes of this.
    if (auto folder = fs::open(parent_, ".", {.folder = true})) (void)fs::sync(*folder);
    return {};
  }

  void removeStaged() {
    if (!stagedSeen_) return;
    const auto named = fs::statPath(parent_, stagedName_);
    if (named && seen(*named) == stagedSeen_) (void)fs::deleteFile(parent_, stagedName_);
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
  std::string stagedName_;
  fs::File staged_;
  std::optional<SeenObject> stagedSeen_;
};

}  // namespace

std::expected<void, Rejection> commit(const ToolCall& call, PreparedFileMutation& mutation,
                                      const CancelToken& cancel) {
  return Commit(call, mutation, cancel).run();
}

std::expected<void, Rejection> verify(const ToolCall& call, PreparedFileMutation& mutation) {
  return Commit(call, mutation, {}).verify();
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
  if (!residue.empty()) text += "; approved parent cleanup residue:";
  for (const CleanupResidue& left : residue)
    text += fmt::format(" {} ({})", text::truncateWithEllipsis(left.path, 4096), left.state);
  return text;
}

}  // namespace tarv::fileMutation
