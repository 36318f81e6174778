/*
 * Turns the start and the end of a subagent's work into JSON text and back. Reading is lenient: a
 * missing or senseless member becomes empty or takes a default. The exception is "started_with",
 * which is written anew by writeConfigSources and accepted only when both texts are equal. Enums
 * are stored as words whose place in a name table is the enum's value, so tables and enums must
 * keep the same order. Size limits hold for both directions, and the writer cuts a spawn record to
 * meet them.
 */
#include "engine/sessions/child_data.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json_document.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"
#include "engine/sessions/stored_values.h"

namespace tarv::sessions {
namespace {

constexpr std::size_t maxData = 4096;
// Below maxData by 1,024 bytes, which leaves room for the other members of a spawn record.
constexpr std::size_t maxSources = 3072;
constexpr std::size_t maxRootMessages = 256;
constexpr std::size_t maxFailure = 256;

template <class Enum, std::size_t N>
std::optional<Enum> named(const std::string_view (&words)[N], std::optional<std::string_view> word) {
  // A missing word is treated like an unknown one: both end at the table's end and give nothing.
  const auto* found = word ? std::ranges::find(words, *word) : std::end(words);
  return found == std::end(words) ? std::nullopt : std::optional(static_cast<Enum>(found - words));
}

template <std::size_t N>
std::optional<std::string_view> wordOf(const std::string_view (&words)[N], auto value) {
  return value ? std::optional(words[static_cast<std::size_t>(*value)]) : std::nullopt;
}

std::optional<std::string> ownText(json::Field field) {
  auto text = field.text();
  return text ? std::optional<std::string>(*text) : std::nullopt;
}

// All or nothing: one element that is empty, too long or no text discards the whole list. An empty
// array is a valid empty list, which differs from none.
std::optional<std::vector<std::string>> texts(json::Field field, std::size_t longest) {
  if (!field.is(json::Kind::array)) return std::nullopt;
  std::vector<std::string> list;
  for (json::Field element : field.elements()) {
    auto text = element.text();
    if (!text || text->empty() || text->size() > longest) return std::nullopt;
    list.emplace_back(*text);
  }
  return list;
}

bool isModName(std::string_view name) {
  return !name.empty() && name.size() <= 64 && name[0] != '-' &&
         std::ranges::all_of(name, [](char c) { return c == '-' || text::isDigit(c) || text::isLower(c); });
}

std::optional<StartedWith> sourcesOf(json::Field stored) {
  if (!stored.is(json::Kind::object)) return std::nullopt;
  auto from = named<StartedFrom>(startedFromNames, stored["from"].text());
  if (stored["v"].count() != 1 || !from) return std::nullopt;
  StartedWith sources{
      .from = *from,
      .mod = ownText(stored["mod"]),
      .permissionMode = named<PermissionMode>(storedModeNames, stored["permission_mode"].text()),
      .tools = texts(stored["tools"], 256),
      .mcpServers = texts(stored["mcp_servers"], 256)};
  bool builtin = *from == StartedFrom::builtin;
  // A mod's name must be there exactly when the source is a mod. A mode is accepted from the home
  // folder alone, and a builtin profile may have no lists of its own.
  if (sources.mod.has_value() != (*from == StartedFrom::mod) || (sources.mod && !isModName(*sources.mod)) ||
      (sources.permissionMode && *from != StartedFrom::home) ||
      (builtin && (sources.tools || sources.mcpServers)))
    return std::nullopt;
  // Members that are unknown, of another kind or in another order show here.
  std::string canonical = writeConfigSources(sources);
  // Catches what the lenient steps above dropped. With "tools":[""] the list is refused by texts,
  // the canonical text lacks that member, the two differ and the whole record is refused.
  if (canonical.size() > maxSources || canonical != json::toText(stored.value())) return std::nullopt;
  return sources;
}

// Only what reads back byte for byte is believed.
std::optional<StartedWith> readStartedWith(json::Field stored, std::string_view child) {
  // A missing record is ordinary and not traced; one that is present but refused is.
  if (!stored.exists()) return std::nullopt;
  auto sources = sourcesOf(stored);
  if (!sources) log::trace("subagent", "event=started_with_refused child={}", child);
  return sources;
}

// What the root session's user wanted, as far as the record has room for it.
enum class Admission : std::uint8_t { full, withoutMessages, replacesOnly };

void writeAdmission(json::JsonWriter& writer, const AgentMessage& work, Admission kept) {
  writer.member("replaces", work.replaces);
  if (kept == Admission::replacesOnly) return;
  // Leaving out messages that exist makes the evidence incomplete, whatever the work itself says.
  // If there were none, nothing is lost and its own flag stands.
  bool dropped = kept == Admission::withoutMessages && !work.rootUserMessages.empty();
  writer.member("permission_mode", storedModeNames[static_cast<std::size_t>(work.permissionMode)]);
  writer.memberOrNull("root_user_intent_context", work.rootUserIntentContext);
  if (kept == Admission::full && !work.rootUserMessages.empty()) {
    writer.key("root_user_messages").beginArray();
    for (const std::string& message : work.rootUserMessages) writer.value(message);
    writer.endArray();
  }
  writer.member("root_user_evidence_complete", work.rootUserEvidenceComplete && !dropped);
}

void readAdmission(AgentMessage& work, json::Field data, std::string_view child) {
  work.replaces = ownText(data["replaces"]);
  // The shortest form that writeAdmission produces ends after "replaces". Without a mode the
  // remaining members are therefore not looked at and keep their defaults.
  if (!data["permission_mode"].given()) return;
  auto mode = named<PermissionMode>(storedModeNames, data["permission_mode"].text());
  json::Field messages = data["root_user_messages"];
  // An unknown mode or more than 256 messages refuses the admission as a whole, apart from
  // "replaces", which is already set.
  if (!mode || messages.size() > maxRootMessages)
    return log::trace("subagent", "event=admission_refused child={} messages={}", child, messages.size());
  work.permissionMode = *mode;
  work.rootUserIntentContext = ownText(data["root_user_intent_context"]);
  for (json::Field message : messages.elements())
    if (auto text = message.text()) work.rootUserMessages.emplace_back(*text);
  // Without a clear statement the evidence counts as incomplete.
  work.rootUserEvidenceComplete = data["root_user_evidence_complete"].boolean().value_or(false);
}

}  // namespace

std::optional<SpawnData> readSpawnData(std::string_view data, std::string_view child) {
  json::Document document;
  // The size is checked before parsing, so a text of 4,097 bytes is refused unread.
  auto parsed = data.size() <= maxData ? document.parse(data) : fail(Error::TooLarge);
  if (!parsed || !parsed->is(json::Kind::object)) {
    log::trace("subagent", "event=spawn_data_refused child={} bytes={}", child, data.size());
    return std::nullopt;
  }
  json::Field fields = *parsed;
  SpawnData spawn{.profile = ownText(fields["profile"]),
                  .report = conversation::parseReportCadence(fields["report"].text().value_or("")),
                  .purpose = std::string(fields["purpose"].text().value_or(""))};
  if (auto agent = fields["agent"].text(); agent && conversation::isAgentName(*agent)) spawn.agent = *agent;
  // The writer stores null for work from the parent, so a missing or unknown word is read as the
  // parent here.
  spawn.work.sender = named<Sender>(senderNames, fields["by"].text()).value_or(Sender::parent);
  if (auto digest = digestFromHex(fields["fingerprint"].text().value_or(""))) {
    spawn.work.fingerprint = *digest;
    spawn.fingerprinted = true;
  }
  readAdmission(spawn.work, fields, child);
  // What a subagent was started with matters for one that has a name; without a valid one the
  // member is ignored.
  if (spawn.agent) spawn.startedWith = readStartedWith(fields["started_with"], child);
  return spawn;
}

std::optional<std::string> agentNameOf(const ChildRecord& child) {
  const auto data = child.spawnData ? readSpawnData(*child.spawnData, child.id) : std::nullopt;
  return data ? data->agent : std::nullopt;
}

bool takesNoMoreWork(const ChildRecord& child) {
  // Sender and awaited are mere fillers here, as neither affects `closed`. An open child still
  // takes work, whatever its data says.
  return !child.open &&
         readCloseData(child.finishData, child.outcome.value_or(ChildOutcome::ok), Sender::parent, false)
             .closed;
}

std::string writeSpawnData(const SessionTreeNode& node) {
  // The node must have active work: this is not checked.
  const AgentMessage& work = *node.active;
  std::string sources = node.startedWith ? writeConfigSources(*node.startedWith) : "";
  // The reader refuses sources beyond this limit anyway, so they are left out as a whole rather
  // than cut.
  if (sources.size() > maxSources) {
    log::trace("subagent", "event=started_with_left_out profile={} bytes={} limit={}",
               node.profile.value_or(""), sources.size(), maxSources);
    sources.clear();
  }
  std::string data;
  // Builds the record anew with less of the admission each time and stops at the first that fits.
  // If the full one has 5,000 bytes and the one without messages 1,800, the second is returned.
  for (Admission kept : {Admission::full, Admission::withoutMessages, Admission::replacesOnly}) {
    data.clear();
    json::JsonWriter writer(data);
    writer.beginObject();
    writer.memberOrNull("agent", node.persistent ? std::optional(node.persistent->agent) : std::nullopt);
    writer.member("fingerprint", fmt::format("{:02x}", fmt::join(work.fingerprint, "")));
    writer.memberOrNull("profile", node.profile);
    writer.memberOrNull("report", wordOf(conversation::reportCadenceNames, node.report));
    bool fromParent = work.sender == Sender::parent;
    writer.memberOrNull("by", fromParent ? std::nullopt : wordOf(senderNames, std::optional(work.sender)));
    writer.textOrNull("purpose", node.summary);
    writeAdmission(writer, work, kept);
    // Inserted as it is, because the reader compares this text byte for byte.
    if (!sources.empty()) writer.key("started_with").raw(sources);
    writer.endObject();
    if (data.size() > maxData) continue;
    if (kept != Admission::full)
      log::trace("subagent", "admission cut from a spawn line kept={} bytes={} limit={}",
                 kept == Admission::withoutMessages ? "without_root_requests" : "replaces_only", data.size(),
                 maxData);
    break;
  }
  return data;
}

// Member order and form are part of the stored format: sourcesOf compares records with this
// output, so a change here makes it refuse those written before.
std::string writeConfigSources(const StartedWith& sources) {
  std::string out;
  json::JsonWriter writer(out);
  auto list = [&](std::string_view name, const std::optional<std::vector<std::string>>& texts) {
    // No list leaves the member out, while an empty list is written as an empty array, so the two
    // stay distinct when read.
    if (!texts) return;
    writer.key(name).beginArray();
    for (const std::string& text : *texts) writer.value(text);
    writer.endArray();
  };
  writer.beginObject().member("v", 1);
  writer.member("from", startedFromNames[static_cast<std::size_t>(sources.from)]);
  if (sources.from == StartedFrom::mod) writer.member("mod", sources.mod);
  writer.member("permission_mode", wordOf(storedModeNames, sources.permissionMode));
  list("tools", sources.tools);
  list("mcp_servers", sources.mcpServers);
  writer.endObject();
  return out;
}

CloseRecord readCloseData(const std::optional<std::string>& data, ChildOutcome outcome, Sender sender,
                          bool awaited) {
  json::Document document;
  // The error merely marks that there is nothing to read. Missing, oversized and broken data all
  // lead to an empty field, from which every member below takes its default.
  auto parsed = data && data->size() <= maxData ? document.parse(*data) : fail(Error::NotFound);
  json::Field fields = parsed ? *parsed : json::Field();
  CloseRecord record{.by = named<Sender>(senderNames, fields["by"].text()).value_or(sender),
                     .cause = named<CloseCause>(closeCauseNames, fields["cause"].text()),
                     .unrun = fields["unrun"].count(),
                     .closed = fields["closed"].boolean().value_or(false)};
  if (auto failure = fields["failure"].text())
    record.failure = failure->size() <= maxFailure
                         ? std::string(*failure)
                         : std::string(utf8::prefix(*failure, maxFailure - 3)) + "...";
  // Work that ended with the engine has told nobody.
  bool unheard =
      awaited && !record.closed && (outcome == ChildOutcome::interrupted || outcome == ChildOutcome::lost);
  // A stored answer wins. Without one, awaited work that was lost or interrupted is still to be
  // reported, unless the record is closed; work that ended as ok is not.
  record.report = fields["report"].boolean().value_or(unheard);
  return record;
}

std::string writeCloseRecord(const CloseRecord& record) {
  std::string out;
  json::JsonWriter writer(out);
  writer.beginObject().member("failure", record.failure).member("report", record.report);
  writer.member("by", wordOf(senderNames, record.by)).member("cause", wordOf(closeCauseNames, record.cause));
  writer.member("unrun", record.unrun);
  // Written only when true, since the reader takes its absence as false.
  if (record.closed) writer.member("closed", true);
  writer.endObject();
  return out;
}

// The result is a view into `text`, which must outlive it.
RequestSummary summarizeRequest(std::string_view text) {
  constexpr std::size_t longest = 100;
  auto isControl = [](unsigned char c) { return c < 0x20 || c == 0x7f; };
  // Every control character ends a line, tabs included, and a run of them counts as one break.
  // From "  \n\tFix it \nNow" the blank start is skipped and "Fix it" returned.
  for (auto at = text.begin(); at != text.end();) {
    auto end = std::find_if(at, text.end(), isControl);
    std::string_view line = text::trim({at, end}, " ");
    at = std::find_if_not(end, text.end(), isControl);
    if (line.empty()) continue;
    // A first line that is not valid UTF-8 gives an empty summary; later lines are not tried.
    if (!utf8::isValid(line)) return {};
    if (line.size() <= longest) return {line};
    // A line of 120 bytes is cut to at most 97, and spaces left at the cut are trimmed.
    return {text::trim(utf8::prefix(line, longest - 3), " "), true};
  }
  return {};
}

// Outer spaces, control characters or more than 100 bytes make the two differ. Empty text passes,
// as its summary is empty too.
bool isOwnSummary(std::string_view text) {
  return summarizeRequest(text).text == text;
}

}  // namespace tarv::sessions
