/*
 * Installs a mod from a folder or a git address. The source is found and copied to a stage first,
 * then described to the user, and that same copy is installed after a yes, so a source that
 * changes meanwhile has no effect on it.
 */
#include <fmt/format.h>

#include "engine/commands/command.h"
#include "engine/commands/mods/install.h"

namespace tarv::mod_cli {

Result<int> addMod(const Context& context, const Request& request) {
  const auto source = mods::parseSource(request.operand);
  if (!source) return context.refuse(source.error());
  const auto found = find(context, *source, mods::SourceRecord{.source = source->text}.shownSource());
  if (!found) return context.refuse(found.error());
  auto mod = copy(context, *found, {});
  if (!mod) return context.refuse(mod.error());

  const std::string name = mod->summary.manifest.name;
  // Asked early to spare the user a pointless question; mods::addMod can still refuse afterwards.
  if (TRY(mods::findEntry(context.modsPath, name)))
    return context.refuse(refusalText(mods::ModRefusal::alreadyInstalled, name));
  TRY(context.err.write(describe(mod->summary, found->record)));
  // Without a terminal nobody can answer, so this fails instead of waiting; --yes skips both this
  // and the question.
  if (!request.yes && !canAsk()) {
    TRY(context.err.write(
        "\nCannot confirm installation without a terminal. Re-run with --yes to install.\n"));
    return commands::failed;
  }
  if (!request.yes && !TRY(confirm(context, "Install", name))) {
    TRY(output::writeLine(context.err, "Cancelled."));
    return commands::failed;
  }
  const auto done =
      mods::addMod(context.modsPath, name, std::move(mod->copy), mods::writeSourceRecord(found->record));
  if (!done) return context.refuse(refusalText(done.error(), name));
  TRY(output::writeLine(context.out,
                        fmt::format("Installed {} ({}).{}", name, mod->summary.manifest.version, applyNote)));
  return commands::succeeded;
}

}  // namespace tarv::mod_cli
