/*
 * Looks up, adds and removes server entries in a user's or a project's JSON config file. A change
 * runs through `edit`, which opens the home directory, takes a lock there, reads the file afresh,
 * lets a callback alter the parsed tree, and writes the tree back if the callback answers true.
 * The callbacks make their checks before they touch the tree, and a refusal ends the run before
 * the write. Lookups read without the lock, so their answer may be out of date once a change
 * begins.
 */
#include "engine/mcp/config/edit.h"

#include <fmt/format.h>

#include "engine/base/error_text.h"
#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/json/json_document.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/text.h"
#include "engine/config/settings/settings_file.h"
#include "engine/mcp/config/entry.h"
#include "engine/mcp/config/load.h"
#include "engine/mcp/config/variables.h"

namespace tarv::mcp_config {
namespace {

std::unexpected<std::string> refuse(std::string reason) {
  return std::unexpected(std::move(reason));
}

// Looks at the path again to find the fitting reason. A link is named with its target, put on one
// line for display; a plain file that was refused is taken to have a second hard link; a
// directory, or a path that can't be examined, gets the last text.
std::string linkText(const ConfigFile& file) {
  if (const auto target = fs::readLink(fs::here, file.path)) {
    const std::string shown = text::collapseToOneLine(*target, 240);
    return fmt::format("it's a link to {0}, and tarv edits only a plain file; edit {0} by hand", shown);
  }
  const auto info = fs::statPath(fs::here, file.path);
  return info && info->isFile()
             ? "it has another hard link, and tarv edits only a plain file; edit it by hand"
             : "it isn't a plain file; replace it with one";
}

std::unexpected<std::string> refuse(const ConfigFile& file, Error error) {
  switch (error) {
    case Error::SymLinkLoop:
      return refuse("it is a link that loops or passes through too many links; replace it with a plain file");
    case Error::StreamTooLong:
      return refuse("it is over 1 MB, the most tarv reads; make it smaller");
    case Error::DurablePathUnsafe:
    case Error::IsDir:
      return refuse(linkText(file));
    case Error::LockBusy:
      return refuse("another tarv is changing it; try again");
    default:
      return refuse(errorMessage(error));
  }
}

// The file's content; an empty object when it is missing or blank.
Edited<json::Value> read(const ConfigFile& file) {
  // A missing file arrives as an empty optional and not as an error, so a first server can be
  // added before the file exists. Other failures, such as a file over the limit, are refused.
  const auto found = fs::ifExists(fs::readFile(fs::here, file.path, {.limit = mostFileBytes}));
  if (!found) return refuse(file, found.error());
  const std::string text = settings::withoutMark(found->value_or(""));
  if (text::isBlank(text)) return json::Object();
  // Repeated keys are refused here because the tree is later written back whole, and one of the
  // two values could be lost.
  json::Document document(json::Repeats::refused);
  const auto root = document.parse(text, 64);
  if (!root && root.error() == Error::TooDeep)
    return refuse("the file is nested more than 64 levels deep; flatten it by hand first");
  if (!root) return refuse("the file isn't valid JSON, or repeats a key; fix it by hand first");
  return root->value();
}

// Null pointer when there are none yet.
Edited<json::Value*> findServers(const ConfigFile& file, json::Value& root) {
  constexpr auto notObject = "the file's servers aren't a JSON object; fix it by hand first";
  if (!root.object()) return refuse(notObject);
  json::Value* servers = root.find("mcpServers");
  // Only the user's file may keep its servers under "mcp". With both keys present neither is
  // picked, since a change to one would overlook the servers in the other. The pointer answered
  // leads into `root` and is good only while that tree lives.
  json::Value* older = file.source == McpConfigSource::user ? root.find("mcp") : nullptr;
  if (servers && older) return refuse("the file has both \"mcp\" and \"mcpServers\"; merge them into one");
  if (older) servers = older;
  if (servers && !servers->object()) return refuse(notObject);
  return servers;
}

// Servers that tarv doesn't see would be taken for missing ones.
Edited<void> refuseMisspelledKey(const ConfigFile& file, const json::Value& root) {
  if (file.source != McpConfigSource::user) return {};
  const std::string misspelled = misspelledKey(root);
  if (!misspelled.empty()) return refuse(misspelled + ", and run the command again");
  return {};
}

// Puts the entry through the reader and then through a trial expansion in which no variable has a
// value. An entry with ${TOKEN} therefore reports a missing variable and passes, while a problem
// of another kind is refused before it gets into the file.
Edited<void> checkEntry(const ConfigFile& file, const std::string& name, const json::Value& value) {
  auto entry = readEntry(name, value, file.source);
  if (!entry) return refuse(std::string(entry.error()));
  std::size_t budget = mostExpandedBytes;
  const auto nothingSet = [](std::string_view) { return std::optional<std::string_view>(); };
  // A variable that isn't set now may be when the server starts.
  const auto problem = expandVariables(entry->server, nothingSet, budget);
  if (problem && !problem->missingVariable) return refuse(problem->text);
  return {};
}

// The whole tree is written out anew, so the spacing of a file edited by hand isn't kept.
Edited<void> write(const ConfigFile& file, const HomeDir& home, const json::Value& root) {
  const std::string text = json::toIndentedText(root) + "\n";
  Result<> written;
  if (file.source == McpConfigSource::user) {
    // The user's file is written by its name within the opened home folder, not by its full path.
    written = durable::writeFileAtomic(home.folder, paths::name(file.path), text);
  } else {
    // A missing file leaves `*info` empty and passes. One that isn't plain, or that has two or
    // more links, is refused before anything is written.
    const auto info = fs::ifExists(fs::statPath(fs::here, file.path));
    if (!info) return refuse(file, info.error());
    if (*info && (!(*info)->isFile() || (*info)->links > 1)) return refuse(linkText(file));
    written = durable::replaceFileInPlace(file.path, text);
  }
  if (!written) return refuse(file, written.error());
  return {};
}

// Reads, changes and writes the file while no other tarv does. `change` answers whether to write.
Edited<void> edit(std::string_view userHome, const ConfigFile& file,
                  const std::function<Edited<bool>(json::Value& root)>& change) {
  const auto home = HomeDir::open(userHome, HomeDir::Access::own);
  if (!home) return refuse(file, home.error());
  // The lock lies in the home folder for a project's file too, so changes to either kind of file
  // wait for one another. It must be held before `read`: two processes that read the same content
  // would each write their own version, and the later one would drop the earlier one's server.
  // `lock` lives until the function returns, after the write.
  const auto lock = fs::acquireLockFile(home->folder, "mcp.lock", 2000);
  if (!lock) return refuse(file, lock.error());
  auto root = read(file);
  if (!root) return refuse(root.error());
  const auto changed = change(*root);
  if (!changed) return refuse(changed.error());
  // A false answer is a success with no write, so the file keeps its exact bytes.
  return *changed ? write(file, *home, *root) : Edited<void>();
}

}  // namespace

ConfigFile userFile(std::string_view userHome) {
  return {McpConfigSource::user, userFilePath(userHome), userFileLabel()};
}

ConfigFile projectFile(std::string_view workspace) {
  return {McpConfigSource::project, projectFilePath(workspace), std::string(projectFileName)};
}

// A file that is missing or has no servers yet answers false, not an error.
Edited<bool> holdsServer(const ConfigFile& file, std::string_view name) {
  auto root = read(file);
  if (!root) return refuse(root.error());
  const auto servers = findServers(file, *root);
  if (!servers) return refuse(servers.error());
  return *servers && (*servers)->find(name);
}

Edited<void> addServer(std::string_view userHome, const ConfigFile& file, const std::string& name,
                       const json::Value& entry) {
  return edit(userHome, file, [&](json::Value& root) -> Edited<bool> {
    const auto found = findServers(file, root);
    if (!found) return refuse(found.error());
    if (*found && (*found)->find(name)) return refuse("that name is already in the file; remove it first");
    if (const auto misspelled = refuseMisspelledKey(file, root); !misspelled)
      return refuse(misspelled.error());
    if (const auto checked = checkEntry(file, name, entry); !checked) return refuse(checked.error());
    // The entry joins whichever object `findServers` chose, so a user's file that has "mcp" goes
    // on using it. Only a file with neither key gets a new "mcpServers".
    json::Value& servers = *found ? **found : root.set("mcpServers", json::Object());
    servers.set(name, entry);
    return true;
  });
}

Edited<std::string> removeServer(std::string_view userHome, const ConfigFile& file, std::string_view name) {
  std::string url;
  const auto done = edit(userHome, file, [&](json::Value& root) -> Edited<bool> {
    const auto servers = findServers(file, root);
    if (!servers) return refuse(servers.error());
    const json::Value* entry = *servers ? (*servers)->find(name) : nullptr;
    // An unknown name is no failure: nothing is written and the address stays empty. The test for
    // a misspelled key comes after this, so it can't turn a missing name into an error.
    if (!entry) return false;
    if (const auto misspelled = refuseMisspelledKey(file, root); !misspelled)
      return refuse(misspelled.error());
    // The address must be taken before `remove`, because `entry` points into the tree that is
    // about to change.
    url = json::textMember(*entry, "url");
    return (*servers)->remove(name);
  });
  if (!done) return refuse(done.error());
  return url;
}

// A file that can't be read gives an empty text, so the reason for that failure isn't told here.
std::string misspelledKeyWith(const ConfigFile& file, std::string_view name) {
  const auto root = read(file);
  return root ? misspelledKey(*root, name) : "";
}

}  // namespace tarv::mcp_config
