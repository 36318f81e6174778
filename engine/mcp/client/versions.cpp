/*
 * Puts the errors of starting or reaching a server into clauses for the user, and writes tarv's
 * name and version as a JSON object.
 */
#include "engine/mcp/client/versions.h"

#include <fmt/format.h>

#include "engine/base/version.h"

namespace tarv::mcp {

std::string versions::startFailure(Error error) {
  switch (error) {
    case Error::FileNotFound:
      return "its command was not found";
    case Error::AccessDenied:
      return "its command could not be run (permission denied)";
    case Error::InvalidExe:
      return "its command is no program";
    case Error::SslCertFileUnusable:
      return "SSL_CERT_FILE is set but could not be read or has no certificate";
    case Error::CertificateBundleLoadFailure:
      return "couldn't load trusted certificates";
    default:
      // An error without words of its own is shown by its bare name.
      return std::string(errorName(error));
  }
}

std::string clientInfo() {
  return fmt::format(R"({{"name":"tarv","version":"{}"}})", engineVersion);
}

}  // namespace tarv::mcp
