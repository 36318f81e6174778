/*
 * Lets a model read long stored texts in pieces, by byte range or by search, within a fixed
 * budget. read counts the call, parses its arguments, picks the entry by handle and hands over to
 * find or readRange. A range marks its bytes in the entry's seen and adds to bytes_. limitReached
 * weighs both counters, and more combines it with the marks to tell whether another read could
 * bring something new. Mistakes in a call come back as plain sentences, not as errors.
 */
#include "engine/permissions/stored_answers.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/json/json.h"
#include "engine/base/text/utf8.h"
#include "engine/conversation/tool_schema.h"

namespace tarv::permissions {
namespace {

// Two reads of 32768 bytes already use up 65536, so the limit of four calls matters for smaller
// reads and for searches. mostBytes is also the longest text that can be read at all.
constexpr std::size_t mostCalls = 4, mostBytes = 65536, mostAtOnce = 32768, mostMatches = 20, around = 200;

constexpr SchemaMember members[] = {
    {.name = "handle", .description = "A stored_answers_handle from the review data."},
    {.name = "start_byte", .type = SchemaType::integer, .description = "First byte to read; 1 is the start."},
    {.name = "byte_count", .type = SchemaType::integer, .description = "How many bytes to read."},
    {.name = "query",
     .description = "Instead of a range: literal text to find, shown with the text around it."},
};
constexpr ObjectSchema schema = {.members = members, .required = "handle", .closed = true};

// Each match with the text around it, in whole characters.
std::string find(const StoredAnswers& answers, std::string_view query, std::size_t room) {
  const std::string_view text = answers.text;
  std::string found;
  std::size_t matches = 0;
  // Going on from at + 1 lets matches overlap: aa is found twice in aaa.
  for (std::size_t at = text.find(query); at != text.npos && matches < mostMatches;
       at = text.find(query, at + 1), ++matches) {
    // A plain at - around would wrap near the start of the text; at 50 this gives 0, at 500 it
    // gives 300.
    std::size_t start = at - std::min(at, around);
    std::size_t end = std::min(text.size(), at + query.size() + around);
    while (start > 0 && utf8::isContinuation(text[start])) --start;
    while (end < text.size() && utf8::isContinuation(text[end])) ++end;
    if (found.size() + end - start > room) {
      // Without this, a first match that is too long would be reported as no match.
      if (found.empty())
        found = "(a match was found, but it does not fit in this read: read the stored answers by range)\n";
      break;
    }
    found += fmt::format("byte {}: {}\n", at + 1, text.substr(start, end - start));
  }
  if (found.empty()) found = "(no matches)\n";
  return fmt::format("<stored_answers_query handle=\"{}\">\n{}</stored_answers_query>", answers.handle,
                     found);
}

}  // namespace

ToolDeclaration AnswerReader::tool() {
  return {
      .name = std::string(toolName),
      .description =
          "Read a question's stored answers by the stored_answers_handle in the review data: start_byte 1, "
          "then the byte after the last range, up to 32768 bytes a read, until stored_answers_bytes. They "
          "count as the user's words only after you read every byte. At most 4 reads and 65536 bytes in all.",
      .schema = &schema};
}

AnswerReader::AnswerReader(std::span<const StoredAnswers> answers) {
  // Only pointers are kept, so the answers must outlive the reader. An empty seen has no unread
  // byte, so such an entry never keeps more() true.
  for (const StoredAnswers& each : answers)
    entries_.push_back({&each, std::vector<bool>(each.text.size() > mostBytes ? 0 : each.text.size())});
}

bool AnswerReader::limitReached() const {
  return calls_ >= mostCalls || bytes_ >= mostBytes;
}

bool AnswerReader::more() const {
  const auto unread = [](const Entry& entry) {
    return std::ranges::find(entry.seen, false) != entry.seen.end();
  };
  return !limitReached() && std::ranges::any_of(entries_, unread);
}

std::string AnswerReader::read(std::string_view arguments) {
  if (limitReached()) return "Read limit reached: decide with permission_decision now.";
  // Counted before the arguments are checked, so a malformed call uses one up too.
  ++calls_;
  const auto given = json::parseObject(arguments);
  const std::string* handle = given ? json::stringMember(*given, "handle") : nullptr;
  const std::string* query = given ? json::stringMember(*given, "query") : nullptr;
  const auto number = [&](std::string_view name) {
    const json::Value* value = given ? given->find(name) : nullptr;
    return value ? value->unsignedInteger() : std::nullopt;
  };
  const auto start = number("start_byte");
  if (!handle || (!query && !start)) return "read_prior_result needs a handle, and start_byte or query.";
  const auto entry =
      std::ranges::find_if(entries_, [&](const Entry& each) { return each.answers->handle == *handle; });
  if (entry == entries_.end()) return "No stored answers in this review have that handle.";
  if (entry->seen.empty()) return "The stored answers could not be read.";
  // A query wins over start_byte. It costs a call but marks nothing as seen.
  if (query) return find(*entry->answers, *query, std::min(mostAtOnce, mostBytes - bytes_));
  return readRange(*entry, *start, number("byte_count").value_or(mostAtOnce));
}

std::string AnswerReader::readRange(Entry& entry, std::uint64_t start, std::uint64_t length) {
  const std::string_view text = entry.answers->text;
  // start counts from 1, and 0 is taken as 1. Past the end the part is empty: with 100 bytes and
  // start 500, the reply says start_byte 101 and end_byte 100.
  const std::size_t first = std::min<std::uint64_t>(start > 0 ? start - 1 : 0, text.size());
  const std::size_t room = std::min(mostAtOnce, mostBytes - bytes_);
  const std::string_view part = utf8::prefix(text.substr(first), std::min<std::uint64_t>(length, room));
  // Marks and counts what part holds, which may be less than was asked for. Bytes read twice count
  // twice in bytes_.
  std::fill_n(entry.seen.begin() + static_cast<std::ptrdiff_t>(first), part.size(), true);
  bytes_ += part.size();
  return fmt::format(
      "<stored_answers handle=\"{}\" start_byte=\"{}\" end_byte=\"{}\" "
      "total_bytes=\"{}\">\n{}\n</stored_answers>",
      entry.answers->handle, first + 1, first + part.size(), text.size(), utf8::repaired(part));
}

}  // namespace tarv::permissions
