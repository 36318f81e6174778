#include <algorithm>

#include "engine/base/secrets/redact.h"
#include "engine/base/secrets/secret_tokens.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"

namespace tarv::redact {

namespace {

using url::splitUrl;
using url::UrlParts;

constexpr std::size_t npos = std::string_view::npos;

// The address that starts somewhere in the text; its size where there is none.
std::size_t nestedUrlStart(std::string_view text) {
  std::size_t start = text.find("://");
  if (start == npos) return text.size();
  while (start > 0 && text::isLetterOrDigit(text[start - 1])) --start;
  return start;
}

// Where the value of a secret path parameter begins, as in /files;token=abc; npos when there is none.
std::size_t secretPathValue(std::string_view path) {
  constexpr std::size_t none = npos;
  std::size_t name = none, outerName = none;  // an encoded ';' may belong to the name or begin another one
  for (std::size_t i = 0; i < path.size(); ++i) {
    bool encoded = text::startsWithIgnoreCase(path.substr(i), "%3b");
    if (path[i] == ';' || encoded) {
      outerName = encoded ? std::min(name, outerName) : none;
      i += encoded ? 2 : 0;
      name = i + 1;
    } else if (path[i] == '/') {
      name = outerName = none;
    } else if (path[i] == '=' && name != none) {
      if (isSensitiveParamName(path.substr(name, i - name))) return i + 1;
      if (outerName != none && isSensitiveParamName(path.substr(outerName, i - outerName))) return i + 1;
      name = i + 1;
      outerName = none;
    }
  }
  return none;
}

// Writes one address, and those inside it, at most three levels down.
class UrlWriter {
 public:
  explicit UrlWriter(std::string& out) : out_(out) {}

  void write(std::string_view url, int depth = 0) {
    const auto parts = splitUrl(url);
    if (!parts) {
      out_ += "[redacted URL]";
      return;
    }
    out_.append(parts->scheme).append("://");
    if (parts->hasUserinfo) out_.append(mark).append("@");
    out_ += parts->hostAndPort;
    if (!writePath(*parts, depth)) return;
    if (parts->query) writeParams('?', *parts->query, depth);
    if (parts->fragment) writeParams('#', *parts->fragment, depth);
  }

 private:
  // False when nothing may follow it.
  bool writePath(const UrlParts& parts, int depth) {
    std::string_view path = parts.path.substr(0, nestedUrlStart(parts.path));
    std::size_t cut = secretPathValue(path);
    if (path.starts_with("//") && (cut != npos || hidesAuthority(parts, path))) {
      out_.append("/").append(mark);
      return false;
    }
    for (std::string_view rest = path.substr(0, cut); !rest.empty();) {
      std::string_view segment = rest.substr(0, rest.find('/'));
      out_ += holdsToken(segment) ? mark : segment;
      rest.remove_prefix(segment.size());
      if (rest.empty()) break;
      out_ += '/';
      rest.remove_prefix(1);
    }
    if (cut != npos) {
      out_ += mark;
    } else if (path.size() < parts.path.size()) {
      writeNested(parts.path.substr(path.size()), depth);
    }
    return true;
  }

  // Whether a path of the form //host/... may hold credentials or a token where a host would stand.
  static bool hidesAuthority(const UrlParts& parts, std::string_view path) {
    auto hasAt = [](std::string_view text) { return text.contains('@'); };
    std::string_view host = path.substr(2, path.find('/', 2) - 2);
    bool reachesNested = path.size() < parts.path.size() && 2 + host.size() == path.size();
    return hasAt(parts.path) || hasAt(parts.query.value_or("")) || hasAt(parts.fragment.value_or("")) ||
           reachesNested || holdsToken(host) || !url::splitHostPort(host);
  }

  void writeNested(std::string_view text, int depth) {
    constexpr int deepest = 3;
    const auto parts = splitUrl(text);
    if (depth == deepest || !parts || holdsToken(parts->hostAndPort)) {
      out_ += mark;
      return;
    }
    std::size_t end = text.find_last_not_of(text::blanks) + 1;
    write(text.substr(0, end), depth + 1);
    out_ += text.substr(end);
  }

  void writeParams(char first, std::string_view params, int depth) {
    out_ += first;
    std::size_t start = 0;
    Authority authority;
    while (true) {
      std::size_t end = paramEnd(params, start, authority);
      writeParam(params.substr(start, end - start), depth);
      if (end == params.size()) return;
      out_ += '&';
      start = end + 1;
    }
  }

  // Of the address met last in a list of parameters; kept, so that each byte is looked at once.
  struct Authority {
    std::size_t end = 0;
    std::size_t at = npos;  // its last '@'
  };

  // The next '&' that does not stand in the credentials of an address.
  static std::size_t paramEnd(std::string_view params, std::size_t start, Authority& authority) {
    std::size_t end = std::min(params.find('&', start), params.size());
    while (end < params.size()) {
      std::size_t nested = params.substr(start, end - start).rfind("://");
      if (nested == npos) break;
      nested += start + 3;
      if (authority.end < nested) {
        authority.end = std::min(params.find_first_of("/?#", nested), params.size());
        // Behind a colon stands a port, or a password that holds the slash itself.
        const std::string_view name = params.substr(nested, authority.end - nested);
        const std::size_t colon = std::min(name.find(':'), name.size());
        if (std::ranges::find(name, '@') == name.end() && !std::ranges::all_of(name.substr(colon), [](char c) {
              return c == ':' || text::isDigit(c);
            }))
          authority.end = std::min(params.find_first_of("?#", nested), params.size());
        authority.at = params.substr(0, authority.end).find('@', nested);
        if (authority.at != npos) authority.at = params.rfind('@', authority.end);
      }
      if (authority.at == npos || authority.at < end) break;
      end = std::min(params.find('&', authority.at), params.size());
    }
    return end;
  }

  void writeParam(std::string_view param, int depth) {
    std::size_t nested = nestedUrlStart(param);
    std::size_t equals = std::min(param.find('='), param.size());
    if (holdsToken(param.substr(0, equals))) {
      out_ += mark;
      return;
    }
    if (equals < param.size() && holdsToken(param.substr(equals + 1))) {
      out_.append(param.substr(0, std::min(equals + 1, nested))).append(mark);
      return;
    }
    for (std::size_t name = 0; equals < nested; name = equals + 1, equals = param.find('=', name)) {
      std::string_view value = param.substr(equals + 1);
      if (!isSensitiveParamName(param.substr(name, equals - name)) ||
          isTokenCount(param.substr(name, equals - name), value)) {
        continue;
      }
      out_.append(param.substr(0, equals + 1)).append(mark);
      return;
    }
    out_ += param.substr(0, nested);
    if (nested < param.size()) writeNested(param.substr(nested), depth);
  }

  std::string& out_;
};

}  // namespace

std::string allocRedacted(std::string_view url) {
  std::string out;
  UrlWriter(out).write(url);
  return out;
}

}  // namespace tarv::redact
