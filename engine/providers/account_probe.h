// One question to a provider about the user's account: plan, usage, credits.
#pragma once

#include <optional>
#include <string>

#include "engine/base/call_control.h"
#include "engine/base/credential.h"
#include "engine/net/http.h"

namespace tarv::providers {

enum class AccountKind : std::uint8_t { plain, chatgpt, grok };

struct AccountProbe {
  std::string url;
  SecretString token;
  AccountKind kind = AccountKind::plain;
  std::string accountId;              // of ChatGPT and Grok accounts
  std::optional<std::string> teamId;  // of the maker's gateway
};

// Any status is an answer. Errors: UsageResponseTooLarge (over 1 MiB), HttpBodyCutOff and those of the
// transfer.
Result<net::Response> probeAccount(const AccountProbe& probe, const CallControl& control);

}  // namespace tarv::providers
