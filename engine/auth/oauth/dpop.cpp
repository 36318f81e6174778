/*
 * Makes P-256 keys and signs DPoP proofs with them, using libcrypto loaded at run time. buildProof
 * turns the key's text into a Key, which derives the public point, then signs the encoded header
 * and payload and appends the signature. makeKey sends its random bytes through the same
 * Key::read, so both accept the same keys. All calls into libcrypto go through one shared Crypto
 * table, and without it both functions fail with InvalidDpopKey.
 */
#include "engine/auth/oauth/dpop.h"

// The simple functions for one curve, which the library would rather have us replace by its general ones.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/ec.h>
#include <openssl/ecdsa.h>
#include <openssl/obj_mac.h>

#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/json/json.h"
#include "engine/base/system/trace.h"
#include "native/library.h"
#include "native/random.h"

namespace tarv::dpop {
namespace {

// libcrypto, which libcurl needs too: loaded only by those who sign in with Google.
struct Crypto {
  // The types come from the library's own headers, so each pointer has the signature that the
  // compiler knows. The headers are needed to build, the library only to run.
  decltype(&::EC_KEY_new_by_curve_name) keyNew;
  decltype(&::EC_KEY_free) keyFree;
  decltype(&::EC_KEY_get0_group) keyGroup;
  decltype(&::EC_KEY_set_private_key) keySetSecret;
  decltype(&::EC_POINT_new) pointNew;
  decltype(&::EC_POINT_free) pointFree;
  decltype(&::EC_POINT_mul) pointMultiply;
  decltype(&::EC_POINT_get_affine_coordinates) pointCoordinates;
  decltype(&::EC_GROUP_get0_order) groupOrder;
  decltype(&::BN_new) numberNew;
  decltype(&::BN_clear_free) numberFree;
  decltype(&::BN_bin2bn) numberRead;
  decltype(&::BN_bn2binpad) numberWrite;
  decltype(&::BN_is_zero) numberIsZero;
  decltype(&::BN_cmp) numberCompare;
  decltype(&::ECDSA_do_sign) sign;
  decltype(&::ECDSA_SIG_get0) signatureParts;
  decltype(&::ECDSA_SIG_free) signatureFree;

  static const Crypto* get() {
    // Loaded at the first call and kept until the process ends. A failed attempt is kept as well,
    // as null, so installing the library takes effect only after a restart.
    static const std::unique_ptr<Crypto> library = load();
    return library.get();
  }

 private:
  static std::unique_ptr<Crypto> load() {
    void* handle = native::loadLibrary("libcrypto.so.3");
    if (!handle) {
      log::trace("auth", "libcrypto.so.3 is not installed");
      return nullptr;
    }
    auto crypto = std::make_unique<Crypto>();
    // The reference parameter carries the member's type, and the cast takes it from there, so a
    // name can't be cast to another function's type.
    const auto find = [handle](auto& function, const char* name) {
      function =
          reinterpret_cast<std::remove_reference_t<decltype(function)>>(native::findSymbol(handle, name));
      return function != nullptr;
    };
    // All or nothing: a single missing symbol discards the table, so the code below needs no null
    // check for a function.
    const bool whole =
        find(crypto->keyNew, "EC_KEY_new_by_curve_name") && find(crypto->keyFree, "EC_KEY_free") &&
        find(crypto->keyGroup, "EC_KEY_get0_group") && find(crypto->keySetSecret, "EC_KEY_set_private_key") &&
        find(crypto->pointNew, "EC_POINT_new") && find(crypto->pointFree, "EC_POINT_free") &&
        find(crypto->pointMultiply, "EC_POINT_mul") &&
        find(crypto->pointCoordinates, "EC_POINT_get_affine_coordinates") &&
        find(crypto->groupOrder, "EC_GROUP_get0_order") && find(crypto->numberNew, "BN_new") &&
        find(crypto->numberFree, "BN_clear_free") && find(crypto->numberRead, "BN_bin2bn") &&
        find(crypto->numberWrite, "BN_bn2binpad") && find(crypto->numberIsZero, "BN_is_zero") &&
        find(crypto->numberCompare, "BN_cmp") && find(crypto->sign, "ECDSA_do_sign") &&
        find(crypto->signatureParts, "ECDSA_SIG_get0") && find(crypto->signatureFree, "ECDSA_SIG_free");
    return whole ? std::move(crypto) : nullptr;
  }
};

using Bytes32 = std::array<unsigned char, 32>;

std::string encode(const unsigned char* bytes, std::size_t size) {
  return base64::encodeUrl(std::string_view(reinterpret_cast<const char*>(bytes), size));
}

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

// A number as its 32 bytes, the highest first.
std::string encode(const Crypto& crypto, const BIGNUM* number) {
  // The width is fixed because a coordinate may begin with zero bytes. They are kept as padding:
  // the number 1 becomes 31 zero bytes and a 1, still 43 letters.
  Bytes32 bytes{};
  crypto.numberWrite(number, bytes.data(), static_cast<int>(bytes.size()));
  return encode(bytes.data(), bytes.size());
}

// A private key with its public point already worked out. The constructor is private and read
// returns a Key only after use has succeeded, so x and y are filled in every Key that callers get.
class Key {
 public:
  // The text must be exactly what encoding its 32 bytes gives.
  static Result<Key> read(const SecretString& text) {
    const Crypto* crypto = Crypto::get();
    // 32 bytes are 256 bits, and at 6 bits a letter that takes 43 letters without padding.
    auto bytes = text.view().size() == 43 ? base64::decodeUrl(text.view()) : std::nullopt;
    // 43 letters hold 258 bits, two more than needed. Encoding again and comparing refuses a text
    // that differs only in those spare bits, so one key has one spelling.
    if (!crypto || !bytes || bytes->size() != 32 || base64::encodeUrl(*bytes) != text.view())
      return fail(Error::InvalidDpopKey);
    Key key(*crypto);
    const Owned<BIGNUM> secret(
        crypto->numberRead(reinterpret_cast<const unsigned char*>(bytes->data()), 32, nullptr),
        crypto->numberFree);
    // The number has its own copy by now. Wiping before use is called covers the failing path as
    // well.
    SecretString::wipe(*bytes);
    if (!key.use(secret.get())) return fail(Error::InvalidDpopKey);
    return key;
  }

  const std::string& x() const { return x_; }
  const std::string& y() const { return y_; }

  std::optional<std::string> sign(std::string_view text) const {
    // The signature is made over the SHA-256 hash, which together with P-256 is what ES256 in the
    // header promises.
    const digest::Bytes32 hash = digest::sha256(text);
    const Owned<ECDSA_SIG> signature(crypto_.sign(hash.data(), static_cast<int>(hash.size()), key_.get()),
                                     crypto_.signatureFree);
    if (!signature) return {};
    // Both numbers still belong to the signature: they mustn't be freed and are valid only while
    // it lives.
    const BIGNUM *r = nullptr, *s = nullptr;
    crypto_.signatureParts(signature.get(), &r, &s);
    std::array<unsigned char, 64> bytes{};
    // A JWT wants r and s side by side, 32 bytes each, not the DER form that OpenSSL writes
    // elsewhere. Without the padding a short r would shift s.
    crypto_.numberWrite(r, bytes.data(), 32);
    crypto_.numberWrite(s, bytes.data() + 32, 32);
    return encode(bytes.data(), bytes.size());
  }

 private:
  // Creating the key may fail and leave it null. That is checked in use, since a constructor can't
  // return an error.
  explicit Key(const Crypto& crypto)
      : crypto_(crypto), key_(crypto.keyNew(NID_X9_62_prime256v1), crypto.keyFree) {}

  bool use(const BIGNUM* secret) {
    if (!key_ || !secret || crypto_.numberIsZero(secret)) return false;
    const EC_GROUP* group = crypto_.keyGroup(key_.get());
    // A secret has to lie between 1 and the order of the group minus 1. Zero was refused above,
    // and the order itself is refused here.
    if (crypto_.numberCompare(secret, crypto_.groupOrder(group)) >= 0) return false;
    const Owned<EC_POINT> point(crypto_.pointNew(group), crypto_.pointFree);
    const Owned<BIGNUM> x(crypto_.numberNew(), crypto_.numberFree),
        y(crypto_.numberNew(), crypto_.numberFree);
    if (!crypto_.keySetSecret(key_.get(), secret) ||
        !crypto_.pointMultiply(group, point.get(), secret, nullptr, nullptr, nullptr) ||
        !crypto_.pointCoordinates(group, point.get(), x.get(), y.get(), nullptr))
      return false;
    x_ = encode(crypto_, x.get());
    y_ = encode(crypto_, y.get());
    return true;
  }

  // Refers to the table that Crypto::get keeps for the whole process, so it outlives any Key.
  const Crypto& crypto_;
  Owned<EC_KEY> key_;
  std::string x_, y_;  // the public half
};

// Carries the public point, so the server can check the signature from the proof itself. The
// secret number doesn't go in.
std::string header(const Key& key) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("typ", "dpop+jwt").member("alg", "ES256").key("jwk").beginObject();
  out.member("kty", "EC").member("crv", "P-256").member("x", key.x()).member("y", key.y());
  out.endObject().endObject();
  return text;
}

// Ties the proof to one POST to one address at one time, so it doesn't fit another request.
std::string payload(const Proof& proof) {
  std::string text;
  json::JsonWriter out(text);
  out.beginObject().member("jti", proof.id).member("htm", "POST").member("htu", proof.url);
  out.member("iat", proof.issuedAt);
  // Left out when empty: an empty nonce would be a claim with a wrong value, not the absence of
  // one.
  if (!proof.nonce.empty()) out.member("nonce", proof.nonce);
  out.endObject();
  return text;
}

}  // namespace

Result<SecretString> makeKey() {
  Bytes32 bytes;
  native::randomBytes(bytes);
  SecretString key(encode(bytes.data(), bytes.size()));
  bytes.fill(0);
  // Random bytes may be zero or reach the group's order, though hardly ever. Reading the key back
  // finds that now, and a missing libcrypto too, before the key is stored or used.
  TRY(Key::read(key));
  return key;
}

Result<SecretString> buildProof(const SecretString& text, const Proof& proof) {
  if (proof.url.find_first_of("?#") != std::string::npos) return fail(Error::InvalidDpopUrl);
  const auto key = Key::read(text);
  if (!key) return fail(key.error());
  // The signature covers exactly these encoded bytes, so the same string is sent. Writing the JSON
  // a second time could give other bytes.
  const std::string input = base64::encodeUrl(header(*key)) + "." + base64::encodeUrl(payload(proof));
  const auto signature = key->sign(input);
  if (!signature) return fail(Error::InvalidDpopKey);
  return SecretString(input + "." + *signature);
}

}  // namespace tarv::dpop
