/*
 * Brings installed mods up to date with the source saved in their record. updateMods is the entry:
 * with a name it runs one Update, without one updateAll runs one per listed entry until cancelled.
 * A run reads the entry and its record, finds the source again, copies it, and compares the
 * installed summary with the new one. The user must agree to new powers before mods::updateMod
 * puts the copy in place. Refusals come back as an Outcome and shape the exit code, while an error
 * passed up by TRY ends the whole command.
 */
#include <fmt/format.h>

#include "engine/base/text/text.h"
#include "engine/commands/command.h"
#include "engine/commands/mods/install.h"
#include "engine/mods/layout.h"
#include "native/paths.h"

namespace tarv::mod_cli {
namespace {

// `failed` also covers an update the user did not agree to, so a declined question leads to the
// failed exit code.
enum class Outcome : std::uint8_t { unchanged, updated, failed };

// Of one mod: alone, or among all.
class Update {
 public:
  Update(const Context& context, std::string name, bool yes, bool all)
      : context_(context), name_(std::move(name)), yes_(yes), all_(all) {}

  // The record is a result that holds an optional: unreadable and absent are told apart before
  // `**record` is reached, which is valid only after both checks.
  Result<Outcome> run() {
    const auto entry = TRY(mods::findEntry(context_.modsPath, name_));
    if (!entry) return refuse(refusalText(mods::ModRefusal::notInstalled, name_));
    if (entry->problem) return refuse(fmt::format("mod '{}' is broken.", shown(name_)));
    const auto record = mods::readSourceRecord(context_.modsPath, name_);
    if (!record) return refuse(fmt::format("mod '{}' has an unreadable source record.", name_));
    if (!*record) return refuse(fmt::format("mod '{}' has no saved source record.", name_));
    // A pinned mod counts as unchanged, so it does not turn an update of all mods into a failure.
    if ((*record)->pinned()) {
      return tell(Outcome::unchanged, fmt::format("{} is pinned at {}.", name_, *(*record)->ref),
                  fmt::format("pinned at {}, skipped", *(*record)->ref));
    }
    // A disabled mod lies under another link name. The link is used for reading the installed
    // summary, while messages and updateMod keep the plain name.
    return updateFrom(**record, entry->enabled ? name_ : mods::disabledLinkName(name_));
  }

 private:
  Result<Outcome> updateFrom(const mods::SourceRecord& record, const std::string& link) {
    auto source = mods::parseSource(record.source);
    if (!source) return refuse(fmt::format("mod '{}' has an unreadable source record.", name_));
    // The recorded ref replaces whatever parsing the source text gave, so the lookup goes by what
    // the record says.
    source->ref = record.ref;
    const auto found = find(context_, *source, name_);
    if (!found && !source->isGit)
      return refuse(fmt::format("source folder for '{}' is missing: {}.", name_, shown(source->text)));
    if (!found) return refuse(found.error());
    // Stops before anything is copied. A folder has no commit to compare, so it is copied and put
    // in place on each run, changed or not.
    if (source->isGit && found->record.commit == record.commit)
      return tell(Outcome::unchanged, name_ + " is already up to date.", "already up to date");
    auto next = copy(context_, *found, name_);
    if (!next) return refuse(next.error());
    // When the installed mod can't be summarized, an empty Summary takes its place, and the new
    // version is compared with that instead of being refused.
    const auto installed = summarize(context_.modsPath, paths::join({context_.modsPath, link}), name_);
    if (!TRY(agrees(installed.value_or(Summary()), next->summary, found->record))) return Outcome::failed;

    // The copy is moved out of `next` here. The record saved with it is the one just found, which
    // gives the next run its commit to compare.
    const auto done = mods::updateMod(context_.modsPath, name_, std::move(next->copy),
                                      mods::writeSourceRecord(found->record));
    if (!done) return refuse(refusalText(done.error(), name_));
    if (!source->isGit)
      return tell(Outcome::updated, fmt::format("Updated {} from folder.{}", name_, applyNote),
                  "updated from folder");
    // Commits are cut to seven characters, so "0123456789" shows as "0123456".
    const auto shortOf = [](const std::optional<std::string>& commit) {
      return commit ? commit->substr(0, 7) : std::string("unknown");
    };
    const std::string change = fmt::format("{} -> {}", shortOf(record.commit), shortOf(found->record.commit));
    return tell(Outcome::updated, fmt::format("Updated {}: {}.{}", name_, change, applyNote),
                "updated " + change);
  }

  // Whether the user lets the mod do what it could not do before.
  Result<bool> agrees(const Summary& installed, const Summary& next, const mods::SourceRecord& source) {
    const std::vector<std::string_view> powers = newPowers(installed, next);
    // Without new powers there is no question, with or without --yes.
    if (powers.empty()) return true;
    const bool asks = !yes_ && canAsk();
    // Among all mods and without a terminal, one line with the command for this mod replaces the
    // long review, and the loop goes on to the next mod.
    if (!yes_ && !asks && all_) {
      TRY(output::writeLine(
          context_.err,
          fmt::format("{0}: update adds or changes what the mod runs or sends; run tarv mod update {0} --yes",
                      name_)));
      return false;
    }
    std::string review = describe(next, source) + "\n";
    for (const std::string_view power : powers) review += fmt::format("{}\n", power);
    TRY(context_.err.write(review));
    // The review has been written by now, so --yes skips the question but not the information.
    if (yes_) return true;
    if (!asks) {
      TRY(context_.err.write("\nCannot confirm update without a terminal. Re-run with --yes to update.\n"));
      return false;
    }
    if (TRY(confirm(context_, "Update", name_))) return true;
    TRY(output::writeLine(context_.err, all_ ? name_ + ": cancelled" : "Cancelled."));
    return false;
  }

  // A refusal that could be written is an ordinary result; an error from writing it goes up
  // instead.
  Result<Outcome> refuse(std::string_view sentence) {
    TRY(context_.refuse(sentence));
    return Outcome::failed;
  }
  // `alone` is a full sentence, while `amongAll` follows the name, as in "name: already up to
  // date".
  Result<Outcome> tell(Outcome outcome, std::string_view alone, std::string_view amongAll) {
    TRY(output::writeLine(context_.out, all_ ? fmt::format("{}: {}", name_, amongAll) : std::string(alone)));
    return outcome;
  }

  const Context& context_;
  const std::string name_;
  const bool yes_;
  const bool all_;
};

Result<int> updateAll(const Context& context, bool yes) {
  const mods::EntryList list = TRY(mods::listEntries(context.modsPath));
  if (list.entries.empty()) {
    TRY(output::writeLine(context.out, "No mods installed."));
    return commands::succeeded;
  }
  bool anyUpdated = false, anyFailed = false;
  for (const mods::ModEntry& entry : list.entries) {
    // Cancelling between two mods counts as a failure, and the mods updated so far stay updated.
    if (context.cancel.cancelled()) return commands::failed;
    const Outcome outcome = TRY(Update(context, entry.name, yes, true).run());
    anyUpdated |= outcome == Outcome::updated;
    anyFailed |= outcome == Outcome::failed;
  }
  // The lines for single mods leave this note out when all are updated, so it is written once
  // here. It is trimmed because it is worded to follow another sentence.
  if (anyUpdated) TRY(output::writeLine(context.out, text::trim(applyNote)));
  return anyFailed ? commands::failed : commands::succeeded;
}

}  // namespace

Result<int> updateMods(const Context& context, const Request& request) {
  const std::string& name = request.operand;
  if (name.empty()) return updateAll(context, request.yes);
  // Only a name typed by the user needs this check; updateAll takes its names from listEntries.
  if (!mods::isValidName(name)) return context.refuse(fmt::format("invalid mod name '{}'.", shown(name)));
  const Outcome outcome = TRY(Update(context, name, request.yes, false).run());
  return outcome == Outcome::failed ? commands::failed : commands::succeeded;
}

}  // namespace tarv::mod_cli
