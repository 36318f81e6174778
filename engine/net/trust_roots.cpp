#include "engine/net/trust_roots.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/base/files/files.h"
#include "engine/base/system/clock.h"
#include "engine/base/system/env.h"
#include "native/trust.h"

namespace tarv::net {
namespace {

// A reader of DER elements that never leaves its text.
class Der {
 public:
  enum Tag : std::uint8_t {
    integer = 0x02,
    bitString = 0x03,
    utcTime = 0x17,
    generalizedTime = 0x18,
    sequence = 0x30,
    version = 0xA0,
  };

  explicit Der(std::string_view text) : rest_(text) {}

  std::uint8_t nextTag() const { return rest_.empty() ? 0 : static_cast<std::uint8_t>(rest_[0]); }

  // The next element's content; `whole` gets the element itself.
  std::optional<std::string_view> take(std::string_view* whole = nullptr) {
    if (rest_.size() < 2) return std::nullopt;
    std::size_t size = static_cast<std::uint8_t>(rest_[1]), head = 2;
    if (size >= 0x80) {
      const std::size_t bytes = size & 0x7F;
      if (bytes == 0 || bytes > 4 || rest_.size() < head + bytes) return std::nullopt;
      size = 0;
      for (std::size_t i = 0; i < bytes; ++i) size = size << 8 | static_cast<std::uint8_t>(rest_[head + i]);
      head += bytes;
    }
    if (size > rest_.size() - head) return std::nullopt;
    if (whole) *whole = rest_.substr(0, head + size);
    const auto content = rest_.substr(head, size);
    rest_.remove_prefix(head + size);
    return content;
  }
  std::optional<std::string_view> take(Tag tag, std::string_view* whole = nullptr) {
    return nextTag() == tag ? take(whole) : std::nullopt;
  }

 private:
  std::string_view rest_;
};

// Whether every element inside ends where its parent says.
bool isWellFormed(std::string_view content, int depth = 0) {
  Der der(content);
  while (der.nextTag() != 0) {
    const bool nests = der.nextTag() & 0x20;
    const auto inner = der.take();
    if (!inner || (nests && (depth == 32 || !isWellFormed(*inner, depth + 1)))) return false;
  }
  return true;
}

struct Certificate {
  std::string_view subject;  // the whole element
  std::string lastDay;       // "20311231235959Z"
};

std::optional<Certificate> readCertificate(std::string_view text) {
  Der outer(text);
  const auto certificate = outer.take(Der::sequence);
  if (!certificate || !isWellFormed(*certificate)) return std::nullopt;
  Der parts(*certificate);
  const auto signedPart = parts.take(Der::sequence);
  if (!signedPart || !parts.take(Der::sequence) || !parts.take(Der::bitString)) return std::nullopt;

  Der fields(*signedPart);
  if (fields.nextTag() == Der::version) fields.take();
  if (!fields.take(Der::integer) || !fields.take(Der::sequence) || !fields.take(Der::sequence))
    return std::nullopt;
  const auto validity = fields.take(Der::sequence);
  Certificate result;
  if (!validity || !fields.take(Der::sequence, &result.subject)) return std::nullopt;
  const auto key = fields.take(Der::sequence);
  if (!key) return std::nullopt;
  Der keyParts(*key);
  if (!keyParts.take(Der::sequence) || keyParts.take(Der::bitString).value_or("").empty())
    return std::nullopt;

  Der times(*validity);
  if (!times.take()) return std::nullopt;
  const bool shortYear = times.nextTag() == Der::utcTime;
  const auto last = times.take();
  if (!last || last->size() < 13) return std::nullopt;
  result.lastDay = shortYear ? ((*last)[0] >= '5' ? "19" : "20") : "";
  result.lastDay += *last;
  return result;
}

std::string timeText(std::int64_t ms) {
  const auto now = time::utcDateTimeFromMs(ms).value_or(time::DateTime{});
  return fmt::format("{:04}{:02}{:02}{:02}{:02}{:02}Z", now.year, now.month, now.day, now.hour, now.minute,
                     now.second);
}

}  // namespace

bool TrustRoots::add(std::string_view pem, std::int64_t nowMs) {
  constexpr std::string_view begin = "-----BEGIN CERTIFICATE-----", end = "-----END CERTIFICATE-----";
  const std::string now = timeText(nowMs);
  std::string letters;
  bool whole = true;
  for (std::size_t at = 0; (at = pem.find(begin, at)) != std::string_view::npos;) {
    at += begin.size();
    const auto stop = pem.find(end, at);
    if (stop == std::string_view::npos) return false;
    letters.clear();
    for (const char c : pem.substr(at, stop - at)) {
      if (c != '\n' && c != '\r' && c != ' ' && c != '\t') letters += c;
    }
    at = stop + end.size();

    auto der = base64::decode(letters);
    const auto certificate = der ? readCertificate(*der) : std::nullopt;
    if (!certificate) whole = false;
    if (!certificate || certificate->lastDay < now) continue;
    std::vector<std::string>& known = certificates_[std::string(certificate->subject)];
    if (std::ranges::find(known, *der) == known.end()) known.insert(known.begin(), std::move(*der));
  }
  return whole;
}

std::span<const std::string> TrustRoots::find(const std::string& subject) const {
  const auto found = certificates_.find(subject);
  return found == certificates_.end() ? std::span<const std::string>() : found->second;
}

Result<TrustRoots> loadTrustRoots(std::string_view file) {
  const auto now = clock::nowMs();
  TrustRoots fromFile;
  std::string fileText;
  if (!file.empty()) {
    auto text = fs::readFile(fs::here, file);
    if (!text) return fail(Error::SslCertFileUnusable);
    fileText = std::move(*text);
    if (!fromFile.add(fileText, now) || fromFile.size() == 0) return fail(Error::SslCertFileUnusable);
  }
  const auto systemText = native::readSystemRoots();
  if (!systemText) {
    if (file.empty()) return fail(Error::CertificateBundleLoadFailure);
    return fromFile;
  }
  TrustRoots roots;
  roots.add(*systemText, now);
  roots.add(fileText, now);
  return roots;
}

Result<const TrustRoots*> trustRoots() {
  static std::mutex mutex;
  static auto& roots = *new std::optional<TrustRoots>;  // for threads that outlive main
  std::lock_guard lock(mutex);
  if (!roots) roots = TRY(loadTrustRoots(env::get("SSL_CERT_FILE").value_or("")));
  return &*roots;
}

}  // namespace tarv::net
