/*
 * Turns a request to write or edit a file into a PreparedFileMutation with the old bytes, the new
 * bytes and a diff preview, and writes nothing to the disk. prepare resolves the path, then
 * readBefore walks from the root to the file and compares what it opens with the identities kept
 * in the target. newContent works on the bytes read there. The opened handles move into the
 * mutation, which owns them from then on. The first failure ends the work with a Refusal.
 */
#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/line_diff.h"
#include "engine/tools/mutation_steps.h"
#include "engine/tools/replacement.h"
#include "engine/tools/tool_paths.h"

namespace tarv::fileMutation {
namespace {

constexpr std::size_t maxBothBytes = 32u << 20;
constexpr std::size_t maxPathBytes = 4096;

std::unexpected<Refusal> refuse(std::string_view why) {
  return std::unexpected(Refusal{fmt::format("file mutation preparation failed: {}", why)});
}
std::unexpected<Refusal> refuseFor(Error error, std::string_view why) {
  // A system failure goes on as the error with an empty text; another error gives way to the
  // stated reason.
  return isSystemFailure(error) ? std::unexpected(Refusal{{}, error}) : refuse(why);
}
constexpr std::string_view identityChanged = "approved filesystem identity changed";

// The file's bytes, or none where a new file may come. The disk must look as it did to the target's judge.
std::expected<std::optional<std::string>, Refusal> readBefore(const ApprovedTarget& target, bool edit,
                                                              std::vector<native::Handle>& held) {
  auto folder = openFolder(fs::here, target.root);
  if (!folder) return refuseFor(folder.error(), identityChanged);
  if (seen(*folder) != target.rootSeen) return refuse(identityChanged);
  for (const ApprovedTarget::Folder& step : target.folders) {
    auto next = openFolder(*folder, step.name);
    // A missing folder is accepted only if it was missing for the judge, too, and only for a write
    // with no file recorded. A folder that has appeared since is refused below, as its step.seen
    // is empty.
    if (!next && next.error() == Error::FileNotFound && !step.seen) {
      if (edit || target.seen) return refuse(identityChanged);
      return std::nullopt;
    }
    if (!next) return refuseFor(next.error(), identityChanged);
    if (!step.seen || seen(*next) != *step.seen) return refuse(identityChanged);
    held.push_back(std::move(*folder));
    folder = std::move(next);
  }
  auto info = fs::statPath(*folder, target.name);
  if (!info && info.error() == Error::FileNotFound && !target.seen && !edit) return std::nullopt;
  if (!info) return refuseFor(info.error(), identityChanged);
  // A file that has appeared since is refused, so that a write meant to create one doesn't replace
  // it.
  if (!target.seen) return refuse(identityChanged);
  if (!info->isFile() || target.seen->kind != fs::FileKind::regular)
    return refuse("target is not a regular file");

  auto file = fs::openRegularFile(*folder, target.name, {.severalLinks = true});
  if (!file) return refuseFor(file.error(), identityChanged);
  // The stat above went by name, which may lead to another file by now, so the identity is
  // compared on the handle that the bytes come from.
  if (seen(*file) != *target.seen) return refuse(identityChanged);
  auto content = fs::readWhole(*file, maxFileBytes);
  // Only after the read, which still needs the file. held runs from the root down, with the file
  // last.
  held.push_back(std::move(*folder));
  held.push_back(std::move(*file));
  if (content) return std::move(*content);
  if (content.error() == Error::StreamTooLong) {
    return refuse(
        "the file is larger than the 16 MiB limit for edit_file and write_file; make the change with a shell "
        "command instead");
  }
  return refuseFor(content.error(), "unable to read the approved preimage");
}

std::expected<std::string, std::string> newContent(const FileMutationRequest& request,
                                                   const std::optional<std::string>& before, bool quoteFile) {
  if (!request.edit)
    return editFile::withLineEndsOf(before ? std::string_view(*before) : "", request.content);
  const auto isAscii = [](const EditReplacement& replacement) {
    return std::ranges::all_of(replacement.newText, [](char c) { return (c & 0x80) == 0; });
  };
  // In a file with a lone byte E9, the new text "cafe" passes, but "café" is refused, because its
  // last letter would go in as C3 A9. before has a value here, since readBefore returns none only
  // for writes.
  if (!text::isValidUtf8(*before) && !std::ranges::all_of(request.replacements, isAscii)) {
    return std::unexpected(
        "edit_file failed: the file isn't UTF-8 text, and new_string has letters beyond ASCII, which would "
        "be written in another encoding than the rest. Convert the file first, or change it with a shell "
        "command that knows its encoding.");
  }
  return editFile::applyReplacements(*before, request.replacements, quoteFile);
}

// The end of a long path tells more than its beginning.
bool showPath(std::string_view path, DiffPreview& preview) {
  const std::string name = text::sanitized(paths::name(path));
  preview.path = text::sanitized(path);
  if (name.empty() || name.size() + 3 >= maxPathBytes) return false;
  if (preview.path.size() > maxPathBytes) {
    // A path of 5000 bytes is cut at 5000 - 4096 + 3 = 907, which leaves 4093 bytes and 3 for the
    // ellipsis. Stepping over continuation bytes keeps the cut from splitting a character.
    std::size_t cut = preview.path.size() - maxPathBytes + 3;
    while (utf8::isContinuation(preview.path[cut])) ++cut;
    preview.path = "…" + preview.path.substr(cut);
    preview.pathShortened = true;
  }
  // The last match counts, as a folder may bear the same name: in "lib/lib" the offset is 4. It is
  // taken after the cut, so it fits the shortened path.
  preview.nameOffset = preview.path.rfind(name);
  return true;
}

}  // namespace

Prepared prepare(const ToolCall& call, const FileMutationRequest& request, std::string_view workspace,
                 const ApprovedTarget* approved, bool quoteFile) {
  auto resolved = workspaceTarget::resolve(workspace, request.path, !request.edit);
  if (approved) {
    constexpr std::string_view mismatch = "approved target no longer matches the call";
    if (!resolved) return refuseFor(resolved.error(), mismatch);
    if (resolved->path != approved->path || resolved->root != approved->root) return refuse(mismatch);
  } else if (!resolved) {
    auto text = workspaceTarget::failureText(resolved.error());
    if (!text) return std::unexpected(Refusal{{}, resolved.error()});
    return std::unexpected(Refusal{std::move(*text)});
  }

  auto mutation = std::make_unique<PreparedFileMutation>();
  // The approved copy goes before the fresh one, so that readBefore compares the disk with what
  // was seen for the approval.
  mutation->target = approved ? *approved : std::move(*resolved);
  auto before = readBefore(mutation->target, request.edit, mutation->held);
  if (!before) return std::unexpected(std::move(before.error()));
  mutation->before = std::move(*before);
  auto after = newContent(request, mutation->before, quoteFile);
  if (!after) return std::unexpected(Refusal{std::move(after.error())});
  mutation->after = std::move(*after);
  const std::string_view old = mutation->before ? std::string_view(*mutation->before) : "";
  // Checked before the diff is computed. Exactly 32 MiB still passes.
  if (old.size() + mutation->after.size() > maxBothBytes) {
    return refuse(
        "the old and new file together are larger than the 32 MiB limit for edit_file and write_file; make "
        "the change with a shell command instead");
  }

  // The old text is empty both for a new file and for an empty one; has_value tells them apart.
  mutation->preview = lineDiff::preview(lineDiff::compute(old, mutation->after), mutation->before.has_value(),
                                        mutation->after.empty());
  // The path as requested is shown only if it names the real target inside the workspace;
  // otherwise the reader sees where the bytes will go.
  const bool byRealPath =
      mutation->target.outsideWorkspace || mutation->target.path != mutation->target.named;
  if (!showPath(byRealPath ? toolPaths::displayPath(workspace, mutation->target.path) : request.path,
                mutation->preview)) {
    return refuse("diff preview exceeds preparation limits");
  }
  mutation->callId = call.id;
  mutation->toolName = call.name;
  mutation->argumentsDigest = digest::sha256(call.arguments);
  mutation->edit = request.edit;
  return mutation;
}

}  // namespace tarv::fileMutation
