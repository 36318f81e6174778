/*
 * Runs a `tarv mod` command line. runMod parses the words, answers usage errors and help, checks
 * the home folder, the mods setting and whether tarv's own agent is calling, and then hands a
 * Context to dispatch inside runInterruptibly. dispatch picks the function for the subcommand;
 * removing, enabling and disabling are done here by change. The other functions turn problems and
 * refusals into sentences, and list and show use some of them too.
 */
#include "engine/commands/mods/mod.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/interruptible.h"
#include "engine/commands/mods/context.h"
#include "engine/config/settings/mods_switch.h"
#include "engine/mods/change.h"
#include "engine/mods/layout.h"

namespace tarv {
namespace mod_cli {
namespace {

// "remove" and "enable" are tested by name and whatever else arrives counts as "disable". dispatch
// has to take out the other subcommands first, or a new one would switch a mod off.
Result<int> change(const Context& context, const Request& request) {
  const std::string& name = request.operand;
  const bool removes = request.subcommand == "remove";
  const bool enables = request.subcommand == "enable";
  const auto done =
      removes ? mods::removeMod(context.modsPath, name) : mods::enableMod(context.modsPath, name, enables);
  if (!done) return context.refuse(refusalText(done.error(), name));
  TRY(output::writeLine(context.out, fmt::format("{} {}.{}",
                                                 removes   ? "Removed"
                                                 : enables ? "Enabled"
                                                           : "Disabled",
                                                 shown(name), applyNote)));
  return commands::succeeded;
}

Result<int> dispatch(const Context& context, const Request& request) {
  if (request.subcommand == "list") return listMods(context, request);
  if (request.subcommand == "show") return showMod(context, request);
  if (request.subcommand == "add") return addMod(context, request);
  if (request.subcommand == "update") return updateMods(context, request);
  return change(context, request);
}

Result<int> reportUsage(const CommandCall& call, const UsageProblem& problem) {
  // Parsing failed, so there is no Request to ask for the format and the words are searched
  // directly. `tarv mod show --json` without a name thus still gets a JSON error. The subcommand
  // is tested first: it is empty for an unknown word, and being "list" or "show" means there is a
  // first word to skip. The subspan ends where call.args ends, so comparing with that end works.
  const bool wantsJson = (problem.subcommand == "list" || problem.subcommand == "show") &&
                         std::ranges::find(call.args.subspan(1), "--json") != call.args.end();
  if (wantsJson) {
    TRY(output::printErrorLine(call.out, fmt::format("mod_{}", problem.subcommand),
                               Error::InvalidLocalSurfaceArgs, problem.message));
  } else {
    // An unknown word comes with an empty subcommand, for which usageOf gives the general usage.
    TRY(call.err.write(problem.message + "\n" + usageOf(problem.subcommand)));
  }
  return commands::usageError;
}

}  // namespace

// Makes one line of the text, so that a line break in a mod's name or description can't begin a
// line of its own in the output.
std::string shown(std::string_view text, std::size_t most) {
  return text::collapseToOneLine(text, most);
}

std::string_view problemText(mods::ModEntryProblem problem) {
  using Problem = mods::ModEntryProblem;
  // There is no default, so a compiler that checks switches over enums can point out a new problem
  // that has no sentence. `unreadable` leaves the switch and shares the last sentence with
  // unlisted values.
  switch (problem) {
    case Problem::bothLinks:
      return "mod has both enabled and disabled links.";
    case Problem::invalidName:
      return "invalid mod name.";
    case Problem::notSymlink:
      return "mod entry is not a symbolic link.";
    case Problem::linkBroken:
      return "mod link is broken.";
    case Problem::manifestMissing:
      return "mod.json is missing.";
    case Problem::manifestUnreadable:
      return "mod.json is invalid.";
    case Problem::manifestNameMismatch:
      return "mod.json names a different mod.";
    case Problem::unreadable:
      break;
  }
  return "could not read mod.json.";
}

// The result is a value, commands::failed, and not an error; an error comes back when the sentence
// itself can't be written.
Result<int> Context::refuse(std::string_view sentence) const {
  TRY(output::writeLine(err, fmt::format("tarv mod {}: {}", subcommand, sentence)));
  return commands::failed;
}

std::string refusalText(const mods::ModFailure& failure, std::string_view mod) {
  using Refusal = mods::ModRefusal;
  switch (failure.refusal) {
    // `none` means that no rule of the mods folder was broken, so the sentence after the switch
    // takes its reason from the file error.
    case Refusal::none:
      break;
    case Refusal::alreadyInstalled:
      return fmt::format("mod '{}' is already installed.", shown(mod));
    case Refusal::notInstalled:
      return fmt::format("mod '{}' is not installed.", shown(mod));
    case Refusal::busy:
      return fmt::format("another tarv is changing mod '{}'; try again.", shown(mod));
    case Refusal::invalidName:
      return "mod name must use lowercase letters, digits, and hyphens only.";
    case Refusal::bothLinks:
      return "mod has both enabled and disabled links.";
    case Refusal::symlink:
      return "mod folder contains a symbolic link, which tarv refuses.";
    case Refusal::specialFile:
      return "mod folder contains a special file, which tarv refuses.";
    case Refusal::limitsExceeded:
      // The numbers are plain text here, so they have to be changed by hand together with the
      // limits they describe.
      return "mod exceeds the 4096-file or 64 MiB limit.";
    case Refusal::reservedSourceFile:
      return "mod folder contains a reserved .tarv-mod-source.json file.";
  }
  return fmt::format("could not change the mods folder: {}.", fileErrorText(failure.error));
}

}  // namespace mod_cli

Result<int> runMod(const CommandCall& call) {
  using namespace mod_cli;
  const auto say = [&](std::string_view text) -> Result<int> {
    TRY(output::writeLine(call.err, fmt::format("tarv mod: {}", text)));
    return commands::failed;
  };
  const auto request = parseRequest(call.command, call.args);
  if (!request) return reportUsage(call, request.error());
  // Help is answered before the checks below, so it also works without HOME and while mods are
  // off.
  if (request->help) {
    TRY(call.out.write(usageOf(request->subcommand)));
    return commands::succeeded;
  }
  const auto home = env::homeDir();
  if (!home) return say("HOME is not set to an absolute path");
  if (!settings::modsAreOn(*home))
    return say("Mods are off. Turn on experimental.mods in settings to use them.");
  const std::string_view subcommand = request->subcommand;
  // Listing, showing, disabling and removing stay possible inside the agent. The subcommand is
  // already the full name here, so `on` is caught as "enable".
  if (env::get("AI_AGENT") == "tarv" &&
      (subcommand == "add" || subcommand == "update" || subcommand == "enable")) {
    return say(fmt::format("{} needs a person, so it does not run inside tarv's own agent.", subcommand));
  }
  // The lambda borrows home, subcommand and request from this frame, so it has to be done by the
  // time runInterruptibly returns.
  return commands::runInterruptibly([&](const CancelToken& cancel) {
    return dispatch({call.out, call.err, mods::folderPath(*home), subcommand, cancel}, *request);
  });
}

}  // namespace tarv
