#pragma once

#include "engine/base/secret_string.h"
#include "src/text/outcome.h"

namespace tarv::sign_ins {

// Answers the engine, which runs this program for a token: {"token":"..."}, or the problem and exit status 1.
int print_token(const Outcome<SecretString>& token);

}  // namespace tarv::sign_ins
