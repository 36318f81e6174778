/*
 * Reads launch flags into a GlobalLine and words the errors for the user. Both public functions
 * run parse, differing only in whether it stops after the leading flags. For each flag parse saves
 * a form to hand on to another session, then lets apply store the value; the first error ends the
 * reading and discards the line. Rules that involve two flags are checked once all have been read.
 */
#include "engine/cli/global_flags.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"
#include "engine/cli/catalogue.h"
#include "engine/config/values/value_words.h"

namespace tarv::cli {
namespace {

// A descriptor that a shell has not already used for something else.
std::optional<std::int32_t> parseKeyFd(std::string_view text) {
  // One plus sign is allowed, so "+3" gives 3. Numbers 0 to 2 are refused as the standard streams,
  // and the upper limit keeps the cast below in range.
  if (text.starts_with('+')) text.remove_prefix(1);
  const auto number = values::parseWholeNumber(text, std::numeric_limits<std::int32_t>::max());
  if (!number || *number < 3) return {};
  return static_cast<std::int32_t>(*number);
}

// Tries the agent run flags first and goes on to its own only if they did not take the argument.
// Single values are overwritten by a later flag, while lists grow.
Result<> apply(GlobalFlags& flags, const args::Arg& arg) {
  if (TRY(applyAgentRunFlag(flags.run, arg))) return {};
  if (arg.is("--context-limit")) {
    flags.contextLimits.push_back(TRY(contextLimits::parseOverride(arg.text)));
  } else if (arg.is("--tool-placement")) {
    flags.toolPlacements.push_back(TRY(toolPlacement::parseOverride(arg.text)));
  } else if (arg.is("--add-dir")) {
    // Only an empty path is refused and the rest is kept as typed, unlike --control-dir below,
    // which is trimmed first.
    if (arg.text.empty()) return fail(Error::MissingAddDirectoryValue);
    flags.addDirs.emplace_back(arg.text);
  } else if (arg.is("--no-additional-dirs")) {
    flags.noAdditionalDirs = true;
  } else if (arg.is("--instances")) {
    const auto count = values::parseWholeNumber(arg.text);
    // Zero, text that is no number and a number too large all end in the same error.
    if (!count || *count == 0) return fail(Error::InvalidInstancesValue);
    flags.instances = *count;
  } else if (arg.is("--control-dir")) {
    const std::string_view folder = text::trim(arg.text);
    if (folder.empty()) return fail(Error::MissingControlDirValue);
    flags.controlDir = folder;
  } else if (arg.is("--control-key-fd")) {
    flags.controlKeyFd = parseKeyFd(arg.text);
    if (!flags.controlKeyFd) return fail(Error::InvalidControlKeyFdValue);
  }
  return {};
}

// The flag as one argument, for a session that may start in another folder.
std::string forwardedText(const args::Arg& arg) {
  // A flag without a value is just its name; the others become name=value, so that each stays one
  // argument.
  if (!arg.flag->takesValue()) return std::string(arg.flag->name());
  std::string value(arg.text);
  // In /home/u the value src becomes /home/u/src. The root folder adds no prefix, which avoids
  // "//src". If the current folder can't be resolved, the path stays relative.
  if (arg.is("--add-dir") && !value.starts_with('/')) {
    if (const auto here = fs::realPath(".")) value = fmt::format("{}/{}", *here == "/" ? "" : *here, value);
  }
  return fmt::format("{}={}", arg.flag->name(), value);
}

// These flags are applied here but left out of the forwarded list.
bool controlsThisSession(const args::Arg& arg) {
  return arg.is("--instances") || arg.is("--control-dir") || arg.is("--control-key-fd");
}

std::expected<GlobalLine, LineError> parse(args::Args args, bool leadingOnly) {
  GlobalLine line;
  args::ArgCursor cursor(globalFlags(), args, {.leadingOnly = leadingOnly});
  while (true) {
    const auto arg = cursor.next();
    // The cursor's own errors bring along the flag at fault; the errors returned further down
    // leave issue empty.
    if (!arg) return std::unexpected(LineError{arg.error(), cursor.issue()});
    if (!*arg) break;
    if ((*arg)->positional()) {
      // Tests whether a prompt was set, not its text, so an empty first prompt also makes a second
      // one an error.
      if (line.prompt) return std::unexpected(LineError{Error::UnquotedPrompt});
      line.prompt = (*arg)->text;
      continue;
    }
    if (!controlsThisSession(**arg)) line.flags.forwarded.push_back(forwardedText(**arg));
    if (const auto applied = apply(line.flags, **arg); !applied)
      return std::unexpected(LineError{applied.error()});
  }
  // Checked after the loop because the two flags may come in either order.
  if (line.flags.controlDir && !line.flags.controlKeyFd)
    return std::unexpected(LineError{Error::MissingControlKeyFd});
  if (line.flags.controlKeyFd && !line.flags.controlDir) {
    return std::unexpected(LineError{Error::MissingControlDirForKey});
  }
  line.rest = cursor.rest();
  return line;
}

std::string contextLimitNames() {
  std::string names;
  for (std::size_t i = 0; i < ContextLimitTable().size(); ++i) {
    // The index is cast to a kind, so the kinds must be numbered from 0 in the order of the table.
    names += fmt::format("{}{}", i ? ", " : "", contextLimits::name(static_cast<ContextLimitKind>(i)));
  }
  return names;
}

}  // namespace

std::expected<GlobalLine, LineError> parseLeadingFlags(args::Args args) {
  return parse(args, true);
}
std::expected<GlobalLine, LineError> parseWholeLine(args::Args args) {
  return parse(args, false);
}

// Also words codes that apply doesn't raise itself, such as MissingModelValue. What has no case
// here, UnquotedPrompt included, goes to runFlagAdvice.
std::string launchOptionMessage(Error error) {
  switch (error) {
    case Error::InvalidContextLimitOverride:
      return "--context-limit takes <limit>=<bytes> or <limit>=off";
    case Error::UnknownContextLimit:
      return "--context-limit names one of these limits: " + contextLimitNames();
    case Error::InvalidContextLimitValue:
      return "--context-limit takes a whole number of bytes or off after its limit's name";
    case Error::InvalidToolPlacementOverride:
      return "--tool-placement takes <tool>=always or <tool>=on_demand";
    case Error::UnknownToolPlacementTool:
      return fmt::format("--tool-placement names a built-in tool that can move: {}",
                         fmt::join(movableTools, ", "));
    case Error::InvalidToolPlacementValue:
      return "--tool-placement takes always or on_demand after the tool's name";
    case Error::MissingAddDirectoryValue:
      return "--add-dir requires a directory path";
    case Error::MissingModelValue:
      return "--model requires a model id";
    case Error::InvalidEffortValue:
      return "--effort value is not a valid reasoning effort";
    case Error::InvalidInstancesValue:
      return "--instances takes a whole number of at least 1";
    case Error::MissingControlDirValue:
      return "--control-dir requires a directory path";
    case Error::InvalidControlKeyFdValue:
      return "--control-key-fd takes a file descriptor number of at least 3";
    case Error::MissingControlKeyFd:
      return "--control-dir requires --control-key-fd <n>, the fd tarv reads its signing key from";
    case Error::MissingControlDirForKey:
      return "--control-key-fd applies only with --control-dir";
    default:
      return std::string(runFlagAdvice(error));
  }
}

}  // namespace tarv::cli
