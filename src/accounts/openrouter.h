// Gets an OpenRouter key for a user who agrees to it in the browser.
#pragma once

#include <functional>
#include <string>

#include "engine/base/cancel.h"
#include "engine/base/secret_string.h"
#include "src/text/outcome.h"

namespace tarv::openrouter {

// `browse` shows the user a page; false when it can't. Waits for the browser, five minutes at most. Nothing
// is stored: the key is the caller's.
Outcome<SecretString> sign_in_loopback(const std::function<bool(const std::string& url)>& browse,
                                       const CancelToken& cancel);

}  // namespace tarv::openrouter
