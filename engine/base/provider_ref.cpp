/*
 * Turns provider, credential and effort names into values and back, and decides whether two model
 * references are bound to the same endpoint. The two name tables are indexed by the numbers of
 * their enums, so table and enum must keep the same order. Parsing tries the built-in names first
 * and takes what is left as a custom name, which has to pass checkCustomName.
 */
#include "engine/base/provider_ref.h"

#include "engine/base/text/text.h"

namespace tarv {
namespace {

constexpr std::size_t maxName = 64;
// ProviderKind::custom has no entry, so providerName must handle it before it looks here; at()
// would throw for it.
constexpr std::array<std::string_view, 4> builtInProviders = {"gateway", "codex", "grok", "google"};
constexpr std::array<std::string_view, 10> credentialKinds = {
    "quorvel_oidc_token", "ai_gateway_api_key", "tarv_login",          "stored_key",   "chatgpt_subscription",
    "grok_subscription",  "gemini_api_key",     "google_subscription", "host_managed", "configured"};

}  // namespace

std::string_view credentialKindName(CredentialKind kind) {
  return credentialKinds.at(static_cast<std::size_t>(kind));
}

std::optional<CredentialKind> parseCredentialKind(std::string_view name) {
  // The match is exact, case included, and its position in the table is the enum's number.
  const auto kind = std::ranges::find(credentialKinds, name);
  if (kind == credentialKinds.end()) return {};
  return static_cast<CredentialKind>(kind - credentialKinds.begin());
}

std::optional<ReasoningEffort> base::parseAutoOrName(std::string_view text) {
  // These words give an effort with an empty name, which is what automatic() tests for.
  for (std::string_view word : {"auto", "adaptive", "default"})
    if (text::equalsIgnoreCase(text, word)) return ReasoningEffort{};
  if (!text::isName(text, maxName, "_-.")) return std::nullopt;
  return ReasoningEffort{std::string(text)};
}

std::string_view base::providerName(const ProviderRef& provider) {
  if (provider.kind == ProviderKind::custom) return provider.name;
  return builtInProviders.at(static_cast<std::size_t>(provider.kind));
}

Result<> base::checkCustomName(std::string_view name) {
  // Tested first so that an overlong name gets its own error and not InvalidProviderId.
  if (name.size() > maxName) return fail(Error::LimitExceeded);
  // isName refuses the empty name, so front() is reached only when there is a first character.
  if (!text::isName(name, maxName) || !text::isLetter(name.front())) return fail(Error::InvalidProviderId);
  return {};
}

Result<ProviderRef> base::parseProviderName(std::string_view text) {
  for (std::size_t kind = 0; kind < builtInProviders.size(); ++kind)
    if (text::equalsIgnoreCase(text, builtInProviders[kind]))
      return ProviderRef{static_cast<ProviderKind>(kind), {}, {}};
  TRY(checkCustomName(text));
  return ProviderRef{ProviderKind::custom, std::string(text), {}};
}

std::string base::callKey(const ProviderRef& provider, std::string_view model) {
  std::string key(providerName(provider));
  // The NUL keeps "ab" with "c" apart from "a" with "bc", which would otherwise both give "abc".
  key += '\0';
  key += model;
  return key;
}

bool base::bindingMatches(const ModelRef& from, const ModelRef& to) {
  if (from.provider.kind != to.provider.kind || from.model != to.model) return false;
  if (from.provider.kind != ProviderKind::custom) return true;
  // Two absent digests would compare equal, so one must be present: a custom connection of unknown
  // definition does not even match itself.
  return from.provider.name == to.provider.name && from.provider.digest &&
         from.provider.digest == to.provider.digest;
}

}  // namespace tarv
