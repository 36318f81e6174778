/*
 * Reads the list of tracked paths from git's index file and answers questions about them. read()
 * fetches the file, parse() checks the header and walks the entries and then the extensions, and
 * the queries do a binary search through lowerBound(). An entry is only a position and a length in
 * `paths_`, so that text must not change afterwards. The queries rely on the file's order, sorted
 * by bytes.
 */
#include "engine/base/git/git_index.h"

#include "engine/base/files/files.h"
#include "native/paths.h"

namespace tarv::git {
namespace {

constexpr std::size_t maxIndexBytes = 128u << 20;

// number() neither checks bounds nor moves `at`: the caller first makes sure that the bytes are
// there.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : bytes_(bytes) {}

  std::size_t at = 0;
  std::size_t left() const { return bytes_.size() - at; }
  std::uint32_t number(std::size_t offset, int size) const {
    std::uint32_t value = 0;
    for (int i = 0; i < size; ++i) value = value << 8 | static_cast<unsigned char>(bytes_[offset + i]);
    return value;
  }
  // Git's number of variable length, by which version 4 shortens the path before.
  Result<std::size_t> offsetNumber() {
    std::size_t value = 0;
    for (int bytes = 0; bytes < 5; ++bytes) {
      if (left() == 0) break;
      const auto byte = static_cast<unsigned char>(bytes_[at++]);
      // The added 1 gives each number a single form: one byte reaches 127, and the bytes 0x80 0x00
      // mean ((0 + 1) << 7) + 0 = 128.
      value = bytes ? ((value + 1) << 7) + (byte & 0x7f) : byte & 0x7f;
      if (byte < 0x80) return value;
    }
    return fail(Error::UnsupportedIndex);
  }

 private:
  std::string_view bytes_;
};

}  // namespace

Result<Index> Index::read(std::string_view gitFolder, bool sha256) {
  auto content = fs::readFile(fs::here, paths::join({gitFolder, "index"}),
                              {.limit = maxIndexBytes, .followLinks = false});
  if (!content && content.error() == Error::FileNotFound) return Index();
  if (!content) return fail(content.error());
  return parse(std::move(*content), sha256);
}

Result<Index> Index::parse(std::string content, bool sha256) {
  const std::size_t hash = sha256 ? 32 : 20;
  if (content.size() < 12 + hash || !content.starts_with("DIRC")) return fail(Error::UnsupportedIndex);
  const std::string_view data = std::string_view(content).substr(0, content.size() - hash);
  Reader reader(data);
  const std::uint32_t version = reader.number(4, 4);
  const std::size_t count = reader.number(8, 4);
  // The smallest entry has 44 bytes and a hash, 64 with SHA-1. This bounds the count before memory
  // is reserved for it.
  if (version < 2 || version > 4 || count > (data.size() - 12) / (hash + 44))
    return fail(Error::UnsupportedIndex);

  Index index;
  index.entries_.reserve(count);
  std::string previous;
  reader.at = 12;
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t start = reader.at;
    if (reader.left() < 42 + hash + 2) return fail(Error::UnsupportedIndex);
    // 0xe000 is git's mode 160000 in octal, a commit of another repository.
    const bool submodule = (reader.number(start + 24, 4) & 0xf000) == 0xe000;
    const bool extended = reader.number(start + 40 + hash, 2) & 0x4000;
    if (extended && version == 2) return fail(Error::UnsupportedIndex);
    reader.at += 42 + hash + (extended ? 2 : 0);
    const std::size_t strip = version == 4 ? TRY(reader.offsetNumber()) : 0;
    const std::size_t end = data.find('\0', reader.at);
    // Cutting off more than the previous path has would wrap around below.
    if (end == data.npos || strip > previous.size()) return fail(Error::UnsupportedIndex);
    Entry entry{static_cast<std::uint32_t>(reader.at), static_cast<std::uint32_t>(end - reader.at),
                submodule};
    if (version == 4) {
      // After "src/a.c", a strip of 3 and the rest "b.c" give "src/b.c".
      previous.resize(previous.size() - strip);
      previous.append(data, reader.at, end - reader.at);
      entry.offset = static_cast<std::uint32_t>(index.paths_.size());
      entry.length = static_cast<std::uint32_t>(previous.size());
      index.paths_ += previous;
      reader.at = end + 1;
    } else {
      // One to eight NUL bytes fill an entry up to a multiple of 8: 70 bytes take 72, and 72 take
      // 80.
      reader.at = start + (end - start) / 8 * 8 + 8;
    }
    // Must come before the next left(), which would wrap around if the padding went past the end.
    if (entry.length == 0 || reader.at > data.size()) return fail(Error::UnsupportedIndex);
    index.entries_.push_back(entry);
  }
  // What changes the meaning of the entries has a name in lower case.
  while (reader.left() > 0) {
    if (reader.left() < 8 || data[reader.at] < 'A' || data[reader.at] > 'Z')
      return fail(Error::UnsupportedIndex);
    const std::size_t length = reader.number(reader.at + 4, 4);
    reader.at += 8;
    if (length > reader.left()) return fail(Error::UnsupportedIndex);
    reader.at += length;
  }
  // Only now, because `data` and the reader look into `content` until here. The positions still
  // hold, since they count from its start.
  if (version != 4) index.paths_ = std::move(content);
  return index;
}

std::vector<Index::Entry>::const_iterator Index::lowerBound(std::string_view path) const {
  return std::ranges::lower_bound(entries_, path, {}, [this](const Entry& entry) { return pathOf(entry); });
}

bool Index::tracks(std::string_view path) const {
  const auto found = lowerBound(path);
  return found != entries_.end() && !found->submodule && pathOf(*found) == path;
}

bool Index::isSubmodule(std::string_view path) const {
  const auto found = lowerBound(path);
  return found != entries_.end() && found->submodule && pathOf(*found) == path;
}

bool Index::tracksBelow(std::string_view folder) const {
  // With the "/" the search passes "src-old/a", which sorts before "src/", and lands on the first
  // path inside "src".
  const std::string prefix = std::string(folder) + "/";
  const auto found = lowerBound(prefix);
  return found != entries_.end() && pathOf(*found).starts_with(prefix);
}

}  // namespace tarv::git
