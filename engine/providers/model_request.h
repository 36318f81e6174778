// Asking a provider's own server for its models.
#pragma once

#include <chrono>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "engine/net/http.h"
#include "engine/providers/backend.h"

namespace tarv::providers {

ModelListFailure listFailure(Error error);
// What any status but 200 means.
ModelListFailure listFailure(int status);
// A 200 whose body makes no sense.
ModelListFailure unreadableList();

// Sends the GET, within the caller's deadline and a half minute at most, and gives the body of a 200.
std::expected<std::string, ModelListFailure> requestModels(net::Request request, std::size_t maxBody,
                                                           const CallControl& control);

// The variable's address when a test sets one, which must be on this machine, else the default. Error:
// `invalid`.
Result<std::string> testableUrl(const char* variable, std::string_view usual, Error invalid);

}  // namespace tarv::providers
