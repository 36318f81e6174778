// The certificate authorities that HTTPS servers are checked against, each found by its subject. Only those
// that a server's certificate leads to are ever parsed whole.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "engine/base/error.h"

namespace tarv::net {

class TrustRoots {
 public:
  // Adds the certificates of a PEM text that have not expired; of two with one subject the first stays.
  // False when the text holds a broken certificate, too.
  bool add(std::string_view pem, std::int64_t nowMs);

  // The certificate in DER form; null when no root has this subject (in DER form, too).
  const std::string* find(const std::string& subject) const;
  std::size_t size() const { return certificates_.size(); }

 private:
  std::unordered_map<std::string, std::string> certificates_;
};

// The system's roots and those of a PEM file, if one is named. Errors: SslCertFileUnusable, also when the
// file holds no certificate that counts; CertificateBundleLoadFailure.
Result<TrustRoots> loadTrustRoots(std::string_view file);

// The same with the file that SSL_CERT_FILE names, loaded at the first call that succeeds.
Result<const TrustRoots*> trustRoots();

}  // namespace tarv::net
