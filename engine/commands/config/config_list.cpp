/*
 * Prints settings for `tarv config list` and `get`, as text or as JSON. showSettings collects what
 * the sources hold; list prints those entries as they are, while get goes through valuesOf to find
 * the values in effect. Both then share asText and asJson. Entries carry pointers to their origin
 * in the listing, so the listing has to stay alive until the output is written.
 */
#include "engine/commands/config/config_list.h"

#include <fmt/format.h>

#include "engine/base/files/paths.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/config/effective_settings.h"
#include "engine/config/settings/set_report.h"
#include "engine/config/settings/settings_file.h"

namespace tarv::config_cli {
namespace {

using Source = SettingsEntry::Source;

// What --show-origin puts before a line.
std::string originText(const SettingsEntry* origin, std::string_view workspace) {
  // No origin means that no source set the value.
  if (!origin) return "default";
  switch (origin->source) {
    case Source::project:
      return "file:.tarv.json";
    case Source::global:
      return "file:" + settings::fileLabel();
    case Source::workspace:
      return "workspace:" + text::sanitized(workspace);
    case Source::environment:
      return std::string("env:").append(origin->variable);
  }
  return {};
}

void writeEntry(json::JsonWriter& out, const EffectiveEntry& entry, std::string_view workspace) {
  // Indexed by SettingsEntry::Source, so the order must follow that enum; a source added there
  // needs a name here.
  constexpr std::string_view names[] = {"project", "global", "workspace", "env"};
  const SettingsEntry* origin = entry.origin;
  out.beginObject().member("key", entry.path).member("value", entry.value);
  out.member("origin", origin ? names[static_cast<std::size_t>(origin->source)] : "default");
  if (origin && origin->source == Source::environment) {
    out.member("variable", origin->variable);
  } else if (origin) {
    // An entry for a workspace names the global settings file here and its workspace below, as its
    // values are not in a file of their own. A value from the environment gets "variable" instead
    // of "file".
    out.member("file", origin->source == Source::project ? ".tarv.json" : settings::fileLabel());
  }
  if (origin && origin->source == Source::workspace) out.member("workspace", workspace);
  out.endObject();
}

std::string asJson(const std::vector<EffectiveEntry>& entries,
                   const std::vector<SettingsListing::Unknown>& unknown, std::string_view workspace) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("kind", "config").key("entries").beginArray();
  for (const EffectiveEntry& entry : entries) writeEntry(out, entry, workspace);
  out.endArray().key("unknown").beginArray();
  // The parent is joined to the key with a dot when there is one: parent "a" and key "b" give
  // "a.b", and an empty parent gives just "b".
  for (const auto& [setting, file] : unknown) {
    out.beginObject()
        .member("key", setting.parent.empty() ? setting.key : setting.parent + "." + setting.key)
        .member("file", file)
        .memberOrNull("workspace", setting.workspace)
        .textOrNull("suggestion", settings::suggestionFor(setting))
        .endObject();
  }
  out.endArray().endObject();
  // Ends the line itself, because showSettings passes this text to a plain write.
  return text + "\n";
}

std::string notSetAsJson(const std::string& key) {
  std::string text;
  json::JsonWriter(text)
      .beginObject()
      .member("kind", "config")
      .member("error", key + " isn't set")
      .member("code", "ConfigKeyNotSet")
      .endObject();
  // Has no line end, as it is passed to writeLine.
  return text;
}

std::string asText(const std::vector<EffectiveEntry>& entries, const ConfigArgs& args,
                   std::string_view workspace) {
  // A script that gets one setting receives the bare value, "true" rather than "fast_mode=true".
  // If the key asked for is a group, the paths stay even when just one entry is found, since the
  // answer is not the key itself.
  const bool valueOnly = entries.size() == 1 && shortcuts::sameKeyPath(entries[0].path, args.key);
  std::string out;
  for (const EffectiveEntry& entry : entries) {
    // The tab separates the origin from the rest, and comes before a bare value as well.
    if (args.showOrigin) out.append(originText(entry.origin, workspace)).append("\t");
    if (!valueOnly) out.append(text::sanitized(entry.path)).append("=");
    out.append(settings::valueText(entry.value)).append("\n");
  }
  return out;
}

// The key as tarv uses it, where no single source was asked for.
Result<std::vector<EffectiveEntry>> valuesOf(const CommandCall& call, const ConfigArgs& args,
                                             const std::vector<SettingsEntry>& listed) {
  // With --global or --workspace the question is what that source holds, so the settings of a run
  // are not loaded.
  if (args.scope != settings::ListScope::all) return effectiveEntries(listed, args.key, nullptr);
  RunRequest request;
  // Showing a setting must not depend on having a model or a credential.
  request.needsModel = request.needsCredential = false;
  const auto run = run::loadCommandSettings(request);
  if (!run) {
    log::trace("config", "effective values not known: {}", errorName(run.error()));
    // Settings that fail to load don't fail the command: the answer falls back to the listed
    // entries, and the reason goes to the trace alone.
    return effectiveEntries(listed, args.key, nullptr);
  }
  // Notices go to `err` as plain lines, and are left out when JSON was asked for.
  if (!args.json) {
    for (const SettingsNotice& notice : run->notices)
      TRY(commands::tellFailure(call, settings::noticeText(notice)));
  }
  return effectiveEntries(listed, args.key, &*run);
}

Result<> tellUnknown(const CommandCall& call, const SettingsListing& listing) {
  for (const auto& [setting, file] : listing.unknown)
    TRY(commands::tellFailure(call, settings::unknownText(setting, file)));
  return {};
}

}  // namespace

Result<int> showSettings(const CommandCall& call, const ConfigArgs& args) {
  // The listing and the output use the resolved path of the current directory, so a link to a
  // workspace is shown as its target.
  const std::string workspace = TRY(fs::realPath("."));
  const auto listing = settings::collectListing(workspace, args.scope);
  if (!listing) {
    TRY(commands::reportFailure(call, listing.error().error, settings::unreadableText(listing.error())));
    return commands::failed;
  }
  if (args.action == ConfigArgs::Action::list) {
    // As text, unknown settings are told on `err`, apart from the list; as JSON they are in the
    // "unknown" array.
    if (!args.json) TRY(tellUnknown(call, *listing));
    std::vector<EffectiveEntry> entries;
    // Takes the address of the listing's own element, so the loop must go by reference; a copy
    // would leave the pointer dangling.
    for (const SettingsEntry& entry : listing->entries) entries.push_back({entry.path, entry.value, &entry});
    TRY(call.out.write(args.json ? asJson(entries, listing->unknown, workspace)
                                 : asText(entries, args, workspace)));
    return commands::succeeded;
  }
  const auto entries = TRY(valuesOf(call, args, listing->entries));
  if (entries.empty()) {
    // Without --json a key that isn't set prints nothing, and the exit status 1 is the answer.
    if (args.json) TRY(output::writeLine(call.out, notSetAsJson(args.key)));
    return commands::failed;
  }
  // get passes no unknown settings, so its JSON has an empty "unknown" array and the same shape as
  // that of list.
  TRY(call.out.write(args.json ? asJson(entries, {}, workspace) : asText(entries, args, workspace)));
  return commands::succeeded;
}

}  // namespace tarv::config_cli
