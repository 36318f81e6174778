/*
 * Reads, judges and writes the user's approvals. A group of hooks is found by its path and, for
 * some sources, its workspace; its digest then decides between trusted and changed. To change the
 * file, TrustEdit::begin takes the lock and reads the store, the caller edits `store`, and save
 * writes it while the lock is still held. Without save nothing reaches the disk.
 */
#include "engine/hooks/trust_store.h"

#include <fmt/format.h>

#include "engine/base/files/durable.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"

namespace tarv::hooks {
namespace {

constexpr std::string_view fileName = "hooks-trust.json";
// A longer file is refused as invalid.
constexpr std::size_t mostBytes = 1u << 20;
// For each list by itself, not for all of them together.
constexpr std::size_t mostEntries = 4096;
// How long begin waits for another process before it gives TrustFileBusy.
constexpr std::int64_t lockMs = 3000;

// Two lower-case digits a byte with a leading zero, so 10 becomes "0a" and the whole digest 64
// digits. judge compares texts, which is why digestMember lowers what it reads to the same form.
std::string toHex(const digest::Bytes32& digest) {
  std::string digits;
  for (const std::uint8_t byte : digest) digits += fmt::format("{:02x}", byte);
  return digits;
}

// Hooks that the user's own file holds for one workspace are approved for that one alone.
std::optional<std::string> approvedFor(Source source, std::string_view workspace) {
  // For other sources the workspace is left out, so one approval of their path counts in every
  // workspace.
  if (source != Source::workspace) return std::nullopt;
  return std::string(workspace);
}

std::optional<std::string> digestMember(const json::Value& entry, std::string_view name) {
  const std::string* digits = json::stringMember(entry, name);
  if (!digits || digits->size() != 64 || !std::ranges::all_of(*digits, text::isHexDigit)) return std::nullopt;
  return text::lowered(*digits);
}

// Whether the member is absent or a text.
bool maybeText(const json::Value& entry, std::string_view name) {
  const json::Value* value = entry.find(name);
  return !value || value->string();
}

// Hooks don't use these entries, yet a malformed one makes parseTrust refuse the file like any
// other. A good one is kept whole, members unknown here included, for toText to write back.
bool readOther(const json::Value& entry, TrustStore& store) {
  const json::Value* by = entry.find("by");
  const bool valid = digestMember(entry, "digest") && json::stringMember(entry, "label") &&
                     maybeText(entry, "identity") && (!by || json::textMember(entry, "by") == "agent");
  if (valid) store.others.push_back(entry);
  return valid;
}

bool readFolder(const json::Value& entry, TrustStore& store) {
  if (!entry.string() || entry.string()->empty()) return false;
  // A folder listed twice is no error; addFolder keeps it once.
  store.addFolder(*entry.string());
  return true;
}

bool readApproval(const json::Value& entry, TrustStore& store) {
  Approval approval{.path = std::string(json::textMember(entry, "path"))};
  auto digest = digestMember(entry, "hooks_sha256");
  // A workspace that isn't a text must not be taken for an absent one: the approval would then no
  // longer be bound to one workspace.
  if (approval.path.empty() || !digest || !maybeText(entry, "workspace")) return false;
  if (const std::string* workspace = json::stringMember(entry, "workspace")) approval.workspace = *workspace;
  approval.hooksSha256 = std::move(*digest);
  // The later of two entries for the same path and workspace wins. judge takes the first match it
  // finds, so there must be only one.
  std::erase_if(store.approvals, [&](const Approval& before) {
    return before.path == approval.path && before.workspace == approval.workspace;
  });
  store.approvals.push_back(std::move(approval));
  return true;
}

bool readDisabled(const json::Value& entry, TrustStore& store) {
  const std::string* workspace = json::stringMember(entry, "workspace");
  const std::string* id = json::stringMember(entry, "id");
  if (!workspace || !id) return false;
  store.setDisabled(*workspace, *id, true);
  return true;
}

std::optional<TrustStore> parseTrust(std::string_view text) {
  const auto document = json::parseObject(text);
  const json::Value* version = document ? document->find("version") : nullptr;
  // A missing version is refused just as another number is.
  if (!version || version->integer() != 1) return std::nullopt;
  TrustStore store;
  const std::pair<const char*, bool (*)(const json::Value&, TrustStore&)> lists[] = {
      {"trusted", readOther},
      {"folders", readFolder},
      {"approved", readApproval},
      {"disabled", readDisabled}};
  for (const auto& [name, read] : lists) {
    const json::Value* list = document->find(name);
    // A list that isn't there counts as empty.
    if (!list) continue;
    if (!list->array() || list->array()->size() > mostEntries) return std::nullopt;
    for (const json::Value& entry : *list->array()) {
      // One bad entry discards everything read so far, so no caller works with half of the user's
      // decisions.
      if (!read(entry, store)) return std::nullopt;
    }
  }
  return store;
}

// The names and shapes must stay those that parseTrust reads, or the next readTrust refuses the
// file.
std::string toText(const TrustStore& store) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("version", 1).key("trusted").beginArray();
  for (const json::Value& other : store.others) out.value(other);
  out.endArray().key("folders").beginArray();
  for (const std::string& folder : store.folders) out.value(folder);
  out.endArray().key("approved").beginArray();
  for (const Approval& approval : store.approvals) {
    out.beginObject()
        .member("path", approval.path)
        .member("workspace", approval.workspace)
        .member("hooks_sha256", approval.hooksSha256)
        .endObject();
  }
  out.endArray().key("disabled").beginArray();
  for (const DisabledHook& hook : store.disabled)
    out.beginObject().member("workspace", hook.workspace).member("id", hook.id).endObject();
  out.endArray().endObject();
  return text;
}

}  // namespace

bool TrustStore::isDisabled(std::string_view workspace, std::string_view id) const {
  return std::ranges::any_of(
      disabled, [&](const DisabledHook& hook) { return hook.workspace == workspace && hook.id == id; });
}

// Waiting means that there is no agreement to compare with; changed means that there is one for
// another digest. A project file approved with digest A and now at B is changed, but once its
// folder is off the list it is waiting, whatever its digest.
Trust TrustStore::judge(Source source, std::string_view path, const digest::Bytes32& digest,
                        std::string_view workspace) const {
  if (comesWithProject(source) && !trustsFolder(workspace)) return Trust::waiting;
  const auto whose = approvedFor(source, workspace);
  const auto found = std::ranges::find_if(approvals, [&](const Approval& approval) {
    return approval.path == path && approval.workspace == whose;
  });
  if (found == approvals.end()) return Trust::waiting;
  return found->hooksSha256 == toHex(digest) ? Trust::trusted : Trust::changed;
}

bool TrustStore::addFolder(std::string_view folder) {
  if (trustsFolder(folder)) return false;
  folders.emplace_back(folder);
  return true;
}

// Replaces an earlier digest instead of adding a second entry, so each path and workspace keeps
// one approval. It doesn't add the folder: hooks that come with a project also need addFolder
// before judge calls them trusted.
bool TrustStore::approve(Source source, std::string_view path, const digest::Bytes32& digest,
                         std::string_view workspace) {
  Approval approval{std::string(path), approvedFor(source, workspace), toHex(digest)};
  const auto found = std::ranges::find_if(approvals, [&](const Approval& before) {
    return before.path == approval.path && before.workspace == approval.workspace;
  });
  if (found == approvals.end()) {
    approvals.push_back(std::move(approval));
    return true;
  }
  if (*found == approval) return false;
  *found = std::move(approval);
  return true;
}

bool TrustStore::setDisabled(std::string_view workspace, std::string_view id, bool off) {
  // This also keeps the list free of duplicates, as a hook that is off already isn't added again.
  if (isDisabled(workspace, id) == off) return false;
  DisabledHook hook{std::string(workspace), std::string(id)};
  if (off)
    disabled.push_back(std::move(hook));
  else
    std::erase(disabled, hook);
  return true;
}

std::string trustPath(std::string_view userHome) {
  return resolveHomeFolder(userHome, {fileName});
}

Result<TrustStore> readTrust(const std::string& path) {
  // The trust file may itself be a link or have several names; what counts is the file that is
  // reached.
  auto file = fs::openRegularFile(fs::here, path, {.followLinks = true, .severalLinks = true});
  if (!file) {
    if (file.error() == Error::FileNotFound) return TrustStore();
    return fail(file.error() == Error::DurablePathUnsafe ? Error::TrustFileNotRegular
                                                         : Error::TrustFileUnreadable);
  }
  // Owner and mode are asked of the open file, not of the path, so they belong to the very file
  // that is read below, even if the path is given to another one meanwhile.
  const auto info = fs::statFile(*file);
  if (!info) return fail(Error::TrustFileUnreadable);
  if (!info->ours || info->othersCanWrite()) return fail(Error::TrustFileUnsafe);
  const auto text = fs::readWhole(*file, mostBytes);
  if (!text)
    return fail(text.error() == Error::StreamTooLong ? Error::TrustFileInvalid : Error::TrustFileUnreadable);
  auto store = parseTrust(*text);
  if (!store) return fail(Error::TrustFileInvalid);
  return std::move(*store);
}

std::string_view trustProblem(Error error) {
  switch (error) {
    case Error::TrustFileUnsafe:
      return "other users can write this file; tarv runs no hook until you run chmod go-w on it";
    case Error::TrustFileNotRegular:
      return "this is not a regular file; tarv runs no hook until you replace it with a file";
    case Error::TrustFileInvalid:
      return "is not a trust file tarv wrote; tarv runs no hook until you fix or remove it";
    // Takes TrustFileUnreadable and whatever else may come.
    default:
      return "could not read this file; tarv runs no hook until it can";
  }
}

Result<TrustEdit> TrustEdit::begin(std::string_view userHome) {
  HomeDir home = TRY(HomeDir::open(userHome, HomeDir::Access::own));
  // The lock comes before the read. Otherwise two processes could start from the same store, and
  // the later save would drop what the earlier one added. It is a file of its own because save
  // replaces the trust file.
  auto lock = fs::acquireLockFile(home.folder, std::string(fileName) + ".lock", lockMs);
  if (!lock) return fail(lock.error() == Error::LockBusy ? Error::TrustFileBusy : lock.error());
  TrustStore store = TRY(readTrust(trustPath(userHome)));
  // The edit takes over the lock and holds it until it is destroyed, not just until save.
  TrustEdit edit(std::move(home), std::move(*lock));
  edit.store = std::move(store);
  return edit;
}

Result<> TrustEdit::save() {
  return durable::writeFileAtomic(home_.folder, fileName, toText(store));
}

}  // namespace tarv::hooks
