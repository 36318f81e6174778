#include "engine/net/tls_store.h"

#include <openssl/ssl.h>

#include "native/library.h"

namespace tarv::net {
namespace {

// The functions of the TLS library that libcurl has loaded.
struct TlsLibrary {
  decltype(&::X509_STORE_new) storeNew;
  decltype(&::X509_STORE_up_ref) storeShare;
  decltype(&::X509_STORE_set_flags) storeSetFlags;
  decltype(&::X509_STORE_add_lookup) storeAddLookup;
  decltype(&::X509_STORE_add_cert) storeAdd;
  decltype(&::X509_LOOKUP_meth_new) methodNew;
  decltype(&::X509_LOOKUP_meth_set_get_by_subject) methodSetFind;
  decltype(&::X509_LOOKUP_get_store) lookupStore;
  decltype(&::X509_OBJECT_set1_X509) objectSet;
  decltype(&::X509_NAME_get0_der) nameDer;
  decltype(&::d2i_X509) parse;
  decltype(&::X509_free) free;
  decltype(&::SSL_CTX_set_cert_store) contextSetStore;

  bool load(void* library) {
    const auto find = [&](auto& function, const char* name) {
      function =
          reinterpret_cast<std::remove_reference_t<decltype(function)>>(native::findSymbol(library, name));
      return function != nullptr;
    };
    return find(storeNew, "X509_STORE_new") && find(storeShare, "X509_STORE_up_ref") &&
           find(storeSetFlags, "X509_STORE_set_flags") && find(storeAddLookup, "X509_STORE_add_lookup") &&
           find(storeAdd, "X509_STORE_add_cert") && find(methodNew, "X509_LOOKUP_meth_new") &&
           find(methodSetFind, "X509_LOOKUP_meth_set_get_by_subject") &&
           find(lookupStore, "X509_LOOKUP_get_store") && find(objectSet, "X509_OBJECT_set1_X509") &&
           find(nameDer, "X509_NAME_get0_der") && find(parse, "d2i_X509") && find(free, "X509_free") &&
           find(contextSetStore, "SSL_CTX_set_cert_store");
  }
};

TlsLibrary tls;

// Called for an issuer that the store does not hold yet: parses all roots of that name and puts them there.
// The library looks through them if the first is not the one: companies renew their roots under the old name.
int findRoot(X509_LOOKUP* lookup, X509_LOOKUP_TYPE type, const X509_NAME* name, X509_OBJECT* result) {
  const auto roots = trustRoots();
  const unsigned char* bytes = nullptr;
  std::size_t size = 0;
  if (type != X509_LU_X509 || !roots || !tls.nameDer(name, &bytes, &size)) return 0;
  bool found = false;
  for (const std::string& der : (*roots)->find(std::string(reinterpret_cast<const char*>(bytes), size))) {
    const auto* at = reinterpret_cast<const unsigned char*>(der.data());
    X509* certificate = tls.parse(nullptr, &at, static_cast<long>(der.size()));
    if (!certificate) continue;
    const bool kept = tls.storeAdd(tls.lookupStore(lookup), certificate);
    // The caller takes what it finds in `result` for the store's own, so neither reference may stay.
    if (kept && !found && tls.objectSet(result, certificate)) tls.free(certificate), found = true;
    tls.free(certificate);
  }
  return found;
}

X509_STORE* makeStore() {
  const auto* curl = CurlLibrary::get();
  if (!curl || !tls.load(curl->handle)) return nullptr;
  X509_STORE* store = tls.storeNew();
  auto* method = tls.methodNew("tarv trust roots");
  if (!store || !method) return nullptr;
  tls.methodSetFind(method, findRoot);
  if (!tls.storeAddLookup(store, method)) return nullptr;
  // A certificate that the user trusts is enough, even when it is no root.
  tls.storeSetFlags(store, X509_V_FLAG_TRUSTED_FIRST | X509_V_FLAG_PARTIAL_CHAIN);
  return store;
}

}  // namespace

CURLcode useTrustRoots(CURL*, void* context, void*) {
  static X509_STORE* store = makeStore();
  if (!store || !tls.storeShare(store)) return CURLE_SSL_CACERT_BADFILE;
  tls.contextSetStore(static_cast<SSL_CTX*>(context), store);
  return CURLE_OK;
}

}  // namespace tarv::net
