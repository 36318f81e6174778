/*
 * Prints what one installed mod is and what it adds. showMod checks the name, finds the entry and
 * gathers what can be read into a Details, which asJson or asText turns into one string. A mod
 * that can be read only in part is still shown, with the reason in `error`. An invalid or unknown
 * name goes to refuseShow instead, which answers in the format that was asked for.
 */
#include <fmt/format.h>

#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/commands/command.h"
#include "engine/commands/mods/context.h"
#include "engine/commands/mods/summary.h"
#include "engine/mods/layout.h"
#include "native/paths.h"

namespace tarv::mod_cli {
namespace {

// One installed mod, as far as it can be read.
struct Details {
  std::string name;
  std::string_view status;
  bool on = false;
  std::string path;
  // Empty when nothing went wrong; otherwise the entry's problem or the reason why summarize
  // failed.
  std::string error;
  std::optional<mods::SourceRecord> source;
  // Absent when the entry itself has a problem. When summarize fails it holds the manifest and
  // nothing else.
  std::optional<Summary> summary;
};

void writeList(json::JsonWriter& out, std::string_view key, const mods::ContentList& list) {
  out.key(key).beginArray();
  for (const std::string& name : list.names) out.value(name);
  // The second key is made from the first: "skills" is followed by "skills_more_count".
  out.endArray().member(fmt::format("{}_more_count", key), list.more);
}

void writeProviders(json::JsonWriter& out, const std::vector<ConfiguredProvider>& providers) {
  out.key("providers").beginArray();
  for (const ConfiguredProvider& provider : providers) {
    out.beginObject()
        .member("name", provider.name)
        .member("protocol", connections::protocolName(provider.protocol))
        .member("base_url", provider.baseUrl)
        .key("command");
    // A provider without a sign-in command gets null here and not an empty array.
    if (provider.authCommand.empty()) {
      out.null();
    } else {
      out.beginArray();
      for (const std::string& word : provider.authCommand) out.value(word);
      out.endArray();
    }
    out.key("sends").beginArray();
    for (const SentHeader& header : sentBy(provider)) {
      // Headers with no variable are left out, as in the text that describeProvider makes;
      // writeServers does list them.
      if (!header.variable.empty())
        out.beginObject().member("env", header.variable).member("header", header.name).endObject();
    }
    out.endArray().endObject();
  }
  out.endArray();
}

void writeProfiles(json::JsonWriter& out, const mods::ModContents& contents) {
  out.key("profiles").beginArray();
  for (std::size_t i = 0; i < contents.profiles.names.size(); ++i) {
    out.beginObject()
        .member("name", contents.profiles.names[i])
        .member("permission_mode_ignored", static_cast<bool>(contents.setsMode[i]))
        .endObject();
  }
  out.endArray().member("profiles_more_count", contents.profiles.more);
}

void writeServers(json::JsonWriter& out, const std::vector<McpServerConfig>& servers) {
  out.key("mcp").beginArray();
  for (const McpServerConfig& server : servers) {
    out.beginObject()
        .member("name", server.name)
        .member("transport", server.transport == McpTransport::stdio ? "stdio" : "http")
        .textOrNull("command", server.command)
        .key("args")
        .beginArray();
    for (const std::string& argument : server.args) out.value(argument);
    out.endArray().textOrNull("url", server.url).key("headers").beginArray();
    // A SentHeader has no room for a fixed value, so such a header appears by name, with an empty
    // text passed for "env".
    for (const SentHeader& header : sentBy(server))
      out.beginObject().member("name", header.name).textOrNull("env", header.variable).endObject();
    out.endArray().endObject();
  }
  out.endArray();
}

std::string asJson(const Details& mod) {
  // A broken mod has no summary. An empty one stands in for it, so the object keeps the same keys
  // and its lists are merely empty.
  const Summary summary = mod.summary.value_or(Summary());
  const auto& source = mod.source;
  std::string text;
  json::JsonWriter out(text);
  out.beginObject()
      .member("kind", "mod_show")
      .member("name", mod.name)
      .textOrNull("version", summary.manifest.version)
      .member("status", mod.status)
      .member("on", mod.on)
      .member("description", summary.manifest.description)
      .textOrNull("source", source ? source->shownSource() : "")
      .textOrNull("ref", source ? source->ref.value_or("") : "")
      .textOrNull("commit", source ? source->commit.value_or("") : "")
      .member("pinned", source && source->pinned())
      .member("path", mod.path)
      .textOrNull("error", mod.error);
  writeProviders(out, summary.providers);
  writeList(out, "skills", summary.contents.skills);
  writeProfiles(out, summary.contents);
  writeList(out, "themes", summary.contents.themes);
  writeServers(out, summary.servers);
  out.endObject();
  return text + "\n";
}

std::string asText(const Details& mod) {
  std::string text = shown(mod.name, 128) + "\n";
  const auto line = [&](std::string_view label, std::string_view value, std::size_t most) {
    // Blank values leave no line, so the calls below can pass "" for what is absent. The label is
    // 13 wide, as in summary.cpp, so that these lines align with those of describeContents.
    if (!text::isBlank(value)) text += fmt::format("  {:<13}{}\n", label, shown(value, most));
  };
  line("status", mod.status, 16);
  if (mod.summary) {
    line("version", mod.summary->manifest.version, 128);
    line("description", mod.summary->manifest.description, 512);
  }
  if (mod.source) {
    line("source", mod.source->shownSource(), 1024);
    line("ref", mod.source->ref.value_or(""), 256);
    line("commit", mod.source->commit.value_or(""), 64);
  }
  line("path", mod.path, 1024);
  line("error", mod.error, 256);
  return mod.summary ? text + describeContents(*mod.summary) : text;
}

// JSON goes to the normal output and the sentence to the error output; both end in
// commands::failed. The code is "ModNotFound" for an invalid name as well as for a missing mod.
Result<int> refuseShow(const Context& context, const Request& request, const std::string& message) {
  if (request.json) {
    std::string text;
    json::JsonWriter(text)
        .beginObject()
        .member("kind", "mod_show")
        .member("error", message)
        .member("code", "ModNotFound")
        .endObject();
    TRY(output::writeLine(context.out, text));
  } else {
    TRY(output::writeLine(context.err, "tarv mod: " + message));
  }
  return commands::failed;
}

}  // namespace

Result<int> showMod(const Context& context, const Request& request) {
  const std::string& name = request.operand;
  // The name is checked before anything is looked up or joined to a path with it. That is also why
  // the message below can print it without shown().
  if (!mods::isValidName(name))
    return refuseShow(context, request, "Mod name must use lowercase letters, digits, and hyphens only.");
  const auto entry = TRY(mods::findEntry(context.modsPath, name));
  if (!entry) {
    return refuseShow(context, request,
                      fmt::format("No mod named {}. Run tarv mod list to see installed mods.", name));
  }
  Details mod{.name = name,
              .status = entry->problem   ? "broken"
                        : entry->enabled ? "on"
                                         : "off",
              .on = entry->enabled,
              .path = paths::join({context.modsPath, entry->enabled ? name : mods::disabledLinkName(name)})};
  // A record that can't be read is treated like one that isn't there: the mod is shown without a
  // source.
  if (auto source = mods::readSourceRecord(context.modsPath, name)) mod.source = std::move(*source);
  // Three outcomes: a broken entry is not summarized at all, a good one gets its full summary, and
  // one whose folder summarize rejects gets the error and a reduced summary.
  if (entry->problem) {
    mod.error = problemText(*entry->problem);
  } else if (auto summary = summarize(context.modsPath, mod.path, name)) {
    mod.summary = std::move(*summary);
  } else {
    mod.error = std::move(summary.error());
    // Version and description can still be shown. This relies on an entry without a problem having
    // a manifest.
    mod.summary = Summary{.manifest = *entry->manifest};
  }
  TRY(context.out.write(request.json ? asJson(mod) : asText(mod)));
  // The result follows the entry alone: if only summarize failed, the error is printed and the
  // command still succeeds.
  return entry->problem ? commands::failed : commands::succeeded;
}

}  // namespace tarv::mod_cli
