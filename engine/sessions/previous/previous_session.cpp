#include "engine/sessions/previous/previous_session.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/digest/digest.h"
#include "engine/base/text/text.h"
#include "engine/sessions/previous/event_log.h"
#include "engine/sessions/previous/kept_files.h"
#include "engine/sessions/previous/metadata.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t mostMetadata = 65'537;

Result<PermissionState> readPermissions(const fs::Folder& folder, std::string& reason) {
  const auto text = fs::ifExists(fs::readFile(folder, "permissions.json", {.followLinks = false}));
  if (!text) {
    reason = fmt::format("permissions.json can't be read ({})", errorName(text.error()));
    return fail(Error::InvalidSessionFormat);
  }
  if (!*text) return PermissionState();
  auto permissions = parsePermissions(**text);
  if (permissions) return permissions;
  reason = fmt::format("permissions.json can't be migrated ({})", errorName(permissions.error()));
  return fail(Error::InvalidSessionFormat);
}

}  // namespace

bool isPreviousId(std::string_view id) {
  return text::isName(id, 255, "_-.") && id != "." && id != ".." && id != "latest" &&
         !text::equalsIgnoreCase(id, "v2");
}

Result<PreviousSession> openPreviousSession(const fs::Folder& previous, const std::string& id,
                                            std::string& reason, UnreadablePermissions permissions) {
  auto refuse = [&](std::string why) {
    reason = std::move(why);
    return fail(Error::InvalidSessionFormat);
  };
  PreviousSession session{.id = id};
  const auto folder = fs::open(previous, id, {.folder = true, .followLinks = false});
  auto fingerprint = folder ? fingerprintPrevious(*folder) : fail(folder.error());
  if (!fingerprint)
    return refuse(fmt::format("its folder can't be read ({})", errorName(fingerprint.error())));
  session.fingerprint = std::move(*fingerprint);

  const auto text = fs::readFile(*folder, "session.json", {.limit = mostMetadata, .followLinks = false});
  if (!text && text.error() == Error::FileNotFound) return refuse("session.json is missing");
  const auto otherFormat = [&] {  // LATER: sessions that older versions have saved
    return refuse("session.json can't be read in any format this tarv knows (UnsupportedSessionSchema)");
  };
  if (!text && text.error() == Error::StreamTooLong) return otherFormat();
  if (!text) return refuse(fmt::format("session.json can't be read ({})", errorName(text.error())));
  json::Document document;
  const auto metadata = document.parse(*text);
  if (!metadata) return refuse("session.json is not valid JSON");
  if (!isPreviousMetadata(*metadata)) return otherFormat();
  if (std::string why; !readPreviousMetadata(*metadata, session, why)) return refuse("session.json " + why);

  auto granted = readPermissions(*folder, reason);
  if (granted) {
    session.permissions = std::move(*granted);
  } else {
    if (permissions == UnreadablePermissions::refuse) return fail(granted.error());
    reason.clear();
    session.permissionsDropped = true;
  }

  const auto log = fs::openRegularFile(*folder, "events.jsonl");
  if (!log) return refuse(fmt::format("events.jsonl can't be opened ({})", errorName(log.error())));
  auto entries = readEventLog(*log, reason);
  if (!entries && entries.error() == Error::InvalidSessionFormat) return fail(entries.error());
  if (!entries) return refuse(fmt::format("events.jsonl can't be read ({})", errorName(entries.error())));
  session.entries = std::move(*entries);
  restoreKeptFiles(*folder, session);
  return session;
}

Result<std::string> fingerprintPrevious(const fs::Folder& session) {
  constexpr std::string_view passing[] = {"session.lock", "owner.live", "recovery.asked", "commit.lock",
                                          "history-cache.bin"};
  std::vector<std::string> names;
  for (fs::Entry& entry : TRY(fs::list(session)))
    if (entry.kind == fs::FileKind::regular && std::ranges::find(passing, entry.name) == std::end(passing))
      names.push_back(std::move(entry.name));
  for (std::string_view name :
       {"subagent/children.json", "client/system-prompt.txt", "client/mcp-tool-identities.json"})
    names.emplace_back(name);

  digest::Sha256 sum;
  std::string block(65'536, '\0');
  for (const std::string& name : names) {
    const std::optional<fs::File> file = TRY(fs::ifExists(fs::openRegularFile(session, name)));
    if (!file) continue;
    sum.update(name).update(std::string_view("\0", 1));
    std::uint64_t size = 0;
    while (const std::size_t read = TRY(fs::readAllAt(*file, block, size))) {
      sum.update(std::string_view(block).substr(0, read));
      size += read;
    }
    std::string length;
    for (int shift = 0; shift < 64; shift += 8) length += static_cast<char>(size >> shift);
    sum.update(length);
  }
  return fmt::format("{:02x}", fmt::join(sum.finish(), ""));
}

}  // namespace tarv::sessions
