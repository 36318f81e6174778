/*
 * Collects the rule files that did not reach the model, or reached it cut, and words each case for
 * up to three readers: tagged elements in the text, notices for the user and lines in the trace.
 * The first 32 distinct cases are kept in full, and later ones go into counters and a running
 * digest. All records must be in before the elements are written. The cut to the total limit comes
 * after that, because it works on byte offsets of the written blocks and carries over whatever
 * follows the last one. Notices pile up along the way until the caller takes them.
 */
#include "engine/agent/context/omission_ledger.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/system/trace.h"
#include "engine/base/text/display_text.h"
#include "engine/base/text/escape.h"
#include "engine/base/text/utf8.h"
#include "engine/tools/tool_paths.h"

namespace tarv::projectRules {
namespace {

// Bounds the elements in the text, and also the linear search that record() makes for each new
// case.
constexpr std::size_t mostListed = 32;

struct ReasonText {
  std::string_view name;   // for the model and the trace
  std::string_view words;  // for the user; none: the user needs no notice
  std::string_view hint;
};
// Indexed by the numeric value of LeftOutReason, so the rows must stand in the order of that enum.
// The counters in perReason_ use the same index and have room for these ten rows; a new reason
// needs a row here and a larger array there.
constexpr ReasonText reasons[] = {
    {"home unavailable", "HOME is not available", "set HOME to an accessible directory"},
    {"workspace is not below home", {}, {}},
    {"unsafe target", "not a safe local path", "use an absolute local target"},
    {"unreadable rule file", "tarv can't read it", "make the rule file readable UTF-8"},
    {"oversized rule file", "too large", "keep the rule file smaller than 67108864 bytes"},
    {"non-regular rule file", "not a regular file", "replace the source with a regular file"},
    {"symlinked rule file", "a symlink", "replace the symlink with a regular file"},
    {"selection cap", "too many files apply", "reduce applicable AGENTS.md files"},
    {"host cannot read instruction files", "the host can't read instruction files",
     "add readFile to the host workspace adapter"},
    {"a hook left it out", "a hook left it out", "check the hook that left it out"},
};
const ReasonText& textOf(LeftOutReason reason) {
  return reasons[static_cast<std::size_t>(reason)];
}

// The first 12 bytes of a digest tell texts apart well enough.
std::string shortDigest(const digest::Bytes32& digest) {
  // Twelve bytes print as 24 hex digits.
  return fmt::format("{:02x}", fmt::join(digest.begin(), digest.begin() + 12, ""));
}
std::string shortDigest(std::string_view text) {
  return shortDigest(digest::sha256(text));
}

// Shows at most 256 bytes of the path. A longer one gets its full size and a digest as well, so
// that two paths with the same beginning can still be told apart.
void trace(std::string_view path, LeftOutReason reason) {
  constexpr std::size_t mostShown = 256;
  // Leaves before any escaping or hashing is done for a trace that nobody reads.
  if (!log::scopeEnabled("context")) return;
  std::string shown;
  text::writeEscapedQuoted(shown, utf8::prefix(path, mostShown));
  if (path.size() > mostShown) {
    log::trace("context", "project_rules_omitted reason={} source=\"{}...\" source_bytes={} source_sha256={}",
               textOf(reason).name, shown, path.size(), shortDigest(path));
  } else {
    log::trace("context", "project_rules_omitted reason={} source=\"{}\"", textOf(reason).name, shown);
  }
}

}  // namespace

void separate(std::string& text) {
  if (!text.empty()) text += "\n\n";
}

void OmissionLedger::record(std::string_view path, LeftOutReason reason) {
  const auto isSame = [&](const Record& record) { return record.reason == reason && record.path == path; };
  // The same path may be listed twice if the reasons differ; only the pair must be new.
  if (std::ranges::any_of(listed_, isSame)) return;
  // With 40 distinct records, 32 are listed and 8 end up here. These get no trace line or notice
  // of their own; writeSummary() speaks for them together.
  if (listed_.size() == mostListed) {
    ++summarised_;
    ++perReason_[static_cast<std::size_t>(reason)];
    // The explicit length of 29 takes in the closing zero byte, which a constructor without a
    // length would drop.
    std::string bytes("tarv.context.omission-record\0", 29);
    bytes += static_cast<char>(reason);
    // The length goes in as eight bytes, highest first: a path of 300 bytes ends them with 01 2c.
    // It marks where each path stops, so that different lists of records don't run together into
    // the same digest input.
    for (int shift = 56; shift >= 0; shift -= 8)
      bytes += static_cast<char>(std::uint64_t{path.size()} >> shift);
    digest_.update(bytes).update(path);
    return;
  }
  listed_.push_back({std::string(path), reason});
  trace(path, reason);
  const ReasonText& text = textOf(reason);
  // A reason without words for the user is still listed for the model and traced.
  if (text.words.empty()) return;
  notices_.push_back(fmt::format("tarv left out the project instructions in \"{}\" ({}); {}",
                                 text::sanitized(utf8::prefix(path, 1024)), text.words, text.hint));
}

// The file is still used, so this leaves a notice for the user but no record and no element in the
// text.
void OmissionLedger::noteRepaired(std::string_view path) {
  notices_.push_back(
      fmt::format("The project instructions in \"{}\" are not all UTF-8; other bytes read like \\xe9",
                  text::sanitized(path)));
}

void OmissionLedger::writeElements(std::string& text) {
  // Sorted so that the text doesn't depend on the order in which the files were met.
  std::ranges::sort(listed_, {}, [](const Record& record) { return std::tie(record.path, record.reason); });
  for (const Record& record : listed_) {
    // From here on the display form counts: the size and digest of a clipped path describe this
    // string, not the recorded path.
    const std::string path = toolPaths::displayPath(workspace_, record.path);
    separate(text);
    text += "<project-rules-omitted from=\"";
    const bool clipped = text::writeClipped(text, path);
    text += '"';
    if (clipped)
      text += fmt::format(" source_bytes=\"{}\" source_sha256=\"{}\"", path.size(), shortDigest(path));
    text += fmt::format(" reason=\"{}\" />", textOf(record.reason).name);
  }
  if (summarised_ > 0) writeSummary(text);
}

void OmissionLedger::writeSummary(std::string& text) {
  std::vector<std::string> names;
  std::vector<std::string> words;
  // The model's list names each reason that occurred, as in "selection cap:8". The user's list
  // skips those without words, though omitted_count includes them.
  for (std::size_t i = 0; i < perReason_.size(); ++i) {
    if (perReason_[i] == 0) continue;
    names.push_back(fmt::format("{}:{}", reasons[i].name, perReason_[i]));
    if (!reasons[i].words.empty()) words.push_back(fmt::format("{}: {}", reasons[i].words, perReason_[i]));
  }
  // Finishing ends the running digest, so the summary is written once, after the last record.
  const std::string digest = shortDigest(digest_.finish());
  separate(text);
  text += fmt::format(
      "<project-rules-omitted-summary omitted_count=\"{}\" reasons=\"{}\" records_sha256=\"{}\" />",
      summarised_, fmt::join(names, ", "), digest);
  log::trace("context", "project_rules_omitted_summary omitted_count={} records_sha256={}", summarised_,
             digest);
  notices_.push_back(fmt::format("tarv left out {} more project instruction file{} ({})", summarised_,
                                 summarised_ == 1 ? "" : "s", fmt::join(words, ", ")));
}

void OmissionLedger::writeTruncationNotice(std::string& text, std::string_view path, std::uint64_t size,
                                           const ContextLimitSetting& limit) {
  constexpr ContextLimitKind kind = ContextLimitKind::projectInstructionFile;
  const std::uint64_t effective = limit.effectiveBytes();
  // A file of exactly the limit is whole and gets no notice.
  if (size <= effective) return;
  separate(text);
  text += fmt::format(
      "<context_limit name=\"{0}\" action=\"truncated\" source_file=\"{1}\" observed_bytes=\"{2}\" "
      "effective_bytes=\"{3}\" source=\"{4}\" override=\"--context-limit {0}=BYTES|off\" />",
      contextLimits::name(kind), xml::escaped(toolPaths::displayPath(workspace_, path)), size, effective,
      contextLimits::sourceWord(limit.source));
  notices_.push_back(fmt::format(
      "Project instructions in \"{}\" were cut: the file is {} bytes, over {}{}", text::sanitized(path), size,
      contextLimits::limitNote(kind, effective, "bytes", limit.source), contextLimits::changeHint(kind)));
}

void OmissionLedger::cutToTotal(std::string& text, const std::vector<WrittenBlock>& blocks,
                                const ContextLimitSetting& limit) {
  constexpr ContextLimitKind kind = ContextLimitKind::projectInstructionsTotal;
  const std::uint64_t effective = limit.effectiveBytes();
  // Nothing is dropped when the blocks themselves end within the limit and only the omission
  // elements behind them go over it.
  if (text.size() <= effective || blocks.empty() || blocks.back().end <= effective) return;

  // The guidance first, then the user's own rules, then the nearest ones, then the others as long as they
  // fit.
  const std::size_t prefix = blocks.front().start;
  const bool keepsPrefix = prefix <= effective;
  std::uint64_t used = keepsPrefix ? prefix : 0;
  std::vector<bool> kept(blocks.size());
  const auto keep = [&](std::size_t i) {
    const std::size_t length = blocks[i].end - blocks[i].start;
    // If even the guidance is too long, no block is kept. A block that doesn't fit is passed over,
    // and a smaller one later may still fit.
    if (kept[i] || !keepsPrefix || used + length > effective) return;
    kept[i] = true;
    used += length;
  };
  const auto global = std::ranges::find(blocks, true, &WrittenBlock::global);
  if (global != blocks.end()) keep(global - blocks.begin());
  // The writer puts deeper folders later, so the last block is the one tried next.
  keep(blocks.size() - 1);
  for (std::size_t i = 0; i < blocks.size(); ++i) keep(i);

  std::string shorter = keepsPrefix ? text.substr(0, prefix) : "";
  std::vector<std::string> dropped;
  // Priority decided what is kept; the kept blocks still go out in their original order.
  for (std::size_t i = 0; i < blocks.size(); ++i) {
    if (kept[i]) {
      shorter.append(text, blocks[i].start, blocks[i].end - blocks[i].start);
    } else {
      dropped.push_back(xml::escaped(blocks[i].path));
    }
  }
  const std::size_t observed = blocks.back().end;
  // Behind the last block stand the omission elements. They stay, and are not counted in `used`.
  // Their leading line breaks are skipped because separate() adds them again, and adds none if
  // nothing was kept.
  const std::size_t rest = text.find_first_not_of("\r\n", observed);
  if (rest != text.npos) {
    separate(shorter);
    shorter.append(text, rest);
  }
  separate(shorter);
  shorter += fmt::format(
      "<context_limit name=\"{0}\" action=\"omitted\" omitted_count=\"{1}\" observed_bytes=\"{2}\" "
      "effective_bytes=\"{3}\" source=\"{4}\" override=\"--context-limit {0}=BYTES|off\" />",
      contextLimits::name(kind), dropped.size(), observed, effective,
      contextLimits::sourceWord(limit.source));
  notices_.push_back(fmt::format(
      "tarv left out {} project instruction file{} ({}): together the files are {} bytes, over {}{}",
      dropped.size(), dropped.size() == 1 ? "" : "s", fmt::join(dropped, ", "), observed,
      contextLimits::limitNote(kind, effective, "bytes", limit.source), contextLimits::changeHint(kind)));
  // From here on the offsets in `blocks` no longer fit the text.
  text = std::move(shorter);
}

}  // namespace tarv::projectRules
