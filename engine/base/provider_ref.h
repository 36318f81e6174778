// Which provider, model and effort: what settings, sign-ins, messages and stored sessions all name.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/digest/digest.h"
#include "engine/base/error.h"

namespace tarv {

// The numbers are stored: never reorder.
enum class ProviderKind : std::uint8_t { gateway, codex, grok, google, custom };

// Where a secret came from.
enum class CredentialKind : std::uint8_t {
  quorvelOidcToken,
  aiGatewayApiKey,
  tarvLogin,
  storedKey,
  chatgptSubscription,
  grokSubscription,
  geminiApiKey,
  googleSubscription,
  hostManaged,  // the host adds the credential; no secret here
  configured,   // of a custom connection
};

// The name as status and trace texts show it: "tarv_login".
std::string_view credentialKindName(CredentialKind kind);
std::optional<CredentialKind> parseCredentialKind(std::string_view name);

// SHA-256 of a custom connection's definition: tells whether the connection is still the same one.
using ConnectionDigest = digest::Bytes32;

struct ProviderRef {
  ProviderKind kind = ProviderKind::gateway;
  // Custom connections only. A reference parsed from a text carries no digest.
  std::string name;  // 1 to 64 bytes
  std::optional<ConnectionDigest> digest;

  bool operator==(const ProviderRef&) const = default;
};

// One model of one provider.
struct ModelRef {
  ProviderRef provider;
  std::string model;

  bool operator==(const ModelRef&) const = default;
};

// How hard a model is to think: automatic, or one of the names that the model offers. Where it may also be
// that none was asked for, an optional holds it.
struct ReasoningEffort {
  std::string name;  // 1 to 64 bytes; empty: automatic

  bool automatic() const { return name.empty(); }
  // "auto", or the name.
  std::string_view text() const { return automatic() ? std::string_view("auto") : name; }
  bool operator==(const ReasoningEffort&) const = default;
};

namespace base {
// "auto", "adaptive" and "default" in any case are automatic; other texts must be 1 to 64 letters, digits,
// '.', '_' or '-'. Nothing for any other text.
std::optional<ReasoningEffort> parseAutoOrName(std::string_view text);
}  // namespace base

namespace base {

// "gateway", "codex", "grok", "google", or the custom connection's own name.
std::string_view providerName(const ProviderRef& provider);

// The reverse; the built-in names in any case. Errors: LimitExceeded (over 64 bytes), InvalidProviderId.
Result<ProviderRef> parseProviderName(std::string_view text);

// A letter, then letters, digits, '_' and '-'; at most 64 bytes. Says nothing about reserved names.
Result<> checkCustomName(std::string_view name);

// Name, NUL, model id: the key under which measurements of one model are remembered.
std::string callKey(const ProviderRef& provider, std::string_view model);

}  // namespace base

namespace base {
// Whether reasoning that `from` produced may be sent to `to`: the same model of the same provider. A custom
// connection must carry the same digest on both sides, so that reasoning never reaches a changed endpoint.
bool bindingMatches(const ModelRef& from, const ModelRef& to);
}  // namespace base

}  // namespace tarv
