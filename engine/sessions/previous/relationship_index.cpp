// The list of subagents in sessions that are older still: an index, and pages of 64 names.
#include <fmt/format.h>

#include <algorithm>

#include "engine/sessions/previous/child_records.h"
#include "engine/sessions/previous/previous_session.h"

namespace tarv::sessions {
namespace {

// A used slot must hold this as its number, and so must both numbers of an index whose kind is 0.
constexpr std::uint64_t none = UINT64_MAX;
constexpr std::uint64_t slotsOfPage = 64;
// Enough for any page that readPage accepts: at most 28 bytes of header and 64 slots of 1 + 8 + 2
// + 255 bytes, 17,052 together.
constexpr std::size_t largestPage = 32'768;

// Little-endian numbers and names, one after another. What isn't there reads as nothing and fails in the end.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  // When too few bytes are left it takes those and marks the input as unsound. That mark stays, so
  // a parser can read its fields in a row and ask once at the end.
  std::string_view bytes(std::size_t count) {
    if (count > rest_.size()) sound_ = false;
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(taken.size());
    return taken;
  }
  // The cast to unsigned char keeps a byte of 0x80 or more from spreading its sign into the higher
  // bits.
  std::uint64_t number(std::size_t size = 8) {
    std::uint64_t value = 0;
    const std::string_view taken = bytes(size);
    for (std::size_t i = 0; i < taken.size(); ++i)
      value |= std::uint64_t{static_cast<unsigned char>(taken[i])} << 8 * i;
    return value;
  }
  std::string_view name() {
    const std::uint64_t length = number(2);
    if (length > 255) sound_ = false;
    return bytes(length);
  }
  void require(bool condition) { sound_ &= condition; }
  bool isSound() const { return sound_; }
  bool endsHere() const { return sound_ && rest_.empty(); }

 private:
  std::string_view rest_;
  bool sound_ = true;
};

struct Index {
  std::uint64_t generation = 0;
  std::uint64_t slots = 0;
};

// Fields that aren't used are read nevertheless, because the place of a field follows from those
// before it. Version 1 has no generation, which then stays 0, and version 3 has one number more
// after the slots.
std::optional<Index> parseIndex(std::string_view bytes) {
  Reader in(bytes);
  Index index;
  in.require(in.bytes(8) == "FXRELH01");
  const std::uint64_t version = in.number(4);
  in.require(version >= 1 && version <= 3);
  if (version != 1) index.generation = in.number();
  in.number();
  index.slots = in.number();
  if (version == 3) in.require(in.number() <= index.slots);
  in.number();
  in.require(in.number() <= index.slots);
  in.number();
  const std::uint64_t bound = in.number();
  in.bytes(16);
  in.require(in.number() <= bound);
  const std::uint64_t kind = in.number(1);
  const std::uint64_t first = in.number();
  const std::uint64_t second = in.number();
  const std::string_view name = in.name();
  in.require(kind <= 2);
  in.require(kind == 0 ? first == none && second == none && name.empty()
                       : first != none && isPreviousId(name));
  return in.endsHere() ? std::optional(index) : std::nullopt;
}

// Adds the names of the first `slots` slots.
bool readPage(std::string_view bytes, std::uint64_t number, const Index& index, std::uint64_t slots,
              std::vector<std::string>& ids) {
  Reader in(bytes);
  in.require(in.bytes(8) == "FXRELP01");
  const std::uint64_t version = in.number(4);
  in.require(version == 1 || version == 2);
  in.require(in.number() == number);
  // A page of version 1 has no generation and counts as 0, so it fits an index of generation 0.
  in.require((version == 2 ? in.number() : 0) == index.generation);
  // The slots past `slots` are checked as well, since the page must end exactly after its 64th;
  // their names are left out.
  for (std::uint64_t slot = 0; slot < slotsOfPage && in.isSound(); ++slot) {
    const std::uint64_t tag = in.number(1);
    const std::uint64_t value = in.number();
    const std::string_view name = in.name();
    in.require(tag == 1 ? value == none && isPreviousId(name) : tag == 0 && name.empty());
    // Names go into `ids` before the end of the page is checked. On false the list may have grown,
    // and the caller gives it up.
    if (in.isSound() && tag == 1 && slot < slots && std::ranges::find(ids, name) == ids.end())
      ids.emplace_back(name);
  }
  return in.endsHere();
}

}  // namespace

Result<std::vector<std::string>> readRelationshipIndex(const fs::Folder& folder, std::string_view bytes,
                                                       std::string& reason) {
  std::vector<std::string> ids;
  const std::optional<Index> index = parseIndex(bytes);
  if (!index) {
    reason = "relationship-index.bin can't be read (InvalidIndex)";
    return fail(Error::InvalidIndex);
  }
  // With 65 slots this reads pages 0 and 1; the second counts for min(64, 65 - 64) = 1 slot. The
  // first page that is missing or unsound ends it with an error, and the names found until then
  // are dropped.
  for (std::uint64_t page = 0; page * slotsOfPage < index->slots; ++page) {
    const std::string name = fmt::format("relationship-page-{:016x}.bin", page);
    const auto content = fs::readFile(folder, name, {.limit = largestPage, .followLinks = false});
    const std::uint64_t slots = std::min(slotsOfPage, index->slots - page * slotsOfPage);
    if (content && readPage(*content, page, *index, slots, ids)) continue;
    const Error error = content ? Error::InvalidIndex : content.error();
    reason = error == Error::FileNotFound ? name + " is missing"
                                          : fmt::format("{} can't be read ({})", name, errorName(error));
    return fail(error);
  }
  return ids;
}

}  // namespace tarv::sessions
