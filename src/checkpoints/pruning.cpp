/*
 * Keeps the stores small. Turns go by age, by number and, if the store is still too large, one by
 * one by size; refs are deleted first, because git prunes only objects that nothing reaches any
 * more. Whole stores go when they haven't been used for a month.
 */
#include "engine/base/files/files.h"
#include "engine/base/system/clock.h"
#include "engine/base/text/number.h"
#include "engine/base/text/text.h"
#include "src/checkpoints/capture.h"

namespace tarv::checkpoints {

namespace {

constexpr std::uint64_t week_ms = 604'800'000;
// The gap spares work: at 50 turns ten go, and the number calls for the next cut only when 50 are
// reached again.
constexpr std::size_t most_turns = 50, kept_turns = 40;

bool is_old(const std::string& id) {
  return turn_time(id) + week_ms < static_cast<std::uint64_t>(clock::nowMs());
}

void clear_away(const Store& store, const char* older_than) {
  (void)store.git({"prune", std::string("--expire=") + older_than}, within_seconds(60));
}

// Adds up loose and packed objects. When git fails the sum is 0, so prune deletes nothing for
// size.
std::uint64_t size_in_kib(const Store& store) {
  const auto counted = store.git({"count-objects", "-v"}, within_seconds(60));
  std::uint64_t sum = 0;
  for (std::string_view rest = counted ? *counted : std::string_view(); !rest.empty();) {
    std::string_view line = text::next(rest, '\n');
    const std::string_view name = text::next(line, ':');
    if (name == "size" || name == "size-pack")
      sum += text::parseNumber<std::uint64_t>(text::trim(line)).value_or(0);
  }
  return sum;
}

}  // namespace

void prune(const Store& store, std::uint64_t largest_kib) {
  std::vector<std::string> turns = store.names("turn");
  // The count is used as the length of the front part, which relies on the names coming oldest
  // first.
  const auto old = static_cast<std::size_t>(std::ranges::count_if(turns, is_old));
  if (old > 0 || turns.size() >= most_turns) {
    const std::size_t too_many = turns.size() - std::min(turns.size(), kept_turns);
    // Of 50 turns with 12 old ones, 12 go and not 10; of 45 with one old, 5 go.
    const std::size_t gone = std::max(old, too_many);
    for (const std::string& id : std::span(turns).first(gone)) store.delete_ref("turn/" + id);
    clear_away(store, "1.hour.ago");
    turns.erase(turns.begin(), turns.begin() + static_cast<std::ptrdiff_t>(gone));
  }
  for (const std::string& id : store.names("open")) {
    if (is_old(id) || store.is_damaged("open/" + id)) store.delete_ref("open/" + id);
  }
  if (size_in_kib(store) <= largest_kib) return;
  // What another window is just putting there has no name yet.
  constexpr const char* settled = "1.minute.ago";
  clear_away(store, settled);
  // The newest turn stays, however large the store is.
  for (std::size_t i = 0; i + 1 < turns.size() && size_in_kib(store) > largest_kib; i++) {
    store.delete_ref("turn/" + turns[i]);
    clear_away(store, settled);
  }
}

void prune_stale_stores() {
  constexpr std::int64_t month_ns = 2'592'001'000'000'000;
  const auto stores = fs::openDir(fs::here, stores_folder());
  const auto entries = stores ? fs::list(*stores) : fail(stores.error());
  if (!entries) return;
  for (const fs::Entry& entry : *entries) {
    const auto used = fs::statPath(*stores, entry.name + "/used");
    // A store without a `used` file is left alone.
    if (used && clock::now() - used->modifiedNs >= month_ns) (void)fs::deleteTree(*stores, entry.name);
  }
}

}  // namespace tarv::checkpoints
