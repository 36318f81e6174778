/*
 * Turns one rule file into nothing, a reason to leave it out, or a text cut to the limit.
 * readRuleFile picks the way: readLocal opens the file itself and follows a link only to an
 * allowed place, while readFromHost asks the client's callback for the beginning. Both run the
 * bytes through PieceChecker and end in cutRuleText. They differ on bad UTF-8: a local file is
 * repaired and marked, a host's text is refused as unreadable.
 */
#include "engine/agent/context/rule_file.h"

#include <algorithm>

#include "engine/base/files/files.h"
#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"
#include "engine/base/text/utf8.h"

namespace tarv::projectRules {
namespace {

constexpr std::uint64_t mostBytes = 64 << 20;

// Checks a text that comes in pieces, and whether it holds anything but blanks.
class PieceChecker {
 public:
  // False when the text is no UTF-8.
  bool add(std::string_view piece) {
    // A character may be split between two pieces, so its first bytes wait in rest_ for the next
    // call. With C3 at the end of one piece and A9 at the start of the next, the first call holds
    // back C3 and the second checks C3 A9 together.
    rest_ += piece;
    hasContent_ = hasContent_ || piece.find_first_not_of(text::blanks) != piece.npos;
    const std::size_t whole = rest_.size() - unfinished();
    const bool valid = utf8::isValid(std::string_view(rest_).substr(0, whole));
    rest_.erase(0, whole);
    return valid;
  }
  // Bytes still here after the last piece are a character that the end of the file cuts off; add()
  // does not report it.
  bool finished() const { return rest_.empty(); }
  bool hasContent() const { return hasContent_; }

 private:
  // Bytes at the end that begin a character of which more is to come.
  std::size_t unfinished() const {
    // E2 82 at the end gives 2: 82 only continues a character, and E2 announces three bytes of
    // which two are there. With E2 82 AC the length is reached and nothing is held back.
    for (std::size_t back = 1; back <= std::min<std::size_t>(3, rest_.size()); ++back) {
      const auto byte = static_cast<unsigned char>(rest_[rest_.size() - back]);
      if (byte < 0x80) return 0;
      if (byte < 0xc0) continue;
      const std::size_t length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : 2;
      return length > back ? back : 0;
    }
    return 0;
  }

  std::string rest_;
  bool hasContent_ = false;
};

// Up to three bytes more than the limit show whether the last character fits.
std::uint64_t bytesNeeded(const ContextLimitSetting& limit) {
  return std::min(limit.effectiveBytes() + 3, mostBytes);
}

// The beginning that fits, up to a line's end where one is near.
RuleFile cutRuleText(std::string_view bytes, const ContextLimitSetting& limit, std::uint64_t size) {
  std::string_view kept = utf8::prefix(bytes, limit.effectiveBytes());
  if (kept.size() < bytes.size()) {
    constexpr std::size_t near = 200;
    const std::size_t line = kept.rfind('\n');
    // With 1000 bytes kept, a last newline at 850 is 150 back and cuts the text to 851 bytes; one
    // at 700 is too far back, and the text ends within its line.
    if (line != kept.npos && kept.size() - line <= near) kept = kept.substr(0, line + 1);
  }
  return {text::toValidUtf8(text::trim(kept)), size};
}

ReadOutcome readOpenFile(const fs::File& file, const ContextLimitSetting& limit) {
  const auto size = fs::fileLength(file);
  if (!size) return LeftOutReason::unreadable;
  if (*size > mostBytes) return LeftOutReason::oversized;

  const std::uint64_t needed = std::min(bytesNeeded(limit), *size);
  std::string kept;
  PieceChecker checker;
  bool repaired = false;
  char buffer[16384];
  // The whole file is read though only its beginning is kept, since content or a bad byte further
  // on counts too.
  for (std::uint64_t at = 0; at < *size;) {
    const std::size_t wanted = std::min<std::uint64_t>(sizeof buffer, *size - at);
    const auto got = fs::readAllAt(file, {buffer, wanted}, at);
    if (!got || *got != wanted) return LeftOutReason::unreadable;
    if (!checker.add({buffer, wanted})) repaired = true;
    if (at < needed) kept.append(buffer, std::min<std::uint64_t>(wanted, needed - at));
    at += wanted;
  }
  if (!checker.hasContent()) return {};
  RuleFile read = cutRuleText(kept, limit, *size);
  read.repaired = repaired || !checker.finished();
  return read;
}

ReadOutcome readLocal(const std::string& path, const ContextLimitSetting& limit, std::string_view linksInto) {
  const auto missing = [](Error error) { return error == Error::FileNotFound || error == Error::NotDir; };
  const auto info = fs::statPath(fs::here, path);
  if (!info) return missing(info.error()) ? ReadOutcome() : LeftOutReason::unreadable;
  if (info->isLink()) {
    // A link may lead to a neighbour, or to where the caller says.
    const auto folder = fs::realPath(paths::parent(path).value_or("/"));
    // Both sides are resolved, so a folder that is itself reached through a link still compares
    // rightly with the target.
    const auto target = fs::realPath(path);
    if (!folder || !target) return LeftOutReason::symlinked;
    const bool trusted = !linksInto.empty() && paths::containsPath(linksInto, *target);
    if (!trusted && !paths::containsPath(*folder, *target)) return LeftOutReason::symlinked;
    const auto opened = fs::checkPathComponents(*paths::parent(*target));
    const auto file = opened ? fs::openRegularFile(*opened, paths::name(*target), {.severalLinks = true})
                             : Result<fs::File>(fail(opened.error()));
    return file ? readOpenFile(*file, limit) : LeftOutReason::symlinked;
  }
  if (!info->isFile()) return LeftOutReason::notRegular;
  const auto file = fs::openRegularFile(fs::here, path, {.severalLinks = true});
  if (file) return readOpenFile(*file, limit);
  // The file may have gone since statPath.
  if (missing(file.error())) return {};
  return file.error() == Error::DurablePathUnsafe ? LeftOutReason::notRegular : LeftOutReason::unreadable;
}

ReadOutcome readFromHost(const std::string& path, const RuleFileAccess& access,
                         const ContextLimitSetting& limit) {
  const std::uint64_t asked = std::min(bytesNeeded(limit), access.mostHostBytes);
  const auto answer = access.readFile(path, asked);
  if (!answer) return answer.error();
  if (!*answer) return {};
  const auto& [bytes, size] = **answer;
  if (size > mostBytes) return LeftOutReason::oversized;
  if (bytes.size() != std::min(size, asked)) return LeftOutReason::unreadable;
  // Here the host's own cap, not the limit, cut the read short. If 32771 bytes are needed and the
  // host gives 10000, a file of 9000 passes and one of 12000 is oversized.
  if (asked < size && asked < bytesNeeded(limit)) return LeftOutReason::oversized;
  PieceChecker checker;
  const bool whole = bytes.size() == size;
  // A split character at the end is fine where more of the file follows, but not in a whole one.
  if (!checker.add(bytes) || (whole && !checker.finished())) return LeftOutReason::unreadable;
  if (whole && !checker.hasContent()) return {};
  return cutRuleText(bytes, limit, size);
}

}  // namespace

ReadOutcome readRuleFile(const std::string& path, const RuleFileAccess& access,
                         const ContextLimitSetting& limit, std::string_view linksInto) {
  return access.kind == RuleFileAccess::Kind::host ? readFromHost(path, access, limit)
                                                   : readLocal(path, limit, linksInto);
}

}  // namespace tarv::projectRules
