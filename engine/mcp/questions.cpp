/*
 * Turns the params of an elicitation/create into a question, or into the error that refuses it.
 * Sizes are checked first, then the mode decides between a form, which needs a schema, and an
 * address, which must pass a check of its own. The names of the server and the tool call stay
 * empty here.
 */
#include "engine/mcp/questions.h"

#include "engine/net/url.h"

namespace tarv::mcp {
namespace {

constexpr std::size_t longestParams = 131'072;
constexpr std::size_t longestMessage = 65'536;
constexpr std::size_t longestUrl = 65'536;

Result<std::string> checkAddress(const std::string& address) {
  const auto badByte = [](unsigned char c) { return c <= ' ' || c == 0x7f; };
  if (address.empty() || address.size() > longestUrl || std::ranges::any_of(address, badByte))
    return fail(Error::InvalidUrl);
  const auto parts = url::splitUrl(address);
  if (!parts) {
    // With "://" an unsupported scheme such as ftp counts as insecure; without it, as in
    // mailto:name, the text counts as invalid.
    const bool foreign = parts.error() == url::UrlSplitFailure::unsupportedScheme;
    return fail(foreign && address.contains("://") ? Error::InsecureUrl : Error::InvalidUrl);
  }
  // Text before an @ could pass for the host in the eyes of the user.
  if (parts->hasUserinfo) return fail(Error::InvalidUrl);
  if (!parts->encrypted() && !net::hostIsLoopback(parts->host)) return fail(Error::InsecureUrl);
  return url::percentDecode(parts->host);
}

}  // namespace

Result<McpQuestion> readQuestion(const json::Value& params) {
  const std::string* message = json::stringMember(params, "message");
  if (!message || message->size() > longestMessage) return fail(Error::InvalidRequest);
  // Measures everything together, so a large schema counts as well as the message.
  if (json::toText(params).size() > longestParams) return fail(Error::LimitExceeded);
  McpQuestion question{.message = *message, .params = params};
  const json::Value* schema = params.find("requestedSchema");
  const json::Value* mode = params.find("mode");
  if (mode && !mode->string()) return fail(Error::UnsupportedMode);
  if (!mode || *mode->string() == "form") {
    if (!schema || !schema->object()) return fail(Error::InvalidRequest);
    return question;
  }
  if (*mode->string() != "url") return fail(Error::UnsupportedMode);
  const std::string* address = json::stringMember(params, "url");
  if (schema || !address) return fail(Error::InvalidRequest);
  question.isAddress = true;
  question.url = *address;
  question.host = TRY(checkAddress(*address));
  question.id = json::textMember(params, "elicitationId");
  return question;
}

}  // namespace tarv::mcp
