/*
 * Works out which issuer signs users in to an MCP server and at which endpoints. Finder first
 * looks for a document in which the server describes itself and takes the first issuer named
 * there; without one, the server's own origin stands in as the issuer. It then tries the issuer's
 * well-known addresses in turn until one document passes every check in read(). A candidate that
 * fails only leads to the next. problem_ starts with a general text, is replaced by more exact
 * ones on the way, and is what the caller gets when nothing fits.
 */
#include "engine/mcp/sign_in/auth_server.h"

#include <algorithm>

#include "engine/auth/oauth/request.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/net/url.h"

namespace tarv::mcp_oauth {
namespace {

constexpr std::string_view resourceDocument = "/.well-known/oauth-protected-resource";

// Takes off every slash at the end, so the path "/" becomes empty and counts as no path.
std::string_view withoutSlash(std::string_view text) {
  while (text.ends_with('/')) text.remove_suffix(1);
  return text;
}

std::string originOf(const url::UrlParts& parts) {
  return std::string(parts.scheme) + "://" + std::string(parts.hostAndPort);
}

// Hosts are compared without regard to case and ports as numbers, so two spellings of one origin
// match where the texts from originOf() would differ.
bool sameOrigin(const url::UrlParts& a, const url::UrlParts& b) {
  return a.encrypted() == b.encrypted() && text::equalsIgnoreCase(a.host, b.host) &&
         a.portNumber() == b.portNumber();
}

// A missing member or one that is no list gives an empty result, and items that aren't text are
// passed over.
std::vector<std::string> textsOf(const json::Value* list) {
  std::vector<std::string> texts;
  if (!list || !list->array()) return texts;
  for (const json::Value& item : *list->array()) {
    if (item.string()) texts.push_back(*item.string());
  }
  return texts;
}

bool isTrue(const json::Value& object, std::string_view name) {
  const json::Value* value = object.find(name);
  return value && value->boolean().value_or(false);
}

class Finder {
 public:
  // Keeps references only, so both arguments must outlive the Finder.
  Finder(const std::string& serverUrl, const CallControl& control)
      : serverUrl_(serverUrl), control_(control) {}

  std::expected<AuthServer, std::string> find(std::string_view resourceMetadata) {
    const auto server = net::parseUrlParts(serverUrl_);
    if (!server) return std::unexpected(problem_);
    AuthServer found;
    const auto resource = findResource(*server, resourceMetadata);
    if (resource) {
      found.resource = json::textMember(*resource, "resource");
      found.resourceScopes = textsOf(resource->find("scopes_supported"));
      // front() has an element to give: describes() turns down a document whose list holds no
      // text.
      found.issuer = textsOf(resource->find("authorization_servers")).front();
    } else {
      found.issuer = originOf(*server);  // servers of 2025-03-26 sign in themselves
    }
    if (readIssuer(found)) return found;
    return std::unexpected(problem_);
  }

 private:
  std::optional<json::Value> fetch(const std::string& url) {
    const auto answer = oauth::exchange({.url = url, .answerLimit = 1u << 20, .control = control_});
    log::trace("mcp", "sign-in metadata url={} status={}", url, answer ? answer->status : 0);
    // Only a 200 counts. A failed request leaves problem_ as it was, since a missing document is
    // normal while candidates are tried.
    if (!answer || answer->status != 200) return {};
    auto document = json::parseObject(answer->body.view());
    if (!document) problem_ = "its sign-in metadata isn't JSON";
    return document;
  }

  std::optional<json::Value> findResource(const url::UrlParts& server, std::string_view named) {
    const std::string origin = originOf(server);
    std::vector<std::string> candidates;
    // The challenge may give a bare path, which is then taken as one on the server's own origin.
    const std::string announced = named.starts_with('/') ? origin + std::string(named) : std::string(named);
    const auto parts = net::parseUrlParts(announced);
    // An address on another origin is dropped without a request; the well-known ones below are
    // still tried.
    if (parts && sameOrigin(*parts, server)) candidates.push_back(announced);
    const std::string_view path = withoutSlash(server.path);
    // The well-known part goes between origin and path: for a server at "/a/mcp/" this asks for
    // "/.well-known/oauth-protected-resource/a/mcp", and the next candidate leaves out "/a/mcp".
    if (!path.empty()) candidates.push_back(origin + std::string(resourceDocument) + std::string(path));
    candidates.push_back(origin + std::string(resourceDocument));
    for (const std::string& candidate : candidates) {
      auto resource = fetch(candidate);
      if (resource && describes(*resource, server)) return resource;
    }
    return {};
  }

  // Whether the document is about this server, or about a folder that it lies in.
  static bool describes(const json::Value& document, const url::UrlParts& server) {
    const auto resource = net::parseUrlParts(json::textMember(document, "resource"));
    if (!resource || !sameOrigin(*resource, server)) return false;
    const std::string_view above = withoutSlash(resource->path), path = withoutSlash(server.path);
    // The match must end at a whole folder: "/a" covers "/a" and "/a/mcp" but not "/ab". The index
    // is in range, because path starts with above and is longer when the sizes differ.
    const bool covers = path.starts_with(above) && (path.size() == above.size() || path[above.size()] == '/');
    return covers && !textsOf(document.find("authorization_servers")).empty();
  }

  bool readIssuer(AuthServer& found) {
    const auto issuer = net::parseUrlParts(found.issuer);
    if (!issuer) return false;
    const std::string origin = originOf(*issuer), path(withoutSlash(issuer->path));
    std::vector<std::string> candidates{origin + "/.well-known/oauth-authorization-server" + path,
                                        origin + "/.well-known/openid-configuration" + path};
    // Some issuers put the well-known part after their path:
    // "/t1/.well-known/openid-configuration". Without a path this would repeat the candidate
    // before it.
    if (!path.empty()) candidates.push_back(origin + path + "/.well-known/openid-configuration");
    for (const std::string& candidate : candidates) {
      if (!mayAsk(candidate)) continue;
      const auto document = fetch(candidate);
      // read() may have filled part of found before it turns a document down. The next document
      // that gets as far overwrites those fields, and if none passes, find() returns the problem
      // instead of found.
      if (document && read(*document, found)) return true;
    }
    return false;
  }

  // A server must not lead us into the user's own network.
  bool mayAsk(std::string_view url) {
    switch (net::checkUrlTarget(url, serverUrl_)) {
      case net::EndpointCheck::allowed:
        return true;
      case net::EndpointCheck::insecureEndpoint:
        problem_ = "its sign-in server uses plain HTTP, not HTTPS";
        return false;
      case net::EndpointCheck::internalEndpoint:
        problem_ = "its sign-in server points at an internal address tarv won't contact";
        return false;
    }
    return false;
  }

  bool read(const json::Value& document, AuthServer& found) {
    const auto value = [&](std::string_view name) { return std::string(json::textMember(document, name)); };
    const std::vector<std::string> challenges = textsOf(document.find("code_challenge_methods_supported"));
    // The document must name the issuer it was asked for, or one issuer could speak for another.
    // S256 must be listed too; a document without the list is turned down.
    if (!sameIssuer(value("issuer"), found.issuer) ||
        std::ranges::find(challenges, "S256") == challenges.end())
      return false;
    // From here on the issuer is spelled as the document has it, which may differ by a slash at
    // the end.
    found.issuer = value("issuer");
    found.authorizationEndpoint = value("authorization_endpoint");
    found.tokenEndpoint = value("token_endpoint");
    found.registrationEndpoint = value("registration_endpoint");
    found.revocationEndpoint = value("revocation_endpoint");
    // The browser goes there, not tarv; it may lead to a server in the user's own network.
    const auto page = net::parseUrlParts(found.authorizationEndpoint);
    // Plain HTTP passes only for a loopback host. An address that can't be parsed gets the same
    // problem text.
    if (!page || (!page->encrypted() && !net::hostIsLoopback(page->host))) {
      problem_ = "its sign-in server uses plain HTTP, not HTTPS";
      return false;
    }
    // These two may be empty, and are checked only if given. One bad address turns down the whole
    // document.
    for (const std::string* endpoint : {&found.registrationEndpoint, &found.revocationEndpoint}) {
      if (!endpoint->empty() && !mayAsk(*endpoint)) return false;
    }
    found.clientAuthMethods = textsOf(document.find("token_endpoint_auth_methods_supported"));
    found.scopes = textsOf(document.find("scopes_supported"));
    found.namesIssuer = isTrue(document, "authorization_response_iss_parameter_supported");
    found.takesClientDocuments = isTrue(document, "client_id_metadata_document_supported");
    // Comes last and, unlike the two above, is checked even when empty, since no login works
    // without it.
    return mayAsk(found.tokenEndpoint);
  }

  const std::string& serverUrl_;
  const CallControl& control_;
  std::string problem_ = "tarv couldn't find how to sign in to it";
};

}  // namespace

std::expected<AuthServer, std::string> findAuthServer(const std::string& serverUrl,
                                                      std::string_view resourceMetadata,
                                                      const CallControl& control) {
  return Finder(serverUrl, control).find(resourceMetadata);
}

bool sameIssuer(std::string_view a, std::string_view b) {
  return withoutSlash(a) == withoutSlash(b);
}

}  // namespace tarv::mcp_oauth
