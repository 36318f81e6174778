/*
 * Words a failed model listing for the user. The reason picks the message, and most reasons return
 * straight from the switch. Authentication leaves it and is told apart below: a 403 speaks of
 * access, anything else names the credential that was refused and how to renew or check it.
 */
#include "engine/providers/switch_failure.h"

#include <fmt/format.h>

#include "engine/config/connections/provider_names.h"

namespace tarv::providers {
namespace {

// Both views point at string literals, so they stay valid after wordsFor returns.
struct CredentialWords {
  std::string_view label, fix;
};

CredentialWords wordsFor(std::optional<CredentialKind> kind, SwitchSurface surface) {
  // An unknown kind counts as tarvLogin and, like the other kinds without a case, ends in the
  // sign-in wording.
  switch (kind.value_or(CredentialKind::tarvLogin)) {
    case CredentialKind::quorvelOidcToken:
      return {"the Quorvel OIDC token", "Get a new Quorvel OIDC token, then switch again."};
    case CredentialKind::aiGatewayApiKey:
    case CredentialKind::storedKey:
    case CredentialKind::geminiApiKey:
      return {"the API key", "Check the API key, then switch again."};
    case CredentialKind::hostManaged:
    case CredentialKind::configured:
      return {"the credentials", "Check the credentials, then switch again."};
    default:
      break;
  }
  // Indexed by SwitchSurface, so the order must match the enum: commandLine is 1 and gives the
  // advice with tarv login. A new surface needs its own entry, or the index runs past the end.
  constexpr std::string_view fixes[] = {"Sign in again with /login, then switch again.",
                                        "Sign in again with tarv login, then switch again.",
                                        "Sign in again, then switch again."};
  return {"the sign-in", fixes[static_cast<std::size_t>(surface)]};
}

}  // namespace

std::string describeSwitchFailure(const ProviderRef& provider, const ModelListFailure& failure,
                                  std::optional<CredentialKind> credential, SwitchSurface surface) {
  const std::string_view name = connections::accountLabel(provider.kind);
  // Brings its own leading space, so "is busy{}, so" reads well both with " (HTTP 429)" and with
  // nothing.
  const std::string status = failure.status ? fmt::format(" (HTTP {})", *failure.status) : "";
  switch (failure.reason) {
    case CatalogFailureReason::rateLimited:
      return fmt::format("{} is busy{}, so tarv could not load its model list. Try again in a moment.", name,
                         status);
    case CatalogFailureReason::gatewayUnavailable:
      return fmt::format("{} did not answer{}, so tarv could not load its model list. Try again in a moment.",
                         name, status);
    case CatalogFailureReason::cancellation:
      return "Provider switching was cancelled.";
    case CatalogFailureReason::transport: {
      // Only the gateway is named; this message uses neither the account label nor the status.
      const std::string_view whom =
          provider.kind == ProviderKind::gateway ? "AI Gateway" : "the model provider";
      if (surface == SwitchSurface::commandLine) {
        return fmt::format(
            "couldn't connect to {} to load the target model catalog; check your network connection or "
            "firewall",
            whom);
      }
      return fmt::format(
          "tarv couldn't connect to {} to load the target provider catalog. Check your network connection or "
          "firewall.",
          whom);
    }
    case CatalogFailureReason::malformedResponse:
      return fmt::format("{} sent a model list tarv could not read{}. Try again in a moment.", name, status);
    case CatalogFailureReason::httpStatus:
      return fmt::format("{} refused the model list request{}.", name, status);
    case CatalogFailureReason::resourceExhausted:
      return fmt::format("tarv ran out of memory while it loaded the {} model list.", name);
    case CatalogFailureReason::runtime:
      return fmt::format("tarv could not load the {} model list because of an internal error.", name);
    case CatalogFailureReason::authentication:
      break;
  }
  // A missing status doesn't equal 403 and goes on to the credential wording. With 403 the account
  // lacks the right, so a new sign-in is not what gets suggested.
  if (failure.status == 403) {
    return fmt::format(
        "{0} refused access to its model list{1}. Check that this account or team can use {0}, then switch "
        "again.",
        name, status);
  }
  // A storedKey refused with 401 gives "did not accept the API key for its model list (HTTP 401).
  // Check the API key, then switch again."
  const CredentialWords words = wordsFor(credential, surface);
  return fmt::format("{} did not accept {} for its model list{}. {}", name, words.label, status, words.fix);
}

}  // namespace tarv::providers
