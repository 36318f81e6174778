/*
 * Translates between the short names the model writes, such as "T12", and the names under which
 * the session keeps the output. parse sorts a written handle into record, command, images or plain
 * result, leaning on parseRecord and recordName for records. readTitle uses parse again to say in
 * a few words what a read is about.
 */
#include "engine/tools/result_handles.h"

#include <fmt/format.h>

#include "engine/base/secrets/redact.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "engine/shell/replay_text.h"

namespace tarv::resultHandles {
namespace {

// Indexed by RecordKind, so the order must follow the enum: T for toolCall, M for turn, L for
// compaction, P for turnPart.
constexpr std::string_view letters = "TMLP";
constexpr std::string_view recordStart = "compacted-", recordEnd = ".txt";

}  // namespace

std::string recordName(const Record& record) {
  return fmt::format("{}{}{}{}", recordStart, letters[static_cast<std::size_t>(record.kind)], record.number,
                     recordEnd);
}

std::optional<Record> parseRecordName(std::string_view name) {
  const std::size_t around = recordStart.size() + recordEnd.size();
  // The length test leaves at least one character for the id: "compacted-T12.txt" has 17, less the
  // 14 around it gives "T12".
  if (name.size() <= around || !name.starts_with(recordStart) || !name.ends_with(recordEnd))
    return std::nullopt;
  return parseRecord(name.substr(recordStart.size(), name.size() - around));
}

std::optional<Record> parseRecord(std::string_view id) {
  const std::size_t letter = id.empty() ? letters.npos : letters.find(text::toUpper(id[0]));
  if (letter == letters.npos) return std::nullopt;
  // Numbers start at 1, so 0 can stand for one that can't be read; both give nothing.
  const auto number = text::parseNumber<std::uint64_t>(id.substr(1)).value_or(0);
  return number == 0 ? std::nullopt : std::optional(Record{static_cast<RecordKind>(letter), number});
}

std::optional<Handle> parse(std::string_view written) {
  written = text::trim(written);
  if (written.empty()) return std::nullopt;
  // Either case is accepted, but the name is rebuilt from the parsed record, so "t12" also leads
  // to "compacted-T12.txt".
  if (const auto record = parseRecord(written)) return Handle{Handle::Kind::record, recordName(*record)};
  if (commandReplay::isHandle(written)) return Handle{Handle::Kind::command, std::string(written)};
  Handle handle{.name = std::string(written)};
  if (written.starts_with("image-result-")) handle.kind = Handle::Kind::images;
  const bool saved = handle.kind == Handle::Kind::images || written.starts_with("result-");
  // "result-7" becomes "result-7.txt"; a name with a dot stays as written.
  if (saved && !written.contains('.')) handle.name += ".txt";
  return handle;
}

std::string readTitle(const json::Value& arguments, std::string_view source) {
  constexpr std::size_t longestQuery = 60;
  const std::string* written = json::stringMember(arguments, "handle");
  const std::string* query = json::stringMember(arguments, "query");
  const auto handle = written && !arguments.find("search") ? parse(*written) : std::nullopt;
  if (!handle || handle->kind == Handle::Kind::images) return {};
  if (handle->kind == Handle::Kind::record) {
    constexpr std::string_view titles[] = {"earlier tool call", "earlier turn", "earlier compaction",
                                           "earlier compaction"};
    // parse gives the kind record only when this same parseRecord call succeeded, so there is a
    // value to read.
    return std::string(titles[static_cast<std::size_t>(parseRecord(text::trim(*written))->kind)]);
  }
  if (!query || query->empty()) return source.empty() ? "" : fmt::format("more output from {}", source);
  if (source.empty()) source = handle->kind == Handle::Kind::command ? "command" : "saved";
  return fmt::format("{} output for \"{}\"", source, redact::shortened(*query, longestQuery));
}

}  // namespace tarv::resultHandles
