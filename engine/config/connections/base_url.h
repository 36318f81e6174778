// The address of a custom connection: https anywhere, plain http on this machine only.
#pragma once

#include <string_view>

#include "engine/base/error.h"

namespace tarv::connections {

// Errors: LimitExceeded (over 2048 bytes), InvalidBaseUrl, InsecureBaseUrl.
Result<> checkBaseUrl(std::string_view url);

}  // namespace tarv::connections
