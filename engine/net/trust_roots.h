// The certificate authorities that HTTPS servers are checked against, each found by its subject. Only those
// that a server's certificate leads to are ever parsed whole.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/base/error.h"

namespace tarv::net {

class TrustRoots {
 public:
  // Adds the certificates of a PEM text that have not expired.
  // False when the text holds a broken certificate, too.
  bool add(std::string_view pem, std::int64_t nowMs);

  // The certificates of this subject in DER form, the one added last first: a renewed root replaces the old
  // one where nothing else tells them apart.
  std::span<const std::string> find(const std::string& subject) const;
  std::size_t size() const { return certificates_.size(); }

 private:
  std::unordered_map<std::string, std::vector<std::string>> certificates_;
};

// The system's roots and those of a PEM file, if one is named. Errors: SslCertFileUnusable, also when the
// file holds no certificate that counts; CertificateBundleLoadFailure.
Result<TrustRoots> loadTrustRoots(std::string_view file);

// The same with the file that SSL_CERT_FILE names, loaded at the first call that succeeds.
Result<const TrustRoots*> trustRoots();

}  // namespace tarv::net
