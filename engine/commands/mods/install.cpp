/*
 * Gets a mod's files ready for a change and asks the user to agree to it. find locates the source,
 * cloning it if it is a git address, and copy stages its files and summarizes the staged copy.
 */
#include "engine/commands/mods/install.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/paths.h"
#include "engine/base/git/clone.h"
#include "engine/base/text/text.h"
#include "native/terminal.h"

namespace tarv::mod_cli {

std::expected<Found, std::string> find(const Context& context, const mods::ModSource& source,
                                       std::string_view subject) {
  if (!source.isGit) {
    auto folder = fs::realPathOfFolder(source.text);
    if (!folder) return std::unexpected(fmt::format("{} is not a folder.", shown(source.text)));
    // A local folder is used in place, so there is no stage to hold, and its real path is what
    // gets recorded.
    return Found{.folder = *folder, .record = {.source = *folder}, .fetched = {}};
  }
  auto stage = mods::makeStage(context.modsPath);
  if (!stage) return std::unexpected(refusalText(stage.error(), subject));
  auto commit = git::clone(stage->path(), {.address = source.text, .ref = source.ref}, context.cancel);
  if (!commit) return std::unexpected(git::describe(commit.error(), subject));
  // Read before the stage is moved into Found, which keeps the clone's stage for as long as copy
  // needs the folder.
  std::string folder = stage->path();
  return Found{.folder = std::move(folder),
               .record = {.source = source.text, .ref = source.ref, .commit = std::move(*commit)},
               .fetched = std::move(*stage)};
}

std::expected<Candidate, std::string> copy(const Context& context, const Found& found,
                                           std::optional<std::string_view> name) {
  const auto folder = fs::openDir(fs::here, found.folder);
  if (!folder) return std::unexpected(refusalText(folder.error(), ""));
  auto staged = mods::stage(context.modsPath, *folder);
  if (!staged) return std::unexpected(refusalText(staged.error(), ""));
  auto summary = summarize(context.modsPath, staged->path(), name);
  if (!summary) return std::unexpected(std::move(summary.error()));
  return Candidate{std::move(*staged), std::move(*summary)};
}

bool canAsk() {
  return native::isTerminal(native::StandardStream::input);
}

Result<bool> confirm(const Context& context, std::string_view verb, std::string_view name) {
  // Drops keys typed before the question appeared, so that they can't answer it.
  native::dropTypedKeys();
  TRY(context.err.write(fmt::format("\n{} {}? [y/N] ", verb, shown(name))));
  const auto line = native::readLine(false, context.cancel);
  // No line, whether from a failure or the end of input, counts as no. So does anything but a
  // single y or Y, even "yes".
  const std::string_view answer = line && *line ? text::trim(**line) : "";
  return answer == "y" || answer == "Y";
}

}  // namespace tarv::mod_cli
