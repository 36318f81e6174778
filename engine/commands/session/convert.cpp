// tarv sessions convert: brings the sessions of the previous format into the store.
#include <fmt/format.h>

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/display_text.h"
#include "engine/commands/session/request.h"
#include "engine/sessions/blobs.h"
#include "engine/sessions/conversion/convert.h"
#include "engine/sessions/conversion/kept_folders.h"
#include "engine/sessions/conversion/previous_folders.h"
#include "engine/sessions/saved_session.h"

namespace tarv::session_cli {
namespace {

// A session that was not converted. SessionBusy marks one in use; convertOne and convertAll record
// the others as InvalidSessionFormat, with the details in the reason.
struct Skipped {
  std::string id;
  Error error;
  std::string reason;  // may be empty
};

// What one run did, gathered session by session and printed at the end. Only `skipped` decides the
// exit code; files left out and folders kept do not make the run fail.
struct Report {
  std::uint64_t converted = 0;
  std::vector<Skipped> skipped;
  std::vector<std::pair<std::string, sessions::LeftOutFile>> leftOut;  // with the session that was converted
  std::vector<sessions::KeptFolder> kept;

  // Whatever is skipped and not busy counts as unreadable: with three skipped, one of them busy,
  // the report says "busy 1, unreadable 2".
  std::uint64_t busy() const {
    return static_cast<std::uint64_t>(std::ranges::count(skipped, Error::SessionBusy, &Skipped::error));
  }
};

std::string asText(const Report& report) {
  std::string text = fmt::format("converted {}, busy {}, unreadable {}\n", report.converted, report.busy(),
                                 report.skipped.size() - report.busy());
  for (const auto& [id, error, reason] : report.skipped) {
    // Reasons can carry text from damaged sessions, so they are sanitized before they reach the
    // terminal.
    const std::string why = error == Error::SessionBusy ? "busy, open in another tarv"
                            : reason.empty()            ? "unreadable"
                                                        : "unreadable: " + text::sanitized(reason);
    text += fmt::format("{}: {}\n", id, why);
  }
  for (const auto& [id, file] : report.leftOut) {
    // The owner is named only if the file belongs to a subagent; for the converted session itself
    // the id at the start of the line is enough.
    const std::string owner = file.session == id ? "" : fmt::format(" of its subagent {}", file.session);
    text += fmt::format("{}: converted without {}{} because {}; {}/sessions/{} keeps it\n", id,
                        text::sanitized(file.file), owner, reasonOf(file), home::homeWord(), file.session);
  }
  for (const sessions::KeptFolder& folder : report.kept)
    text += fmt::format("{}: kept as it is: {}\n", folder.id, text::sanitized(folder.reason));
  return text;
}

std::string asJson(const Report& report) {
  std::string line;
  json::JsonWriter out(line);
  out.beginObject().member("kind", "sessions_convert").member("converted", report.converted);
  out.member("busy", report.busy()).member("unreadable", report.skipped.size() - report.busy());
  // The top-level error is that of the first skipped session and is absent if none was skipped;
  // the array below has the error of each.
  if (!report.skipped.empty()) out.member("error", errorName(report.skipped[0].error));
  out.key("skipped").beginArray();
  for (const auto& [id, error, reason] : report.skipped) {
    out.beginObject().member("id", id).member("error", errorName(error));
    if (!reason.empty()) out.member("reason", reason);
    out.endObject();
  }
  out.endArray().key("left_out").beginArray();
  for (const auto& [id, file] : report.leftOut) {
    out.beginObject().member("id", id).member("member", file.session).member("file", file.file);
    // The cause is used as an index, so the table of names must keep the order of the enum.
    out.member("cause", sessions::leftOutCauseNames[static_cast<std::size_t>(file.cause)]);
    out.member("reason", reasonOf(file))
        .member("bytes", file.bytes)
        .member("limit", sessions::blobs::maxBytes);
    out.endObject();
  }
  out.endArray().key("kept").beginArray();
  for (const sessions::KeptFolder& folder : report.kept)
    out.beginObject().member("id", folder.id).member("reason", folder.reason).endObject();
  out.endArray().endObject();
  return line += '\n';
}

// Errors are those that would stop every other session, too.
Result<> convertOne(const std::shared_ptr<sessions::SessionStore>& store, const std::string& id,
                    Report& report) {
  std::string reason;
  const auto converted = sessions::convertSession(store, id, {}, reason);
  // A success with no members means that nothing was brought over, so it is neither counted nor
  // reported.
  if (converted && converted->members > 0) {
    ++report.converted;
    for (const sessions::LeftOutFile& file : converted->leftOut) report.leftOut.emplace_back(id, file);
  }
  // A session that is not found leaves no trace in the report.
  if (converted || converted.error() == Error::SessionNotFound) return {};
  const Error error = converted.error();
  // A full or read-only disk would fail the remaining sessions in the same way, so it ends the
  // whole run instead of being recorded as skipped.
  if (error == Error::NoSpaceLeft || error == Error::ReadOnlyFileSystem) return fail(error);
  // Other errors become InvalidSessionFormat, and the name of the real one is kept in the reason.
  if (error == Error::SessionBusy)
    report.skipped.push_back({id, error, ""});
  else if (error == Error::InvalidSessionFormat)
    report.skipped.push_back({id, error, std::move(reason)});
  else
    report.skipped.push_back(
        {id, Error::InvalidSessionFormat, fmt::format("the conversion failed ({})", errorName(error))});
  return {};
}

// Can be run again: sessions that the new store can already read are not converted a second time.
// Without a previous store the report stays empty, which counts as success.
Result<Report> convertAll(const std::shared_ptr<sessions::SessionStore>& store) {
  Report report;
  const auto previous = TRY(store->previousStore());
  if (!previous) return report;
  for (const fs::Entry& entry : TRY(fs::list(*previous))) {
    if (entry.kind != fs::FileKind::folder) continue;
    const auto kind = sessions::classifyPrevious(*previous, entry.name);
    // A folder is passed over only if it is known to be something else. If it can't be classified
    // it goes on, so that a problem with it shows up in the report.
    if (kind && *kind != sessions::PreviousKind::session) continue;
    // The state of the copy in the new store decides. A readable copy means that only earlier
    // folders are left to sweep, and a missing one that the session is to be converted. A copy
    // that is there but can't be read is reported and left alone, not converted over.
    const auto copy = sessions::readSession(*store, entry.name);
    if (copy)
      sessions::sweepEarlierFolders(*store, entry.name);
    else if (copy.error() == Error::NotFound || copy.error() == Error::InvalidArgument)
      TRY(convertOne(store, entry.name, report));
    else
      report.skipped.push_back(
          {entry.name, Error::InvalidSessionFormat,
           fmt::format("the new store can't read its copy ({})", errorName(copy.error()))});
  }
  // Listed after the loop, so that it shows what is left once the conversions are done.
  report.kept = TRY(listKeptFolders(*store));
  return report;
}

}  // namespace

Result<int> runConvert(const CommandCall& call, bool json) {
  const auto userHome = env::homeDir();
  if (!userHome) return refuse(call, json, Error::HomeNotSet);
  durable::checkMutationHook();
  const auto report = convertAll(std::make_shared<sessions::SessionStore>(*userHome));
  if (!report) return refuse(call, json, report.error());
  TRY(call.out.write(json ? asJson(*report) : asText(*report)));
  // One busy session is enough for a failure code, even if the others were converted.
  return report->skipped.empty() ? commands::succeeded : commands::failed;
}

}  // namespace tarv::session_cli
