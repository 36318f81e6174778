/*
 * Plays an authorization server and a protected MCP endpoint over plain HTTP, driven by a script
 * that a test can swap while connections are open. Each connection runs through converse, which
 * reads a request, has answer pick the reply by path, and sends it back. Token requests go on to
 * grant, which checks them against codes left by returnAddress, redirect addresses left by
 * registerClient and refresh tokens issued earlier. What is handed out is recorded as it is made,
 * so that later requests and the test's own questions see the same state. One mutex guards that
 * state, and the private helpers that touch it expect their caller to hold it.
 */
#include "tests/support/oauth_server.h"

#include <fmt/format.h>

#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/base/text/text.h"
#include "engine/base/text/url.h"
#include "native/clock.h"

namespace tarv::test {
namespace {

std::int64_t nowSeconds() {
  return native::wallClock() / 1'000'000'000;
}

// Three parts joined by dots, of which the first and last are constant and only the middle one
// carries the claims. There is no real signature, so this suits only clients that read the claims
// without verifying them.
std::string jwt(const json::Value& claims) {
  return "e30." + base64::encodeUrl(json::toText(claims)) + ".c2ln";
}

// The S256 method of PKCE: the hash's raw bytes are encoded, not their hexadecimal text, so the
// digest is viewed as characters first.
std::string challengeOf(const std::string& verifier) {
  const digest::Bytes32 hash = digest::sha256(verifier);
  return base64::encodeUrl(std::string_view(reinterpret_cast<const char*>(hash.data()), hash.size()));
}

std::string value(const Fields& fields, const std::string& name) {
  const auto found = fields.find(name);
  return found == fields.end() ? "" : found->second;
}

}  // namespace

// Cuts at '&', then at the first '=', so "a=1&b=x%20y" gives a as "1" and b as "x y". Only the
// value is decoded, not the name, and of a repeated name the last value stays.
Fields parseFields(std::string_view text) {
  Fields fields;
  while (!text.empty()) {
    std::string_view pair = text::next(text, '&');
    const std::string name(text::next(pair, '='));
    fields[name] = url::percentDecode(pair);
  }
  return fields;
}

OAuthServer::OAuthServer() : server_([this](Connection& connection) { converse(connection); }) {}

env::Map OAuthServer::environment() const {
  return {{"TARV_NO_OPEN_BROWSER", "1"},
          {"TARV_TEST_OAUTH_ISSUER_URL", url()},
          {"TARV_TEST_CHATGPT_ISSUER_URL", url()},
          {"TARV_TEST_CHATGPT_TOKEN_URL", url() + "/token"},
          {"TARV_TEST_CHATGPT_REVOKE_URL", url() + "/revoke"},
          {"TARV_TEST_GROK_ISSUER_URL", url()},
          {"TARV_TEST_GROK_TOKEN_URL", url() + "/token"},
          {"TARV_TEST_GROK_REVOKE_URL", url() + "/revoke"},
          {"TARV_TEST_GROK_USERINFO_URL", url() + "/userinfo"},
          {"TARV_TEST_GOOGLE_AUTH_URL", url() + "/authorize"},
          {"TARV_TEST_GOOGLE_TOKEN_URL", url() + "/token"},
          {"TARV_TEST_GOOGLE_REVOKE_URL", url() + "/revoke"},
          {"TARV_TEST_GOOGLE_CLIENT_SECRET", "google-client-secret"}};
}

// Polls are counted per script, so the count starts again here. Tokens, codes, clients and counts
// of good answers outlive the change.
void OAuthServer::set(Script script) {
  const std::lock_guard lock(mutex_);
  script_ = std::move(script);
  polls_ = 0;
}

// The caller must hold mutex_. The port keeps the secrets of servers running side by side apart,
// and the serial number those of one server, as in "refresh-40001-3". Client ids draw on the same
// serial, so the numbers of one kind may have gaps.
std::string OAuthServer::newSecret(const std::string& kind) {
  const std::string secret = fmt::format("{}-{}-{}", kind, server_.port(), ++serial_);
  secrets_.push_back(secret);
  return secret;
}

std::string OAuthServer::issueRefreshToken() {
  const std::lock_guard lock(mutex_);
  return *refreshTokens_.insert(newSecret("refresh")).first;
}

// The caller must hold mutex_. The fresh id makes two tokens differ even when they are issued in
// the same second for the same account. Both the id and the finished token end up among the
// secrets.
std::string OAuthServer::accessToken() {
  const json::Value claims =
      json::Object{{"id", newSecret("access")},
                   {"exp", nowSeconds() + script_.lifetime},
                   {"https://api.openai.com/auth", json::Object{{"chatgpt_account_id", script_.account}}}};
  secrets_.push_back(jwt(claims));
  accessTokens_.insert(secrets_.back());
  return secrets_.back();
}

// Refresh tokens stay usable, so a client that is turned away by the MCP endpoint can still get a
// new access token.
void OAuthServer::expireAccessTokens() {
  const std::lock_guard lock(mutex_);
  accessTokens_.clear();
}

std::string OAuthServer::returnAddress(const std::string& signInUrl, const std::string& error,
                                       const std::string& state) {
  const std::lock_guard lock(mutex_);
  // Without a '?' the search gives npos, and adding 1 wraps to 0, so the whole text is then read
  // as fields.
  Fields asked = parseFields(std::string_view(signInUrl).substr(signInUrl.find('?') + 1));
  const std::string returned = state.empty() ? asked["state"] : state;
  const std::string start = asked["redirect_uri"] + "?state=" + returned;
  if (!error.empty()) return start + "&error=" + error;
  const std::string code = newSecret("code");
  // The fields of the sign-in address are kept under the code, because grant later compares the
  // verifier, the redirect address and the client with them. The move comes last, after state and
  // redirect_uri have been read. An error return leaves before this and creates no code.
  codes_[code] = std::move(asked);
  return start + "&code=" + code;
}

int OAuthServer::count(const std::string& grantType) const {
  const std::lock_guard lock(mutex_);
  const auto found = counts_.find(grantType);
  return found == counts_.end() ? 0 : found->second;
}

std::vector<std::string> OAuthServer::revoked() const {
  const std::lock_guard lock(mutex_);
  return revoked_;
}

std::vector<std::string> OAuthServer::secrets() const {
  const std::lock_guard lock(mutex_);
  return secrets_;
}

std::string OAuthServer::Request::header(std::string_view name) const {
  // The first matching line wins. Lines are split at '\n', which leaves the '\r' for trim to take
  // off.
  for (std::string_view rest = head; !rest.empty();) {
    std::string_view line = text::next(rest, '\n');
    if (text::equalsIgnoreCase(text::next(line, ':'), name)) return std::string(text::trim(line));
  }
  return {};
}

void OAuthServer::converse(Connection& connection) {
  // One connection can carry several requests. The body must be read in full before the next
  // round, or its remains would be taken for the next request's head. Without a Content-Length the
  // conversion gives 0 and the body is empty.
  while (true) {
    Request request{.head = connection.readUntil("\r\n\r\n")};
    if (request.head.empty()) return;
    std::string_view line = request.head;
    request.method = text::next(line, ' ');
    request.path = text::next(line, ' ');
    request.body =
        connection.readExactly(std::strtoull(request.header("Content-Length").c_str(), nullptr, 10));
    const Answer reply = answer(request, connection);
    // The extra headers are pasted in as they are, so each of them has to bring its own line
    // ending.
    if (!connection.send(fmt::format("HTTP/1.1 {} Scripted\r\nContent-Type: application/json\r\n{}"
                                     "Content-Length: {}\r\n\r\n{}",
                                     reply.status, reply.headers, reply.body.size(), reply.body)))
      return;
  }
}

OAuthServer::Answer OAuthServer::discovery() const {
  const json::Value document = json::Object{{"issuer", url()},
                                            {"device_authorization_endpoint", url() + "/device"},
                                            {"authorization_endpoint", url() + "/authorize"},
                                            {"token_endpoint", url() + "/token"},
                                            {"registration_endpoint", url() + "/register"},
                                            {"revocation_endpoint", url() + "/revoke"},
                                            {"code_challenge_methods_supported", json::Array{"S256"}},
                                            {"scopes_supported", json::Array{"offline_access", "read"}}};
  return {.body = json::toText(document)};
}

OAuthServer::Answer OAuthServer::answerMcp(const Request& request) const {
  const std::string authorization = request.header("Authorization");
  // Skips the seven characters of "Bearer ". The limit keeps substr from throwing when the header
  // is missing or shorter, and the token is then empty.
  const std::string token = authorization.substr(std::min<std::size_t>(7, authorization.size()));
  if (accessTokens_.contains(token)) {
    // A known token gets status 200 with a JSON-RPC error inside: the authorization has succeeded,
    // though no MCP method is offered.
    return {.body = R"({"jsonrpc":"2.0","id":0,"error":{"code":-32601,"message":"unknown method"}})"};
  }
  // A request without a token is merely told to authorize. One with an unknown or expired token
  // also hears that the token is invalid.
  const std::string error = token.empty() ? "" : "error=\"invalid_token\", ";
  return {.status = 401,
          .body = "{}",
          .headers = fmt::format("WWW-Authenticate: Bearer {}resource_metadata=\"{}/.well-known/"
                                 "oauth-protected-resource/mcp\", scope=\"read\"\r\n",
                                 error, url())};
}

OAuthServer::Answer OAuthServer::registerClient(const Request& request) {
  const auto client = json::parseObject(request.body);
  const json::Value* addresses = client ? client->find("redirect_uris") : nullptr;
  // Exactly one redirect address is accepted, since grant compares the sign-in's address with a
  // single stored one. A body that is not a JSON object, or a list of none or two, gets status
  // 400.
  if (!addresses || !addresses->array() || addresses->array()->size() != 1)
    return {.status = 400, .body = "{}"};
  const std::string id = fmt::format("client-{}", ++serial_);
  clients_[id] = *addresses->array()->front().string();
  return {.status = 201, .body = json::toText(json::Object{{"client_id", id}})};
}

OAuthServer::Answer OAuthServer::answer(const Request& request, Connection& connection) {
  if (request.path == "/.well-known/openid-configuration") return discovery();
  if (request.path == "/.well-known/oauth-authorization-server") return discovery();
  // Has to come before the lock below: answerToken locks the same mutex itself, and a std::mutex
  // must not be locked twice by one thread.
  if (request.path == "/token") return answerToken(request, connection);
  const std::lock_guard lock(mutex_);
  if (request.path == "/device") {
    const json::Value code = json::Object{{"device_code", newSecret("device")},
                                          {"user_code", "ABCD-1234"},
                                          {"verification_uri", url() + "/enter"},
                                          {"expires_in", 30},
                                          {"interval", 1}};
    return {.body = json::toText(code)};
  }
  if (request.path == "/revoke") {
    // The token is noted and the answer is good even if it was unknown or already used, because
    // erasing an absent entry does nothing.
    const std::string token = value(parseFields(request.body), "token");
    refreshTokens_.erase(token);
    revoked_.push_back(token);
    return {.body = "{}"};
  }
  if (request.path == "/mcp") return answerMcp(request);
  if (request.path == "/register") return registerClient(request);
  // When the script turns the description off, the condition fails and the request runs on to the
  // 404 at the end.
  if (request.path == "/.well-known/oauth-protected-resource/mcp" && script_.describesMcp) {
    return {.body = json::toText(
                json::Object{{"resource", mcpUrl()}, {"authorization_servers", json::Array{url() + "/"}}})};
  }
  if (request.path == "/userinfo") {
    return {.body = json::toText(json::Object{{"sub", script_.account}})};
  }
  if (request.path == "/v2/teams") {
    json::Array teams;
    for (int i = 1; i <= script_.teams; ++i)
      teams.push_back(json::Object{{"id", fmt::format("team_{}", i)}, {"slug", fmt::format("team-{}", i)}});
    return {.body = json::toText(json::Object{{"teams", std::move(teams)}})};
  }
  return {.status = 404, .body = "{}"};
}

OAuthServer::Answer OAuthServer::answerToken(const Request& request, Connection& connection) {
  Fields fields = parseFields(request.body);
  // The body may be a form or a JSON object. If it parses as an object, its string members replace
  // whatever the form reading made of it, and members of other types are dropped.
  if (const auto object = json::parseObject(request.body)) {
    fields.clear();
    for (const json::Member& member : *object->object())
      if (member.value.string()) fields[member.key] = *member.value.string();
  }
  std::unique_lock lock(mutex_);
  Answer reply = grant(fields, request);
  // Copied under the lock, which is released before the wait, so that other connections and the
  // test are not held up. The tokens already exist and are counted by the time the delay begins.
  const auto delay = script_.delay;
  lock.unlock();
  if (delay.count() > 0) connection.sleep(delay);
  return reply;
}

// The caller must hold mutex_. The scripted failures and the nonce check come before anything is
// used up, so a client can repeat the same request with the same refresh token or code.
OAuthServer::Answer OAuthServer::grant(const Fields& fields, const Request& request) {
  const auto refuse = [](const std::string& error) {
    return Answer{.status = 400, .body = json::toText(json::Object{{"error", error}})};
  };
  if (script_.brokenAnswers > 0) {
    --script_.brokenAnswers;
    return {.status = 503, .body = "busy"};
  }
  if (!script_.refusal.empty()) return refuse(script_.refusal);
  const std::string type = value(fields, "grant_type");
  const std::string proof = request.header("DPoP");
  Answer reply;
  if (!proof.empty() && script_.wantsNonce) {
    // The claims are the second of the proof's dotted parts. If they cannot be decoded or parsed,
    // the proof counts as one without the nonce.
    std::string_view rest = proof;
    text::next(rest, '.');
    const auto claims = json::parseObject(base64::decodeUrl(text::next(rest, '.')).value_or(""));
    reply.headers = "DPoP-Nonce: fresh-nonce\r\n";
    if (!claims || json::textMember(*claims, "nonce") != "fresh-nonce") {
      Answer refused = refuse("use_dpop_nonce");
      refused.headers = reply.headers;
      return refused;
    }
  }
  Fields asked;
  if (type == "refresh_token") {
    // Erasing is both the check and the use: an unknown, revoked or already used token removes
    // nothing and is refused.
    if (refreshTokens_.erase(value(fields, "refresh_token")) == 0) return refuse("invalid_grant");
  } else if (type == "authorization_code") {
    // Taking the code out of the map spends it, even if a check below then refuses the request.
    // For an unknown code the asked fields stay empty, no client matches, and the refusal is
    // invalid_grant.
    const auto code = codes_.extract(value(fields, "code"));
    if (code) asked = code.mapped();
    const auto client = clients_.find(value(asked, "client_id"));
    if (client != clients_.end() && client->second != value(asked, "redirect_uri"))
      return refuse("invalid_request");
    if (!code || challengeOf(value(fields, "code_verifier")) != value(asked, "code_challenge") ||
        value(fields, "redirect_uri") != value(asked, "redirect_uri"))
      return refuse("invalid_grant");
  } else if (polls_++ < script_.pendingPolls) {
    return refuse("authorization_pending");
  }
  // Reached only after every refusal, so that count reports good answers alone.
  ++counts_[type];
  const std::string scope = value(asked, "scope");
  json::Value tokens = json::Object{{"access_token", accessToken()},
                                    {"refresh_token", newSecret("refresh")},
                                    {"expires_in", script_.lifetime},
                                    {"token_type", "Bearer"},
                                    {"scope", scope.empty() ? "openid offline_access" : scope}};
  // newSecret only records the text; this makes the token redeemable.
  refreshTokens_.insert(*tokens.find("refresh_token")->string());
  // Only a sign-in address that carried a nonce leads to an id token, which repeats the nonce so
  // that the client can match it to its request. Refreshes and device grants have no such fields
  // and get none.
  if (asked.contains("nonce")) {
    tokens.set("id_token", jwt(json::Object{{"iss", "https://accounts.google.com"},
                                            {"aud", value(asked, "client_id")},
                                            {"exp", nowSeconds() + 600},
                                            {"nonce", value(asked, "nonce")},
                                            {"sub", script_.account},
                                            {"email", script_.account + "@example.com"}}));
  }
  reply.body = json::toText(tokens);
  return reply;
}

}  // namespace tarv::test
