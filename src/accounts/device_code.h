// Sign-ins for which the user types a code on a page of the provider.
#pragma once

#include "engine/base/json/json.h"
#include "engine/base/secret_string.h"
#include "src/accounts/connect.h"

namespace tarv::sign_ins {

Outcome<SecretString> github_device_sign_in(const Person& person);
Outcome<json::Value> kimi_device_sign_in(const Person& person);  // the answer with the tokens
bool wait_seconds(int seconds, const CancelToken& cancel);       // false when cancelled

}  // namespace tarv::sign_ins
