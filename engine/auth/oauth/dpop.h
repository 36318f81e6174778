// DPoP (RFC 9449): signs requests for tokens with a key of ours, so that a copied token alone is of no use.
#pragma once

#include <cstdint>
#include <string>

#include "engine/base/error.h"
#include "engine/base/secret_string.h"

namespace tarv::dpop {

// A new P-256 key: its 32 secret bytes in 43 letters. Error: InvalidDpopKey.
Result<SecretString> makeKey();

struct Proof {
  std::string url;            // of the request, a POST; without a query
  std::int64_t issuedAt = 0;  // seconds since 1970
  std::string id;
  std::string nonce = {};  // the server's latest; may be empty
};

// The DPoP header. Errors: InvalidDpopUrl, InvalidDpopKey.
Result<SecretString> buildProof(const SecretString& key, const Proof& proof);

}  // namespace tarv::dpop
