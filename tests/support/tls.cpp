/*
 * Makes X.509 certificates in memory with OpenSSL and runs the server's side of a TLS handshake on
 * a loopback connection. An authority signs itself once, and its key then signs every certificate
 * it issues for an IP address. The identity that comes out supplies certificate and key to a
 * connection, whose constructor shakes hands before anything can be sent or read.
 */
#include "tests/support/tls.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <csignal>
#include <cstdlib>

namespace tarv::test {

// Owns both handles and is shared by pointer; a copy of the struct would free them twice.
struct TlsIdentity::State {
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* certificate = X509_new();
  ~State() {
    X509_free(certificate);
    EVP_PKEY_free(key);
  }
};

namespace {

// X509_add_ext stores a copy at the end of the list, so the extension made here is freed
// afterwards.
void addExtension(X509* certificate, int kind, const std::string& value) {
  X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
  if (!extension) std::abort();
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
}

// Valid from yesterday to tomorrow; signed by itself without an issuer.
std::shared_ptr<TlsIdentity::State> makeCertificate(const std::string& name, const TlsIdentity::State* issuer,
                                                    int extension, const std::string& value) {
  auto state = std::make_shared<TlsIdentity::State>();
  X509* certificate = state->certificate;
  // Versions count from zero: 2 means X.509 v3, the first that may carry extensions.
  X509_set_version(certificate, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), issuer ? 2 : 1);
  X509_gmtime_adj(X509_getm_notBefore(certificate), -86400);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 86400);
  X509_NAME* subject = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
  // Needs the subject set above, because a certificate without an issuer names itself.
  X509_set_issuer_name(certificate, X509_get_subject_name(issuer ? issuer->certificate : certificate));
  X509_set_pubkey(certificate, state->key);
  addExtension(certificate, extension, value);
  // Comes last: the signature covers all the fields set before.
  X509_sign(certificate, issuer ? issuer->key : state->key, EVP_sha256());
  return state;
}

}  // namespace

TlsAuthority::TlsAuthority(const std::string& name)
    : state_(makeCertificate(name, nullptr, NID_basic_constraints, "critical,CA:TRUE")) {}

std::string TlsAuthority::pem() const {
  BIO* memory = BIO_new(BIO_s_mem());
  PEM_write_bio_X509(memory, state_->certificate);
  char* data = nullptr;
  // The pointer leads into the BIO's own memory, so the text is copied before BIO_free.
  const long size = BIO_get_mem_data(memory, &data);
  std::string text(data, static_cast<std::size_t>(size));
  BIO_free(memory);
  return text;
}

TlsIdentity TlsAuthority::issue(const std::string& ipAddress) const {
  return TlsIdentity(makeCertificate(ipAddress, state_.get(), NID_subject_alt_name, "IP:" + ipAddress));
}

struct TlsConnection::State {
  SSL_CTX* context = SSL_CTX_new(TLS_server_method());
  SSL* session = nullptr;
  ~State() {
    SSL_free(session);
    SSL_CTX_free(context);
  }
};

TlsConnection::TlsConnection(Connection& connection, const TlsIdentity& identity)
    : state_(std::make_unique<State>()) {
  // Otherwise a write to a socket the client has closed would end the whole process.
  std::signal(SIGPIPE, SIG_IGN);
  SSL_CTX_use_certificate(state_->context, identity.state().certificate);
  SSL_CTX_use_PrivateKey(state_->context, identity.state().key);
  state_->session = SSL_new(state_->context);
  SSL_set_fd(state_->session, connection.socket().fd());
  ok_ = SSL_accept(state_->session) == 1;
}

TlsConnection::~TlsConnection() {
  if (ok_) SSL_shutdown(state_->session);
}

bool TlsConnection::send(std::string_view bytes) {
  return SSL_write(state_->session, bytes.data(), static_cast<int>(bytes.size())) ==
         static_cast<int>(bytes.size());
}

// Reads single bytes so that nothing behind the end mark is taken; on failure the partial text is
// dropped.
std::string TlsConnection::readUntil(std::string_view end) {
  std::string text;
  while (!text.ends_with(end)) {
    char byte;
    if (SSL_read(state_->session, &byte, 1) != 1) return {};
    text += byte;
  }
  return text;
}

}  // namespace tarv::test
