/*
 * Chooses the words in which users read an error. Two tables hold phrases, one for errors in
 * general and one for errors about a file, and an error may be in both with different words.
 * orNameAsWords() takes the phrase if there is one and otherwise spells out the error's name, so a
 * new error reads passably before anyone gives it a phrase.
 */
#include "engine/base/error_text.h"

#include "engine/base/text/text.h"

namespace tarv {

namespace {

// Returns an empty view for errors without a phrase, which orNameAsWords() takes as the sign to
// use the name. A case is worth having only where the name as words wouldn't do: ConnectionRefused
// has none, as its name already gives "connection refused".
std::string_view ownMessage(Error error) {
  switch (error) {
    case Error::ReadFailed:
    case Error::WriteFailed:
      return "connection dropped";
    case Error::EndOfStream:
    case Error::HttpConnectionClosing:
      return "connection closed";
    case Error::ConnectionResetByPeer:
      return "connection reset";
    case Error::ConnectionTimedOut:
      return "connection timed out";
    case Error::ConnectionSetupTimedOut:
      return "connection took too long to open";
    case Error::TlsInitializationFailed:
      return "couldn't make a secure connection";
    case Error::CertificateBundleLoadFailure:
      return "couldn't load trusted certificates";
    case Error::SslCertFileUnusable:
      return "SSL_CERT_FILE is set but could not be read or has no certificate";
    case Error::ProxyAuthenticationRequired:
      return "the proxy rejected its credentials (407); check the user and password in HTTPS_PROXY";
    case Error::ProxyConnectFailed:
      return "the proxy refused the connection";
    // Error::TimedOut, which CallControl::check() returns, has no case here but reads the same,
    // since its name gives "timed out".
    case Error::Timeout:
      return "timed out";
    case Error::UnknownHostName:
      return "cannot resolve host";
    case Error::NameServerFailure:
      return "DNS lookup failed";
    case Error::NetworkDown:
      return "network is down";
    // The errors for each provider's events share one phrase, so the text doesn't tell which
    // provider or format it was.
    case Error::InvalidGatewaySseEvent:
    case Error::InvalidOpenAICodexSseEvent:
    case Error::InvalidXaiGrokSseEvent:
    case Error::MalformedGatewaySseEvent:
    case Error::MalformedOpenAICodexSseEvent:
    case Error::MalformedXaiGrokSseEvent:
    case Error::MalformedChatCompletionsChunk:
    case Error::InvalidResponsesEvent:
    case Error::MalformedResponsesEvent:
    case Error::MalformedInteractionsEvent:
    case Error::MalformedMessagesEvent:
    case Error::InvalidProviderFinishReason:
      return "unreadable reply";
    case Error::ResponsesEventTooLarge:
    case Error::GatewaySseEventTooLarge:
    case Error::OpenAICodexSseEventTooLarge:
    case Error::XaiGrokSseEventTooLarge:
      return "reply too large to read";
    // PermissionDenied comes out with the same words by way of its name.
    case Error::AccessDenied:
      return "permission denied";
    case Error::ReadOnlyFileSystem:
      return "the disk is read-only";
    case Error::NoSpaceLeft:
      return "the disk is full";
    // Here it is a limit met in writing; ownFileText() gives the same error as a file that is too
    // large.
    case Error::FileTooBig:
      return "a file-size limit was reached";
    case Error::InputOutput:
      return "a disk read or write failed";
    case Error::SessionPersistenceUncertain:
      return "compaction could not confirm saved context; reopen the session before retrying";
    case Error::OutputWriteFailed:
      return "couldn't write the output";
    case Error::CompactionBlockedByHook:
      return "a PreCompact hook stopped the summary this session needs";
    // The phrases for overrides name the variable and what it accepts. The limits in them are
    // plain text, so they must be changed by hand when the accepted values change.
    case Error::InvalidProviderOrderOverride:
      return "TARV_PROVIDER_ORDER accepts comma-separated provider slugs (letters, digits, '-'), at most 8, "
             "with no repeats";
    case Error::InvalidProviderStrictOverride:
      return "TARV_PROVIDER_STRICT accepts 1, true, on, yes, 0, false, off, or no";
    case Error::InvalidReviewModelOverride:
      return "TARV_REVIEW_MODEL accepts a model id: UTF-8 text of at most 1024 bytes with no control "
             "characters";
    case Error::InvalidUltrafastOverride:
      return "TARV_ULTRAFAST accepts 1, true, on, yes, 0, false, off, or no";
    case Error::InvalidPermissionModeOverride:
      return "TARV_PERMISSION_MODE accepts ask, auto, or full-access";
    case Error::InvalidMaxAgentStepsOverride:
      return "TARV_MAX_AGENT_STEPS accepts a whole number, or 0 for no limit";
    case Error::InvalidAutoCompactPercentOverride:
      return "TARV_AUTO_COMPACT_PERCENT accepts a whole number from 10 to 80";
    default:
      return {};
  }
}

// Phrases for a message that already names the file, which is why some speak of "it" or "the
// path". As in ownMessage(), an empty view means there is none.
std::string_view ownFileText(Error error) {
  switch (error) {
    case Error::FileNotFound:
      return "the file was not found";
    // Both errors need a case here, as neither name gives this wording.
    case Error::AccessDenied:
    case Error::PermissionDenied:
      return "access was denied";
    case Error::IsDir:
      return "the path names a folder, not a file";
    case Error::NotDir:
      return "a part of the path is not a folder";
    case Error::FileTooBig:
    case Error::StreamTooLong:
      return "the file is too large";
    case Error::NameTooLong:
      return "the path is too long";
    case Error::SymLinkLoop:
      return "the path loops through links";
    // Not every error here comes from a file system: saved results, connections and settings have
    // phrases too.
    case Error::ResultHandleNotFound:
      return "there is no saved result by that name";
    case Error::ConnectionRefused:
      return "the connection was refused";
    case Error::ConnectionResetByPeer:
      return "the connection was reset";
    case Error::ConnectionTimedOut:
      return "the connection timed out";
    case Error::Timeout:
      return "it timed out";
    case Error::HomeNotSet:
      return "HOME is not set";
    case Error::OutOfMemory:
      return "tarv ran out of memory";
    case Error::McpConfigInvalidJson:
      return "it is not valid JSON";
    case Error::DurablePathUnsafe:
      return "it is a link, or not the kind of file or folder tarv expects";
    default:
      return {};
  }
}

// For Error::None both the phrase and the name are empty, and so is the text.
std::string orNameAsWords(std::string_view own, Error error) {
  return own.empty() ? errorNameAsWords(errorName(error)) : std::string(own);
}

}  // namespace

// "ChatGptOAuthUnavailable" as "chat gpt o auth unavailable".
std::string errorNameAsWords(std::string_view name) {
  std::string words;
  for (std::size_t i = 0; i < name.size(); ++i) {
    bool lowerBefore = i > 0 && text::isLower(name[i - 1]);
    bool lowerAfter = i + 1 < name.size() && text::isLower(name[i + 1]);
    // A capital starts a word after a small letter or before one. In "DNSLookup" the N and S have
    // neither beside them and stay with the D, while the L has an "o" after it: "dns lookup". The
    // first letter never gets a space before it.
    if (i > 0 && text::isUpper(name[i]) && (lowerBefore || lowerAfter)) words += ' ';
    words += text::toLower(name[i]);
  }
  return words;
}

std::string errorMessage(Error error) {
  return orNameAsWords(ownMessage(error), error);
}

std::string fileErrorText(Error error) {
  return orNameAsWords(ownFileText(error), error);
}

}  // namespace tarv
