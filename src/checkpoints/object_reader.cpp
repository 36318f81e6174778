/*
 * Reads file contents from a store through one running `git cat-file --batch`, and checks with a
 * single call whether a set of them exists. read() sends an id and takes one answer out of
 * received_, which receive() fills from the pipe. is_in_step_ tells whether the stream stands
 * between two answers; once one breaks off, later reads return nothing.
 */
#include "src/checkpoints/object_reader.h"

#include "engine/base/files/files.h"
#include "engine/base/git/checked_run.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"

namespace tarv::checkpoints {

std::optional<ObjectReader> ObjectReader::start(const Store& store) {
  process::StartOptions options;
  options.arguments = store.command({"cat-file", "--batch"});
  options.folder = store.folder();
  options.environment = store.environment();
  options.input = process::Stream::pipe;
  options.errorOutput = process::Stream::ignore;
  auto git = process::startChild(options);
  if (!git) return {};
  return ObjectReader(std::move(*git));
}

bool ObjectReader::receive() {
  constexpr std::int64_t patience_ms = 30'000;
  char buffer[1 << 16];
  // The wait is for the next piece, not for the whole answer. A count of 0 further down means that
  // git has closed its output.
  if (!native::waitReadable(git_.output(), patience_ms)) return false;
  const auto count = native::readSome(git_.output(), buffer);
  if (!count || *count == 0) return false;
  received_.append(buffer, *count);
  return true;
}

// Git answers "1f2e... blob 12", a line end, 12 bytes and a line end.
std::optional<std::string> ObjectReader::read(const std::string& id) {
  // An id with a line end in it would be two questions, and the second answer would be taken for
  // the next read's.
  if (!is_in_step_ || !git::isObjectId(id)) return {};
  is_in_step_ = false;  // until the whole answer is here
  if (!fs::writeAll(git_.input(), id + "\n")) return {};
  while (!received_.contains('\n')) {
    if (!receive()) return {};
  }
  // These views point into received_, which receive() may move. They aren't used again once the
  // loop for the content has begun.
  std::string_view header = received_;
  header = text::next(header, '\n');
  const std::size_t start = header.size() + 1;
  if (text::next(header, ' ') != id) return {};
  const std::string_view type = text::next(header, ' ');
  if (type == "missing") {
    // This answer is a single line without content, so the stream is in step again and the reader
    // stays usable.
    received_.erase(0, start);
    is_in_step_ = true;
    return {};
  }
  const auto size = text::parseNumber<std::size_t>(header);
  if (type != "blob" || !size) return {};
  // The 1 is the line end after the content. With an id of 40 digits and 12 bytes, start is 49 and
  // 62 bytes are needed.
  while (received_.size() < start + *size + 1) {
    if (!receive()) return {};
  }
  std::string content = received_.substr(start, *size);
  received_.erase(0, start + *size + 1);
  is_in_step_ = true;
  return content;
}

Kept<bool> holds_objects(const Store& store, const std::set<std::string>& ids) {
  std::string names;
  for (const std::string& id : ids) {
    if (!git::isObjectId(id)) return false;
    names += id + "\n";
  }
  const auto found = store.git({"cat-file", "--batch-check=%(objecttype)"}, within_seconds(30), names);
  // A failed call is an error, not a "no".
  if (!found) return std::unexpected(found.error());
  std::size_t contents = 0;
  // Git prints a line for each name, either its type or that it is missing. The ids are a set
  // without duplicates, so equal counts mean that each one is there as a blob.
  for (std::string_view rest = *found; !rest.empty();) contents += text::next(rest, '\n') == "blob";
  return contents == ids.size();
}

}  // namespace tarv::checkpoints
