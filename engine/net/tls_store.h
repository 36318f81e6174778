// Gives TLS connections our trust roots.
#pragma once

#include "engine/net/curl_library.h"
#include "engine/net/trust_roots.h"

namespace tarv::net {

// For CURLOPT_SSL_CTX_FUNCTION; trustRoots() must have succeeded before.
CURLcode useTrustRoots(CURL* easy, void* context, void* unused);

}  // namespace tarv::net
