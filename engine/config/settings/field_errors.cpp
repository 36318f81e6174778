/*
 * Turns error codes of configuration files into words that tell the user what to change. One
 * function covers single fields and answers nothing for codes outside its list, so callers can
 * tell whether an error is about a field. The other covers MCP config files and always has a
 * sentence. Limits and accepted words are written out in the texts, so a change to a parser's rule
 * needs a change here too.
 */
#include "engine/config/settings/field_errors.h"

#include "engine/base/version.h"

#include "engine/base/files/home.h"

namespace tarv {

// The sentences start in lower case because describeRefusal puts them after a path and a colon.
// They are literals, so the returned views stay valid for as long as the program runs.
std::optional<std::string_view> configFieldErrorText(Error error) {
  switch (error) {
    case Error::DuplicateField:
      return "another key here names the same thing, perhaps in other letter case; keep one";
    case Error::UnknownField:
      return "tarv doesn't know this field; check its spelling or remove it";
    case Error::MissingField:
      return "this field is required; add it";
    // Serves for values that are too long and for lists with too many entries, hence the two
    // remedies.
    case Error::LimitExceeded:
      return "this is over tarv's limit; make it shorter, or use fewer entries";
    case Error::InvalidObject:
      return "this must be a JSON object";
    case Error::InvalidProviderId:
      return "a connection's name starts with a letter and uses letters, digits, _, and -";
    case Error::ReservedProviderId:
      return "gateway, google, codex, and grok are tarv's own providers; give the connection another name";
    case Error::InvalidProtocol:
      return "the protocol is openai-chat-completions, openai-responses, or anthropic-messages";
    case Error::InvalidBaseUrl:
      return "base_url is an http or https URL with no user, query, or fragment";
    case Error::InsecureBaseUrl:
      return "base_url uses https, or http only for localhost, 127.0.0.1, or [::1]";
    // The raw strings let the JSON examples keep their quotes. Adjacent literals are joined
    // without a separator, so each piece must bring its own blank at the seam.
    case Error::InvalidAuth:
      return R"(auth is {"type": "none"}, {"type": "bearer", "env": "VARIABLE"}, or )"
             R"({"type": "command", "command": ["program", "argument"]} where program is a bare name or an )"
             "absolute path";
    case Error::InvalidEnvironmentName:
      return "a variable's name uses letters, digits, and _, and does not start with a digit";
    case Error::InvalidToolChoiceMode:
      return "tool_choice_mode is omit or send";
    case Error::InvalidModelId:
      return "a model id is text with no control characters and no spaces at either end";
    case Error::InvalidModelMetadata:
      // TARV_WEB_SITE has to be a macro for a string literal, since it is joined to its neighbours
      // at compile time.
      return "tarv can't use this value; " TARV_WEB_SITE "/docs/custom-model-connections lists each field";
    case Error::InvalidRequestFields:
      return "request fields are a JSON object with non-empty keys, nested at most 16 deep";
    case Error::ReservedRequestField:
      return "tarv writes this field itself; remove it";
    case Error::InvalidEffortLevel:
      return "an effort level's name uses letters, digits, -, _, and ., and is not auto, adaptive, or "
             "default";
    case Error::InvalidHeader:
      return R"(a header's value is {"env": "VARIABLE"}, the environment variable that holds it)";
    case Error::InvalidHeaderName:
      return "a header's name uses letters, digits, and !#$%&'*+-.^_`|~";
    case Error::ReservedHeader:
      return "tarv sets this header itself; remove it";
    case Error::InvalidTimeout:
      // The upper bound is one day: 86400 seconds of 1000 milliseconds.
      return "a timeout is a whole number of milliseconds from 1 to 86400000";
    case Error::InvalidConnectionOption:
      return "this is true or false";
    // Not a field's error. describeRefusal gives up on this answer without parsing anything.
    default:
      return {};
  }
}

// Returns a string rather than a view because some sentences are put together at run time from the
// home folder's word.
std::string mcpConfigErrorText(Error error) {
  // Puts the path of the home folder's mcp.json in front of the words, which must therefore begin
  // with a blank.
  const auto ofHomeFile = [](std::string_view words) {
    return std::string(home::homeWord()).append("/mcp.json").append(words);
  };
  switch (error) {
    // The codes from here to HomeNotSet are general ones that don't say which file is meant, so
    // their texts speak of "the file" or "an MCP config file". The McpConfig codes further down
    // name the one in the home folder.
    case Error::AccessDenied:
      return "permission denied";
    case Error::OutOfMemory:
      return "out of memory";
    case Error::SymLinkLoop:
      return "an MCP config file is a link that loops or passes through too many links; replace it with a "
             "plain file";
    case Error::DurablePathUnsafe:
      return "an MCP config file isn't a plain file; replace it with one";
    case Error::Unreadable:
      return "the file isn't valid JSON, or repeats a key; fix it by hand first";
    // To the user both timeouts mean the same: someone else holds the file, and trying again is
    // the remedy.
    case Error::Timeout:
    case Error::LockTimeout:
      return "another tarv is changing the MCP config; try again";
    case Error::StreamTooLong:
      return "an MCP config file is over 1 MB, the most tarv reads; make it smaller";
    case Error::Exists:
      return "that name is already in the file; remove it first";
    case Error::BothKeys:
      return R"(the file has both "mcp" and "mcpServers"; merge them into one)";
    case Error::NotAnObject:
      return "the file's servers aren't a JSON object; fix it by hand first";
    case Error::TooDeep:
      return "the file is nested more than 64 levels deep; flatten it by hand first";
    case Error::HomeNotSet:
      return "HOME is not set to an absolute path";
    case Error::McpConfigInvalidJson:
      return ofHomeFile(" isn't valid JSON");
    case Error::McpConfigNotPlainFile:
      return ofHomeFile(" isn't a plain file; replace it with one");
    case Error::McpConfigLinkLoop:
      return ofHomeFile(
          " is a link that loops or passes through too many links; replace it with a plain file");
    case Error::McpConfigTooLarge:
      return ofHomeFile(" is over 1 MB, the most tarv reads; make it smaller");
    // One sentence for both header errors, as the way out is the same: keep the token out of the
    // headers.
    case Error::McpConfigInvalidHeaders:
    case Error::McpConfigAuthorizationHeader:
      return "a server in " +
             ofHomeFile(
                 " has headers tarv won't send; put a token in bearer_token_env, or sign in with login");
    default:
      // Catches the McpConfig codes that have no case above by the start of their name, so a new
      // one gets a fitting sentence without a change here. This depends on the text of errorName:
      // a code named otherwise falls through to the general words.
      if (errorName(error).starts_with("McpConfig")) return ofHomeFile(" has a server entry tarv can't read");
      return "something went wrong";
  }
}

}  // namespace tarv
