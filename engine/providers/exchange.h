// The HTTP side of a streamed model call.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/net/http.h"
#include "engine/providers/event_stream.h"

namespace tarv::providers {

struct StreamTarget {
  std::string_view name;  // of the provider, for traces
  std::string url;
  const SecretString* credential = nullptr;  // sent as a bearer token
  bool credentialIsApiKey = false;           // as "x-api-key" then
  std::vector<net::Header> headers;
  bool headersAreSecret = true;  // their values come from the user's environment
  net::Milliseconds connectLimit{30000};
  std::optional<net::Milliseconds> firstResponseLimit;  // without it the stall limit counts from the start
  std::optional<net::Milliseconds> stallLimit;
};

// To be asked once in a call, before anything is sent.
Result<> askAdmission(const ModelCallRequest& request);

// Posts the body and decodes the answer's stream. Any status but 200 is the provider's refusal.
ModelCallOutcome streamingExchange(const StreamTarget& target, std::string_view body, StreamDecoder decode,
                                   const ModelCallRequest& request, CallFailureNote& note);

}  // namespace tarv::providers
