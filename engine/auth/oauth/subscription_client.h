// What tarv is to OpenAI and to xAI, and where it talks to them.
#pragma once

#include <string_view>

#include "engine/auth/store/addresses.h"
#include "engine/auth/store/subscription_login.h"

namespace tarv {

struct SubscriptionClient {
  std::string_view issuer;
  std::string_view issuerVariable;  // these name other addresses, for tests
  std::string_view tokenPath;
  std::string_view tokenVariable;
  std::string_view revokePath;
  std::string_view revokeVariable;
  Error invalidEndpoint;  // such an address leads elsewhere than to this machine
  std::string_view clientId;
};

const SubscriptionClient& subscriptionClient(Subscription which);

}  // namespace tarv
