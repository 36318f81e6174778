/*
 * Leads a user through the OAuth authorization code flow with PKCE. The first half probes the
 * server, finds where to sign in, opens a local port for the browser's return, settles the client
 * and scopes and builds the address to visit. The second half waits for the return, trades the
 * code for tokens, tries them on the server and saves them. State, verifier and redirect address
 * live in the BrowserSignIn and must be the same in both halves, so one object serves one sign-in.
 */
#include "engine/mcp/sign_in/sign_in.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/auth/sign_in/browser_sign_in.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/system/trace.h"
#include "engine/base/text/text.h"
#include "engine/mcp/sign_in/probe.h"
#include "engine/mcp/sign_in/tokens.h"

namespace tarv {
namespace {

using namespace mcp_oauth;

constexpr std::string_view path = "/callback";
constexpr std::chrono::seconds limitToBegin{60};
constexpr std::chrono::seconds limitOfUser{300};
// Counted anew after the browser's return, so that a user who needs nearly all of the 5 minutes
// still leaves the token request its full time.
constexpr std::chrono::seconds limitToRedeem{45};

CallControl within(std::chrono::seconds limit, const CancelToken& cancel) {
  return {.deadline = std::chrono::steady_clock::now() + limit, .cancel = cancel};
}

std::unexpected<std::string> refuse(std::string reason) {
  return std::unexpected(std::move(reason));
}

// How a client with a secret proves that it has it.
ClientAuthMethod methodFor(const ClientAuth& client, const std::vector<std::string>& known) {
  const auto knows = [&](std::string_view name) { return std::ranges::find(known, name) != known.end(); };
  // Post is picked only when the server names it and doesn't name basic. With both, or with an
  // empty list, it is basic.
  if (client.secret.empty()) return ClientAuthMethod::none;
  const bool postOnly = knows("client_secret_post") && !knows("client_secret_basic");
  return postOnly ? ClientAuthMethod::clientSecretPost : ClientAuthMethod::clientSecretBasic;
}

}  // namespace

McpSignIn::McpSignIn(McpLoginOwner owner, ClientSettings settings, AuthServer server,
                     std::unique_ptr<BrowserSignIn> browser)
    : owner_(std::move(owner)),
      settings_(std::move(settings)),
      server_(std::move(server)),
      browser_(std::move(browser)) {}
// Defined here, where BrowserSignIn is a complete type: the header only declares it, and the
// unique_ptr couldn't delete it there.
McpSignIn::McpSignIn(McpSignIn&&) noexcept = default;
McpSignIn::~McpSignIn() = default;

std::expected<McpSignIn, std::string> McpSignIn::begin(const McpServerConfig& config,
                                                       std::string_view workspace,
                                                       const CancelToken& cancel) {
  const CallControl control = within(limitToBegin, cancel);
  // Asked without a token, so that a server that wants a login answers with its challenge, which
  // may name its metadata and the scopes it needs.
  const BearerChallenge challenge = probe(config.url, {}, cancel).challenge;
  auto server = findAuthServer(config.url, challenge.resourceMetadata, control);
  if (!server) return refuse(server.error());
  ClientSettings settings = clientSettings(config);
  const std::uint16_t port = settings.oauth.callbackPort.value_or(0);
  // Opened before the client is chosen, because a registration has to name the redirect address
  // with its port.
  auto listener = CallbackListener::open({port});
  if (!listener)
    return refuse(
        fmt::format("port {} is in use, maybe by another app signing in. Try again once it's free", port));
  auto browser = std::make_unique<BrowserSignIn>(
      std::move(*listener), settings.usesLocalhostName ? "localhost" : "127.0.0.1", path);
  McpSignIn signIn(mcpLogins::ownerOf(config, workspace), std::move(settings), std::move(*server),
                   std::move(browser));
  // The order counts: the scopes are chosen for a client that is settled, and writeUrl comes last
  // because it puts the client's id and the scopes into the address.
  if (const auto chosen = signIn.chooseClient(control); !chosen) return refuse(chosen.error());
  signIn.chooseScopes(challenge.scopes);
  signIn.writeUrl();
  return signIn;
}

std::expected<void, std::string> McpSignIn::chooseClient(const CallControl& control) {
  const McpOAuthConfig& oauth = settings_.oauth;
  // A configured id comes first, then a metadata document, whose address itself serves as the id,
  // and registration is the last resort.
  if (oauth.clientId) {
    client_.id = *oauth.clientId;
    // A variable that isn't set gives an empty secret, and methodFor then treats the client as one
    // without a secret.
    if (oauth.clientSecretEnv) client_.secret = SecretString(env::get(*oauth.clientSecretEnv).value_or(""));
    client_.method = methodFor(client_, server_.clientAuthMethods);
    return {};
  }
  if (server_.takesClientDocuments && oauth.clientMetadataUrl) {
    client_.id = *oauth.clientMetadataUrl;
    return {};
  }
  return registerClient(control);
}

// Anew for each sign-in: the browser comes back to another port each time, and servers compare that exactly.
std::expected<void, std::string> McpSignIn::registerClient(const CallControl& control) {
  const std::string refusal = "it didn't register tarv as a client; set oauth.client_id for it in mcp.json";
  if (server_.registrationEndpoint.empty()) return refuse(refusal);
  const json::Value client = json::Object{{"client_name", "tarv"},
                                          {"redirect_uris", json::Array{browser_->redirectUri}},
                                          {"grant_types", json::Array{"authorization_code", "refresh_token"}},
                                          {"response_types", json::Array{"code"}},
                                          {"token_endpoint_auth_method", "none"},
                                          {"application_type", "native"}};
  const std::string body = json::toText(client);
  const auto answer = oauth::exchange(
      {.url = server_.registrationEndpoint, .kind = oauth::Body::json, .body = body, .control = control});
  // The standard answer to a registration is 201, but some servers send 200.
  if (!answer || (answer->status != 200 && answer->status != 201)) return refuse(refusal);
  const auto registered = json::parseObject(answer->body.view());
  if (!registered || json::textMember(*registered, "client_id").empty()) return refuse(refusal);
  client_.id = json::textMember(*registered, "client_id");
  client_.secret = SecretString(json::textMember(*registered, "client_secret"));
  // The request asked for a client without a secret, yet the server may hand one out. The method
  // it names then wins over the one worked out here, and one that can't be parsed ends the
  // sign-in, as tarv couldn't use it for the token request.
  client_.method = methodFor(client_, server_.clientAuthMethods);
  const std::string_view method = json::textMember(*registered, "token_endpoint_auth_method");
  if (method.empty()) return {};
  const auto named = oauth::parseClientAuth(method);
  if (!named) return refuse(refusal);
  client_.method = *named;
  return {};
}

// What the entry wants and the server has asked for, now or of an earlier login; else all that the server
// takes.
void McpSignIn::chooseScopes(const std::vector<std::string>& challenged) {
  scopes_ = settings_.oauth.scopes.value_or(std::vector<std::string>());
  addScopes(scopes_, challenged);
  // Scopes of the earlier login are asked for again, so that signing in for one more doesn't lose
  // the others. If the store can't be read, the sign-in goes on without them.
  if (const auto earlier = mcpLogins::find(owner_); earlier && *earlier) {
    addScopes(scopes_, (*earlier)->scopes);
    addScopes(scopes_, (*earlier)->stepUp);
  }
  // An entry with an empty scope list has chosen to ask for none, so the server's list steps in
  // only when the entry doesn't set scopes at all.
  if (scopes_.empty() && !settings_.oauth.scopes) scopes_ = server_.resourceScopes;
  // Without it some servers give no refresh token.
  if (std::ranges::find(server_.scopes, "offline_access") != server_.scopes.end())
    addScopes(scopes_, {"offline_access"});
}

// As the entry spells it, when the server means the same.
std::string McpSignIn::resource() const {
  const auto& own = settings_.oauth.resource;
  // When the server names no resource, the entry's is taken unchecked against it; when both are
  // there and differ, the server's wins.
  return own && (server_.resource.empty() || sameIssuer(*own, server_.resource)) ? *own : server_.resource;
}

void McpSignIn::writeUrl() {
  oauth::Form query;
  query.add("response_type", "code").add("client_id", client_.id).add("redirect_uri", browser_->redirectUri);
  if (!scopes_.empty()) query.add("scope", joinScopes(scopes_));
  query.add("state", browser_->state);
  // Only the challenge goes out now. The verifier it was made from follows in redeem, which shows
  // the token endpoint that both requests come from the same client.
  query.add("code_challenge", browser_->challenge).add("code_challenge_method", "S256");
  if (!resource().empty()) query.add("resource", resource());
  url_ = browser_->authorizationUrl(server_.authorizationEndpoint, query);
}

bool McpSignIn::pasteUrl(std::string_view line) {
  const std::string_view text = text::trim(line);
  // The port is part of this address, so a line from a sign-in on another port is turned down
  // before its query is read.
  const std::string start = browser_->redirectUri + "?";
  if (!text.starts_with(start)) return false;
  auto callback = callback::readQuery(text.substr(start.size()), browser_->state);
  if (!callback) return false;
  browser_->pasted.put(std::move(*callback));
  return true;
}

std::expected<McpSignIn::Done, std::string> McpSignIn::finish(const CancelToken& cancel) {
  auto callback = browser_->awaitReturn(path, {}, within(limitOfUser, cancel));
  if (!callback) {
    return refuse(callback.error() == Error::Cancelled ? "the sign-in was cancelled"
                                                       : "nobody has approved it within 5 minutes");
  }
  // A lambda, so that each way out of it, refusals included, still reaches the answer to the
  // browser below.
  const auto signIn = [&]() -> std::expected<Done, std::string> {
    // An answer may leave out the issuer unless the server has said that it names itself; an
    // issuer that is there must match. This comes before redeem, so that a code from elsewhere
    // isn't sent to this server's token endpoint.
    const bool issuerFits =
        callback->issuer.empty() ? !server_.namesIssuer : sameIssuer(callback->issuer, server_.issuer);
    if (!issuerFits) return refuse("the answer that came back wasn't for this sign-in");
    if (callback->error.empty()) return redeem(callback->code, cancel);
    // Periods are trimmed too, as the words end up within a clause: "Denied." is shown as
    // "(access_denied: Denied)".
    const std::string_view words = text::trim(callback->description, " .\t\r\n");
    return refuse(fmt::format("the sign-in page returned an error ({}{}{})", callback->error,
                              words.empty() ? "" : ": ", words));
  };
  auto done = signIn();
  // The browser waits until the tokens have been tried, so that its page can show how the sign-in
  // really ended.
  if (callback->browser) callback->browser->answer(done.has_value());
  return done;
}

std::expected<McpSignIn::Done, std::string> McpSignIn::redeem(const SecretString& code,
                                                              const CancelToken& cancel) {
  McpLogin login{.tokenEndpoint = server_.tokenEndpoint,
                 .revocationEndpoint = server_.revocationEndpoint,
                 .resource = resource(),
                 .client = client_,
                 .scopes = scopes_};
  // The redirect address must be the very one from the authorization request, or the token
  // endpoint refuses the code.
  auto tokens = requestTokens(login.tokenEndpoint,
                              {.kind = oauth::TokenForm::Kind::authorizationCode,
                               .value = code,
                               .second = browser_->verifier,
                               .redirectUri = browser_->redirectUri},
                              login.resource, client_, within(limitToRedeem, cancel));
  if (!tokens) return refuse(fmt::format("it didn't accept the sign-in ({})", tokens.error().text));
  login.take(std::move(*tokens));
  // Tried before it is saved, so that a login the server refuses doesn't replace an earlier one in
  // the store.
  const Probe check = probe(owner_.url, login.accessToken, cancel);
  if (check.status == 401) {
    const std::string& why = check.challenge.error;
    return refuse("the server refused the new login" + (why.empty() ? "" : " (" + why + ")"));
  }
  // Without an answer the status is 0, and the login is still saved, but with checked left false.
  Done done{.checked = check.status != 0};
  // A failed save is reported in Done and not as an error, so the browser is still told that the
  // sign-in worked.
  if (const auto saved = mcpLogins::save(owner_, login); !saved)
    done.saveProblem = mcpLogins::describeWriteError(saved.error());
  return done;
}

}  // namespace tarv
