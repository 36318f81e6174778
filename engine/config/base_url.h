// The address of a custom connection: https anywhere, plain http on this machine only.
#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace tarv::providers {

// Errors: LimitExceeded (over 2048 bytes), InvalidBaseUrl, InsecureBaseUrl.
Result<> checkBaseUrl(std::string_view url);

// An IPv6 address as it stands between the brackets of a URL.
bool isIpv6Address(std::string_view text);

}  // namespace tarv::providers
