/*
 * Ends session lines with a check value, checks it again, and makes JSON strings of texts.
 * appendLineCrc hashes the body that already stands in the buffer and adds the key, eight hex
 * digits and the closing brace; verifyLineCrc takes the same tail off and hashes what is left.
 * Both rest on crc32c and on tables built at compile time, so a change to the tail's shape has to
 * suit both.
 */
#include "engine/sessions/line.h"

#include <array>

#include "engine/base/json/json.h"
#include "engine/base/system/clock.h"

namespace tarv::sessions {
namespace {

constexpr std::string_view crcKey = ",\"crc\":\"";
constexpr std::size_t tailBytes = crcKey.size() + 8 + 3;  // the digits, then quote, brace and line feed

using Tables = std::array<std::array<std::uint32_t, 256>, 8>;

constexpr Tables makeTables() {
  Tables tables{};
  for (std::uint32_t byte = 0; byte < 256; ++byte) {
    std::uint32_t value = byte;
    for (int bit = 0; bit < 8; ++bit) value = (value >> 1) ^ (value & 1 ? 0x82F63B78u : 0);
    tables[0][byte] = value;
  }
  // tables[n][b] is what byte b leaves behind after n more zero bytes. That lets crc32c look up
  // eight bytes separately and xor the results.
  for (std::uint32_t byte = 0; byte < 256; ++byte)
    for (std::size_t step = 1; step < 8; ++step)
      tables[step][byte] = (tables[step - 1][byte] >> 8) ^ tables[0][tables[step - 1][byte] & 0xff];
  return tables;
}

constexpr Tables tables = makeTables();

constexpr std::string_view hexDigits = "0123456789abcdef";

}  // namespace

std::uint64_t lineTime() {
  // A clock before 1970 gives 0 instead of wrapping to a huge unsigned number.
  return static_cast<std::uint64_t>(std::max<std::int64_t>(clock::nowMs(), 0));
}

std::string lineString(std::string_view text) {
  std::string out = "\"";
  for (std::size_t at = 0; at < text.size();) {
    std::size_t end = std::min(text.find_first_of("\b\f", at), text.size());
    json::writeEscapedContent(out, text.substr(at, end - at));
    // The runs around these two bytes go through the JSON writer whole; only the byte itself is
    // written here.
    if (end < text.size()) out += text[end] == '\b' ? "\\u0008" : "\\u000c";
    at = end + 1;
  }
  return out += '"';
}

std::uint32_t crc32c(std::string_view bytes) {
  std::uint32_t crc = 0xFFFFFFFF;
  const auto* at = reinterpret_cast<const unsigned char*>(bytes.data());
  std::size_t left = bytes.size();
  for (; left >= 8; left -= 8, at += 8) {
    // Bytes are joined lowest first whatever the machine's byte order; the cast keeps the shift by
    // 24 out of an int's sign bit.
    std::uint32_t low = crc ^ (at[0] | at[1] << 8 | at[2] << 16 | static_cast<std::uint32_t>(at[3]) << 24);
    crc = tables[7][low & 0xff] ^ tables[6][low >> 8 & 0xff] ^ tables[5][low >> 16 & 0xff] ^
          tables[4][low >> 24] ^ tables[3][at[4]] ^ tables[2][at[5]] ^ tables[1][at[6]] ^ tables[0][at[7]];
  }
  for (; left > 0; --left) crc = (crc >> 8) ^ tables[0][(crc ^ *at++) & 0xff];
  return ~crc;
}

Result<> appendLineCrc(std::string& out, std::size_t start) {
  std::uint32_t crc = crc32c(std::string_view(out).substr(start));
  out += crcKey;
  for (int shift = 28; shift >= 0; shift -= 4) out += hexDigits[crc >> shift & 0xf];
  out += "\"}\n";
  // The limit includes the 19 bytes of the tail, so the longest body has maxLineBytes - 19.
  if (out.size() - start > maxLineBytes) {
    out.resize(start);
    return fail(Error::TooLarge);
  }
  return {};
}

std::optional<std::string_view> verifyLineCrc(std::string_view line) {
  if (line.size() < tailBytes || line.size() > maxLineBytes) return std::nullopt;
  std::string_view body = line.substr(0, line.size() - tailBytes);
  std::string_view tail = line.substr(body.size());
  if (!tail.starts_with(crcKey) || !tail.ends_with("\"}\n")) return std::nullopt;
  std::uint32_t stored = 0;
  for (char digit : tail.substr(crcKey.size(), 8)) {
    // Capital digits are refused: hexDigits holds the small ones that appendLineCrc writes.
    std::size_t value = hexDigits.find(digit);
    if (value == std::string_view::npos) return std::nullopt;
    stored = stored << 4 | static_cast<std::uint32_t>(value);
  }
  if (stored != crc32c(body)) return std::nullopt;
  return body;
}

}  // namespace tarv::sessions
