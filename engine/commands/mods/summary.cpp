/*
 * Reads what a mod folder would add to tarv, words it for the terminal and compares two such
 * readings. summarize builds a Summary from the manifest and the files; describe and
 * describeContents turn it into indented lines; newPowers takes the installed and the next Summary
 * and names the changes that need consent. sentBy reduces the headers of providers and servers to
 * one form, which serves the text here, the JSON of show and the comparison of providers.
 */
#include "engine/commands/mods/summary.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/commands/mods/context.h"
#include "engine/config/connections/mod_providers.h"
#include "engine/mcp/config/mod_servers.h"
#include "engine/mcp/config/variables.h"
#include "native/paths.h"

namespace tarv::mod_cli {
namespace {

// Applies to each list by itself: the names under one label, the variables of one server, the
// headers of one server.
constexpr std::size_t mostListed = 32;

std::string line(std::string_view label, std::string_view value, std::size_t most) {
  return fmt::format("  {:<13}{}\n", label, shown(value, most));
}

std::string more(std::size_t total, std::string_view indent, std::string_view noun = "") {
  // With 40 in all, 32 are listed and this adds "and 8 more"; with exactly 32 it adds nothing.
  return total > mostListed ? fmt::format("{}and {} more{}\n", indent, total - mostListed, noun) : "";
}

std::string describeList(std::string_view label, const mods::ContentList& list,
                         const std::vector<bool>& setsMode = {}) {
  if (list.total() == 0) return {};
  // The heading gives the total, which can be larger than the number of names that follow.
  std::string text = fmt::format("  {:<13}{}\n", label, list.total());
  for (std::size_t i = 0; i < std::min(list.names.size(), mostListed); ++i) {
    // Skills and themes pass no setsMode, so the index is tested before it is used.
    const bool ignored = i < setsMode.size() && setsMode[i];
    text += fmt::format("    {}{}\n", shown(list.names[i], 128),
                        ignored ? "  (tarv ignores its permission_mode)" : "");
  }
  return text + more(list.total(), "    ");
}

std::string describeProvider(const ConfiguredProvider& provider) {
  std::string text = fmt::format("    {}  {}  {}\n", shown(provider.name, 128),
                                 connections::protocolName(provider.protocol), shown(provider.baseUrl));
  if (!provider.authCommand.empty()) {
    text += "      runs";
    // mostListed doesn't apply here: each word of the command that would run has its place in the
    // line.
    for (const std::string& word : provider.authCommand) text += " " + shown(word);
    text += '\n';
  }
  for (const SentHeader& header : sentBy(provider)) {
    // A header with a fixed value takes nothing from the environment, so it has no line here.
    if (header.variable.empty()) continue;
    text +=
        fmt::format("      sends ${} in header {}\n", shown(header.variable, 128), shown(header.name, 128));
  }
  return text;
}

std::string describeServer(const McpServerConfig& server) {
  const bool isProgram = server.transport == McpTransport::stdio;
  // A stdio server is shown by its command, any other by its URL; the arguments follow on the same
  // line.
  std::string text = fmt::format("    {}  {}  {}", shown(server.name, 128), isProgram ? "stdio" : "http",
                                 shown(isProgram ? server.command : server.url));
  for (const std::string& argument : server.args) text += " " + shown(argument);
  text += '\n';
  std::string used;
  // If the variables can't be worked out, the list counts as empty and the "uses" line is left
  // out.
  const auto variables = mcp_config::variablesIn(server).value_or(std::vector<std::string>());
  for (std::size_t i = 0; i < std::min(variables.size(), mostListed); ++i)
    used += fmt::format("{}${}", i ? ", " : "", shown(variables[i], 128));
  if (variables.size() > mostListed) used += fmt::format(", and {} more", variables.size() - mostListed);
  if (!used.empty()) text += fmt::format("      uses {}\n", used);
  const std::vector<SentHeader> headers = sentBy(server);
  for (std::size_t i = 0; i < std::min(headers.size(), mostListed); ++i) {
    text += "      header " + shown(headers[i].name, 128);
    // A header without a variable has a fixed value. Its name is listed, but the value is not
    // shown.
    if (!headers[i].variable.empty()) text += " from $" + shown(headers[i].variable, 128);
    text += '\n';
  }
  return text + more(headers.size(), "      ", " headers");
}

// The pointer leads into `servers` and holds as long as that vector is unchanged; null means that
// no server has the name.
const McpServerConfig* find(const std::vector<McpServerConfig>& servers, const std::string& name) {
  const auto found = std::ranges::find(servers, name, &McpServerConfig::name);
  return found == servers.end() ? nullptr : &*found;
}

}  // namespace

// Two things start a program: a provider's sign-in command and a server that speaks over stdio.
// newPowers uses this to decide whether changed files matter.
bool Summary::runsProgram() const {
  return std::ranges::any_of(providers, [](const auto& one) { return !one.authCommand.empty(); }) ||
         std::ranges::any_of(servers, [](const auto& one) { return one.transport == McpTransport::stdio; });
}

std::expected<Summary, std::string> summarize(const std::string& modsPath, const std::string& folder,
                                              std::optional<std::string_view> name) {
  auto manifest = mods::readManifest(fs::here, folder, name);
  if (!manifest) return std::unexpected(std::string(mods::manifestFailureText(manifest.error())));
  // The manifest is moved in before `mod` is bound, since `mod` refers to the name inside the
  // summary and is used until the end.
  Summary summary{.manifest = std::move(*manifest)};
  // As it will be named once it is installed, so that two versions can be compared.
  const std::string& mod = summary.manifest.name;
  const std::string place = paths::join({modsPath, mod});
  auto providers = connections::readModProviders(summary.manifest, {mod, place});
  if (!providers) return std::unexpected(std::move(providers.error()));
  summary.providers = std::move(*providers);
  if (summary.manifest.mcp) {
    auto servers = mcp_config::convertServers(*summary.manifest.mcp, mod, place);
    if (!servers) {
      const auto& [server, problem] = servers.error();
      // A problem without a server name concerns the whole section and reads "mcp: ..."; one with
      // a server called docs reads "mcp.docs: ...".
      return std::unexpected(server.empty() ? fmt::format("mcp: {}.", problem)
                                            : fmt::format("mcp.{}: {}.", shown(server), problem));
    }
    summary.servers = std::move(*servers);
  }
  summary.contents = mods::scanContents(folder);
  // A missing digest doesn't fail the summary. newPowers treats it as a change when it is the next
  // version that lacks one.
  summary.digest = mods::contentDigest(folder);
  return summary;
}

// newPowers compares these lists element by element, so their order counts: Authorization first,
// then the other headers as they are stored.
std::vector<SentHeader> sentBy(const ConfiguredProvider& provider) {
  std::vector<SentHeader> sent;
  if (!provider.authEnv.empty()) sent.push_back({"Authorization", provider.authEnv});
  for (const HeaderBinding& header : provider.headers) sent.push_back({header.name, header.env});
  return sent;
}

std::vector<SentHeader> sentBy(const McpServerConfig& server) {
  std::vector<SentHeader> sent;
  if (server.bearerTokenEnv) sent.push_back({"Authorization", *server.bearerTokenEnv});
  for (const auto& [name, variable] : server.headerEnv) sent.push_back({name, variable});
  // The value is dropped on purpose of the type: an empty variable marks a fixed header, and
  // callers can print the result without printing the value.
  for (const auto& [name, value] : server.headers) sent.push_back({name, ""});
  return sent;
}

std::string describe(const Summary& summary, const mods::SourceRecord& source) {
  const ModManifest& manifest = summary.manifest;
  std::string text = fmt::format("Mod: {} ({})\n", manifest.name, manifest.version);
  text += line("source", source.shownSource(), 1024);
  if (source.commit) text += line("commit", *source.commit, 64);
  if (!text::isBlank(manifest.description)) text += line("description", manifest.description, 512);
  return text + describeContents(summary);
}

// Providers come first, then skills, profiles, themes and servers. Empty groups leave no heading,
// so a mod that adds nothing gives an empty string.
std::string describeContents(const Summary& summary) {
  std::string text;
  if (!summary.providers.empty()) text += line("providers", std::to_string(summary.providers.size()), 16);
  for (const ConfiguredProvider& provider : summary.providers) text += describeProvider(provider);
  text += describeList("skills", summary.contents.skills);
  text += describeList("profiles", summary.contents.profiles, summary.contents.setsMode);
  text += describeList("themes", summary.contents.themes);
  if (!summary.servers.empty()) text += line("mcp", std::to_string(summary.servers.size()), 16);
  for (const McpServerConfig& server : summary.servers) text += describeServer(server);
  return text;
}

// Goes through what `next` has, so a provider or server that the update merely removes needs no
// consent. An empty result means there is nothing to agree to.
std::vector<std::string_view> newPowers(const Summary& installed, const Summary& next) {
  bool signsIn = false, sends = false;
  for (const ConfiguredProvider& provider : next.providers) {
    const auto before = std::ranges::find(installed.providers, provider.name, &ConfiguredProvider::name);
    const bool isNew = before == installed.providers.end();
    // `before` may be read only if the provider isn't new. A new provider counts here if it has a
    // command at all, a known one if its command differs, which includes dropping it.
    signsIn |= isNew ? !provider.authCommand.empty() : provider.authCommand != before->authCommand;
    // A new provider always counts as sending. For a known one, a changed URL, header name or
    // variable is enough.
    sends |= isNew || provider.baseUrl != before->baseUrl || sentBy(provider) != sentBy(*before);
  }
  const bool servers = std::ranges::any_of(next.servers, [&](const McpServerConfig& server) {
    const McpServerConfig* before = find(installed.servers, server.name);
    // Any difference that the comparison of the two configs sees counts, and so does a server
    // whose name is new.
    return !before || *before != server;
  });
  // The program may be among the mod's own files, so changed files matter even when the command
  // stays the same. If the next digest is missing, nothing shows that the files are equal, and
  // that counts as a change; a digest missing on the installed side alone makes the two unequal as
  // well.
  const bool files = next.runsProgram() && (!next.digest || next.digest != installed.digest);

  std::vector<std::string_view> powers;
  if (signsIn) powers.push_back("This update adds or changes a sign-in command.");
  if (servers) powers.push_back("This update adds or changes an MCP server.");
  if (files) powers.push_back("This update changes the files of a mod that runs a program.");
  if (sends) powers.push_back("This update changes what the mod sends, or where it sends it.");
  return powers;
}

}  // namespace tarv::mod_cli
