#include "engine/base/text/diff.h"

#include <algorithm>
#include <unordered_map>

namespace tarv::text {

namespace {

constexpr std::size_t maxSteps = 2000;

using Lines = std::span<const std::string_view>;

// Myers' greedy search for the shortest script from `a` to `b`. How far each step got is kept one step after
// the other, 2d + 1 diagonals for step d, so step d starts at d * d.
class Search {
 public:
  Search(Lines a, Lines b) : a_(a), b_(b) {}

  // Appends the script, its indexes counted from where the lines begin in the whole texts; false when they
  // differ too much.
  bool run(std::vector<LineEdit>& script, std::size_t oldStart, std::size_t newStart) {
    std::size_t limit = std::min(a_.size() + b_.size(), maxSteps);
    for (std::size_t d = 0; d <= limit; ++d) {
      if (step(static_cast<long>(d))) {
        trace(static_cast<long>(d), script, oldStart, newStart);
        return true;
      }
    }
    return false;
  }

 private:
  std::uint32_t& reached(long d, long diagonal) {
    return reached_[static_cast<std::size_t>(d * d + d + diagonal)];
  }

  // Whether step d comes to its diagonal by adding a line of `b`; else it removes one of `a`.
  bool inserts(long d, long diagonal) {
    if (diagonal == -d) return true;
    return diagonal != d && reached(d - 1, diagonal - 1) < reached(d - 1, diagonal + 1);
  }

  bool step(long d) {
    reached_.resize(static_cast<std::size_t>((d + 1) * (d + 1)));
    for (long diagonal = -d; diagonal <= d; diagonal += 2) {
      std::size_t x = 0;
      if (d > 0) x = inserts(d, diagonal) ? reached(d - 1, diagonal + 1) : reached(d - 1, diagonal - 1) + 1;
      auto y = static_cast<std::size_t>(static_cast<long>(x) - diagonal);
      while (x < a_.size() && y < b_.size() && a_[x] == b_[y]) ++x, ++y;
      reached(d, diagonal) = static_cast<std::uint32_t>(x);
      if (x >= a_.size() && y >= b_.size()) return true;
    }
    return false;
  }

  void trace(long d, std::vector<LineEdit>& script, std::size_t oldStart, std::size_t newStart) {
    std::size_t first = script.size();
    std::size_t x = a_.size(), y = b_.size();
    auto emit = [&](LineEditKind kind) { script.push_back({oldStart + x, newStart + y, kind}); };
    for (; d > 0; --d) {
      long diagonal = static_cast<long>(x) - static_cast<long>(y);
      bool insert = inserts(d, diagonal);
      long before = insert ? diagonal + 1 : diagonal - 1;
      std::size_t x0 = reached(d - 1, before);
      auto y0 = static_cast<std::size_t>(static_cast<long>(x0) - before);
      while (x > x0 && y > y0) --x, --y, emit(LineEditKind::equal);
      insert ? --y : --x;
      emit(insert ? LineEditKind::insert : LineEditKind::remove);
    }
    while (x > 0 && y > 0) --x, --y, emit(LineEditKind::equal);
    std::reverse(script.begin() + static_cast<std::ptrdiff_t>(first), script.end());
  }

  Lines a_, b_;
  std::vector<std::uint32_t> reached_;
};

using Anchor = std::pair<std::size_t, std::size_t>;

// The lines that stand once in each text, in an order that both have: the most of them.
std::vector<Anchor> findAnchors(Lines a, Lines b) {
  struct Seen {
    std::size_t inA = 0, inB = 0, atA = 0, atB = 0;
  };
  std::unordered_map<std::string_view, Seen> lines;
  for (std::size_t i = 0; i < a.size(); ++i) ++lines[a[i]].inA, lines[a[i]].atA = i;
  for (std::size_t i = 0; i < b.size(); ++i) ++lines[b[i]].inB, lines[b[i]].atB = i;

  // Each pile's top is the earliest end in `b` of an ordered run of that length.
  std::vector<Anchor> once;
  std::vector<std::size_t> tops, before;
  for (std::size_t i = 0; i < a.size(); ++i) {
    const Seen& seen = lines[a[i]];
    if (seen.inA != 1 || seen.inB != 1) continue;
    const auto pile =
        std::ranges::lower_bound(tops, seen.atB, {}, [&](std::size_t top) { return once[top].second; });
    before.push_back(pile == tops.begin() ? SIZE_MAX : *(pile - 1));
    if (pile == tops.end()) {
      tops.push_back(once.size());
    } else {
      *pile = once.size();
    }
    once.emplace_back(i, seen.atB);
  }
  std::vector<Anchor> anchors;
  for (std::size_t at = tops.empty() ? SIZE_MAX : tops.back(); at != SIZE_MAX; at = before[at])
    anchors.push_back(once[at]);
  std::ranges::reverse(anchors);
  return anchors;
}

// Texts that differ too much for the search are split at the lines that both hold once.
void compare(std::vector<LineEdit>& script, Lines a, Lines b, std::size_t oldStart, std::size_t newStart) {
  if (Search(a, b).run(script, oldStart, newStart)) return;
  std::size_t x = 0, y = 0;
  const std::vector<Anchor> anchors = findAnchors(a, b);
  for (const auto& [nextX, nextY] : anchors) {
    compare(script, a.subspan(x, nextX - x), b.subspan(y, nextY - y), oldStart + x, newStart + y);
    script.push_back({oldStart + nextX, newStart + nextY, LineEditKind::equal});
    x = nextX + 1;
    y = nextY + 1;
  }
  if (!anchors.empty()) return compare(script, a.subspan(x), b.subspan(y), oldStart + x, newStart + y);
  for (std::size_t i = 0; i < a.size(); ++i) script.push_back({oldStart + i, newStart, LineEditKind::remove});
  for (std::size_t i = 0; i < b.size(); ++i)
    script.push_back({oldStart + a.size(), newStart + i, LineEditKind::insert});
}

}  // namespace

std::vector<std::string_view> splitLines(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    std::size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    lines.push_back(line);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return lines;
}

std::vector<LineEdit> diffLines(const std::vector<std::string_view>& oldLines,
                                const std::vector<std::string_view>& newLines) {
  Lines a(oldLines), b(newLines);
  auto prefix = static_cast<std::size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
  a = a.subspan(prefix);
  b = b.subspan(prefix);
  auto suffix =
      static_cast<std::size_t>(std::mismatch(a.rbegin(), a.rend(), b.rbegin(), b.rend()).first - a.rbegin());
  a = a.first(a.size() - suffix);
  b = b.first(b.size() - suffix);

  std::vector<LineEdit> script;
  script.reserve(std::max(oldLines.size(), newLines.size()));
  for (std::size_t i = 0; i < prefix; ++i) script.push_back({i, i, LineEditKind::equal});
  compare(script, a, b, prefix, prefix);
  for (std::size_t i = 0; i < suffix; ++i) {
    script.push_back({prefix + a.size() + i, prefix + b.size() + i, LineEditKind::equal});
  }
  return script;
}

LineChanges countLineChanges(std::string_view oldText, std::string_view newText) {
  LineChanges changes;
  for (const LineEdit& edit : diffLines(splitLines(oldText), splitLines(newText))) {
    changes.added += edit.kind == LineEditKind::insert;
    changes.removed += edit.kind == LineEditKind::remove;
  }
  return changes;
}

}  // namespace tarv::text
