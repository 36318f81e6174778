/*
 * Checks the address of a connection by hand, piece by piece, without building a parsed URL.
 * checkBaseUrl cuts the text into scheme, host, port and path and gives each to its own small
 * check; host names, IPv4 and IPv6 addresses share allPieces for splitting. The order of the
 * checks decides which error is reported: length first, then form, then whether plain http is
 * allowed, and the path last.
 */
#include "engine/config/base_url.h"

#include <algorithm>
#include <charconv>

#include "engine/base/text.h"
#include "engine/config/value_words.h"

namespace tarv::providers {
namespace {

using text::isDigit;
using text::isLetter;

bool isHexDigit(char c) {
  return text::hexValue(c) >= 0;
}

// Hands each piece between separators to `accept`, until it refuses one.
template <class Accept>
bool allPieces(std::string_view text, char separator, Accept accept) {
  // Always hands over at least one piece: an empty text gives one empty piece, and "a." gives "a"
  // and "". Callers therefore refuse empty pieces themselves.
  while (true) {
    const std::size_t end = text.find(separator);
    if (!accept(text.substr(0, end))) return false;
    if (end == std::string_view::npos) return true;
    text.remove_prefix(end + 1);
  }
}

bool isScheme(std::string_view text) {
  return !text.empty() && isLetter(text[0]) && std::ranges::all_of(text, [](char c) {
    return isLetter(c) || isDigit(c) || c == '+' || c == '-' || c == '.';
  });
}

bool isHostName(std::string_view host) {
  return host.size() <= 253 && allPieces(host, '.', [](std::string_view label) {
           return !label.empty() && label.size() <= 63 && label.front() != '-' && label.back() != '-' &&
                  std::ranges::all_of(label, [](char c) { return isLetter(c) || isDigit(c) || c == '-'; });
         });
}

bool isPort(std::string_view text) {
  unsigned port = 0;
  // Five digits at most keep the number far from overflow: 99999 is still read correctly and then
  // refused by the range.
  return !text.empty() && text.size() <= 5 && std::ranges::all_of(text, isDigit) &&
         std::from_chars(text.data(), text.data() + text.size(), port).ec == std::errc() && port >= 1 &&
         port <= 65535;
}

bool isPath(std::string_view path) {
  for (std::size_t i = 0; i < path.size(); ++i) {
    const char c = path[i];
    if (isLetter(c) || isDigit(c) ||
        std::string_view("/-._~!$&'()*+,;=:@").find(c) != std::string_view::npos) {
      continue;
    }
    unsigned byte = 0;
    // At a "%" that ends the path, i + 1 equals the size; substr allows this and returns an empty
    // piece, which is refused.
    const std::string_view code = path.substr(i + 1, 2);
    if (c != '%' || code.size() != 2 || !std::ranges::all_of(code, isHexDigit)) return false;
    std::from_chars(code.data(), code.data() + 2, byte, 16);
    // An escape must stand for a printable character too: "%41" is 0x41 and passes, "%0a" and
    // "%7f" do not.
    if (byte < 0x20 || byte > 0x7e) return false;
    // Skips the two hex digits; the loop itself steps over the "%".
    i += 2;
  }
  return true;
}

bool isIpv4Address(std::string_view text) {
  int parts = 0;
  return allPieces(text, '.',
                   [&](std::string_view part) {
                     unsigned value = 0;
                     if (part.empty() || part.size() > 3 || !std::ranges::all_of(part, isDigit)) return false;
                     std::from_chars(part.data(), part.data() + part.size(), value);
                     // No leading zeros: "0" passes, "01" does not. Counting here stops at a fifth
                     // part, while the check after the loop refuses fewer than four.
                     return ++parts <= 4 && value <= 255 && (part.size() == 1 || part[0] != '0');
                   }) &&
         parts == 4;
}

// The number of 16-bit groups that the text holds, or -1. An IPv4 address may stand last.
int countGroups(std::string_view text, bool mayEndInIpv4) {
  // Nothing before or after a "::" is valid and counts as no groups.
  if (text.empty()) return 0;
  int groups = 0;
  const char* const end = text.data() + text.size();
  const bool valid = allPieces(text, ':', [&](std::string_view group) {
    // Comparing the ends tells whether this is the last group. An IPv4 address fills 32 bits, so
    // it counts as two.
    if (mayEndInIpv4 && group.data() + group.size() == end && group.find('.') != std::string_view::npos) {
      groups += 2;
      return isIpv4Address(group);
    }
    ++groups;
    return !group.empty() && group.size() <= 4 && std::ranges::all_of(group, isHexDigit);
  });
  return valid ? groups : -1;
}

}  // namespace

bool isIpv6Address(std::string_view text) {
  const std::size_t gap = text.find("::");
  // Without "::" all eight groups must be written out.
  if (gap == std::string_view::npos) return countGroups(text, true) == 8;
  const int before = countGroups(text.substr(0, gap), false);
  const int after = countGroups(text.substr(gap + 2), true);
  return before >= 0 && after >= 0 && before + after <= 7;
}

Result<> checkBaseUrl(std::string_view url) {
  if (url.size() > 2048) return fail(Error::LimitExceeded);
  // Without "?" and "#" there can be no query or fragment. An "@" passes here, but neither host
  // nor port accepts it, so user names are refused as well.
  const auto printable = [](char c) { return c >= 0x21 && c <= 0x7e && c != '\\' && c != '?' && c != '#'; };
  if (!std::ranges::all_of(url, printable)) return fail(Error::InvalidBaseUrl);

  const std::size_t colon = url.find(':');
  if (colon == std::string_view::npos || !isScheme(url.substr(0, colon)) ||
      !url.substr(colon + 1).starts_with("//")) {
    return fail(Error::InvalidBaseUrl);
  }
  const std::string_view scheme = url.substr(0, colon);
  // The "//" was found above, so colon + 3 is within the text.
  const std::string_view rest = url.substr(colon + 3);
  const std::size_t slash = std::min(rest.find('/'), rest.size());
  const std::string_view authority = rest.substr(0, slash);

  const bool bracketed = authority.starts_with('[');
  // For "[::1]:8080" the bracket is at 4, so the host ends at 5 and ":8080" remains. Without a "]"
  // the whole authority becomes the host and fails the check of its last character.
  const std::size_t hostEnd = bracketed ? std::min(authority.find(']'), authority.size() - 1) + 1
                                        : std::min(authority.find(':'), authority.size());
  const std::string_view host = authority.substr(0, hostEnd);
  const std::string_view port = authority.substr(hostEnd);
  const bool validHost =
      bracketed ? host.size() >= 3 && host.back() == ']' && isIpv6Address(host.substr(1, host.size() - 2))
                : isHostName(host);
  // No port at all is fine, but a ":" with nothing behind it is not.
  if (!validHost || (!port.empty() && (port[0] != ':' || !isPort(port.substr(1))))) {
    return fail(Error::InvalidBaseUrl);
  }

  const bool local = host == "localhost" || host == "127.0.0.1" || host == "[::1]";
  if (!text::equalsIgnoreCase(scheme, "https") && !(text::equalsIgnoreCase(scheme, "http") && local)) {
    return fail(Error::InsecureBaseUrl);
  }
  if (!isPath(rest.substr(slash))) return fail(Error::InvalidBaseUrl);
  return {};
}

}  // namespace tarv::providers
