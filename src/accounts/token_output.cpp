/*
 * Prints a token as one line of JSON on standard output, or the problem on standard error. A token
 * that could not be written also gives exit status 1.
 */
#include "src/accounts/token_output.h"

#include "engine/base/json/json.h"
#include "engine/base/system/output.h"

namespace tarv::sign_ins {

int print_token(const Outcome<SecretString>& token) {
  if (!token) {
    (void)output::standardError().write(token.error() + "\n");
    return 1;
  }
  std::string answer;
  json::JsonWriter(answer).beginObject().member("token", token->view()).endObject();
  const auto written = output::standardOutput().write(answer + "\n");
  SecretString::wipe(answer);
  return written ? 0 : 1;
}

}  // namespace tarv::sign_ins
