/*
 * Signs in to MiMo through the browser and unseals the key that comes back. sign_in makes a key
 * pair, opens a local listener, and sends the user to the page with the public key and the
 * listener's address. The browser returns with a sealed reply, which open_reply decrypts with the
 * private key and parses as JSON. The private key lives only in sign_in's local variable, so a
 * reply can be opened only during the call that asked for it.
 */
#include "src/accounts/mimo.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <memory>

#include "engine/auth/oauth/form.h"
#include "engine/auth/sign_in/callback.h"
#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/files/files.h"
#include "engine/base/secret_string.h"
#include "engine/base/text/text.h"
#include "native/random.h"
#include "src/accounts/request.h"
#include "src/config/files.h"

namespace tarv::mimo {
namespace {

constexpr std::size_t key_size = 32, nonce_size = 12, tag_size = 16;

// Turns an OpenSSL free function into a deleter type, so that the handles below are released on
// every return path.
template <class T, auto release>
struct Release {
  void operator()(T* object) const { release(object); }
};
using Pkey = std::unique_ptr<EVP_PKEY, Release<EVP_PKEY, EVP_PKEY_free>>;
using PkeyContext = std::unique_ptr<EVP_PKEY_CTX, Release<EVP_PKEY_CTX, EVP_PKEY_CTX_free>>;
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, Release<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>>;

const unsigned char* bytes(std::string_view text) {
  return reinterpret_cast<const unsigned char*>(text.data());
}

// Empty when the other side's key is no good. The private key is clamped on the way.
std::string shared_secret(const Key& private_key, std::string_view sender) {
  const Pkey ours(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, private_key.data(), key_size));
  const Pkey theirs(EVP_PKEY_new_raw_public_key(EVP_PKEY_X25519, nullptr, bytes(sender), key_size));
  const PkeyContext exchange(ours ? EVP_PKEY_CTX_new(ours.get(), nullptr) : nullptr);
  std::string secret(key_size, '\0');
  std::size_t size = key_size;
  const bool done =
      exchange && theirs && EVP_PKEY_derive_init(exchange.get()) == 1 &&
      EVP_PKEY_derive_set_peer(exchange.get(), theirs.get()) == 1 &&
      EVP_PKEY_derive(exchange.get(), reinterpret_cast<unsigned char*>(secret.data()), &size) == 1;
  return done ? secret : std::string();
}

// Empty when anything was changed on the way.
std::string decrypt(const digest::Bytes32& key, std::string_view nonce, std::string_view text,
                    std::string_view tag) {
  const CipherContext cipher(EVP_CIPHER_CTX_new());
  std::string plain(text.size(), '\0');
  auto* out = reinterpret_cast<unsigned char*>(plain.data());
  // A copy, because the OpenSSL call that sets the tag takes a pointer to non-const data.
  std::string expected(tag);
  int size = 0;
  // The update step fills plain before anything is verified; the final step compares the tag,
  // which must be set by then. That is why plain is returned only if the whole chain succeeds. The
  // nonce has 12 bytes, the length GCM expects unless told otherwise.
  const bool whole =
      cipher && EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), bytes(nonce)) == 1 &&
      EVP_DecryptUpdate(cipher.get(), out, &size, bytes(text), static_cast<int>(text.size())) == 1 &&
      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, static_cast<int>(tag_size), expected.data()) ==
          1 &&
      EVP_DecryptFinal_ex(cipher.get(), out + size, &size) == 1;
  return whole ? plain : std::string();
}

// As the page wants it: DER in base64url. Empty when it can't be made.
std::string public_key_text(const Key& private_key) {
  // The length is given explicitly because the literal contains a zero byte, where a constructor
  // without a length would stop.
  constexpr std::string_view prefix("\x30\x2a\x30\x05\x06\x03\x2b\x65\x6e\x03\x21\x00", 12);
  const Pkey ours(EVP_PKEY_new_raw_private_key(EVP_PKEY_X25519, nullptr, private_key.data(), key_size));
  std::string key(key_size, '\0');
  std::size_t size = key_size;
  if (!ours ||
      EVP_PKEY_get_raw_public_key(ours.get(), reinterpret_cast<unsigned char*>(key.data()), &size) != 1)
    return {};
  return base64::encodeUrl(std::string(prefix) + key);
}

// The page files the new key under this name; one for each installation.
std::string key_name() {
  const std::string path = config::home_path("mimo-key-name");
  std::string name(text::trim(fs::readFile(fs::here, path).value_or("")));
  if (!name.empty()) return name;
  unsigned char random[4];
  native::randomBytes(random);
  // Two digits for each byte keep the name at a fixed length: 0a, ff, 01 and 20 give
  // "tarv-0aff0120".
  name = fmt::format("tarv-{:02x}{:02x}{:02x}{:02x}", random[0], random[1], random[2], random[3]);
  (void)fs::writeFile(fs::here, path, name, 0600);  // else the next key has another name
  return name;
}

}  // namespace

Outcome<json::Value> open_reply(const Key& private_key, std::string_view sealed) {
  const auto unreadable = told("MiMo sent an unreadable reply");
  sealed = text::trim(sealed);
  while (sealed.ends_with('=')) sealed.remove_suffix(1);
  const auto reply = base64::decodeUrl(sealed);
  // The smallest reply is 32 + 12 + 16 = 60 bytes, with no text at all. This check keeps the
  // subtractions below from wrapping, and the upper limit of 1 MiB keeps the text size within an
  // int for decrypt.
  if (!reply || reply->size() < key_size + nonce_size + tag_size || reply->size() > (1 << 20))
    return unreadable;
  const std::string_view all = *reply;
  // The parts lie in the order sender's public key, nonce, text, tag. In a reply of 100 bytes the
  // text starts at 44 and has 100 - 44 - 16 = 40 bytes, and the tag starts at 84.
  const std::size_t text_at = key_size + nonce_size;
  std::string secret = shared_secret(private_key, all.substr(0, key_size));
  if (secret.empty()) return unreadable;
  // The cipher key is the SHA-256 of the shared secret, not the secret itself; the secret is wiped
  // as soon as the hash is taken.
  const digest::Bytes32 key = digest::sha256(secret);
  SecretString::wipe(secret);
  const std::string plain =
      decrypt(key, all.substr(key_size, nonce_size), all.substr(text_at, all.size() - text_at - tag_size),
              all.substr(all.size() - tag_size));
  // A failed decryption arrives here as empty text, which is not JSON, so it ends in the same
  // message as a malformed reply.
  auto value = json::parse(plain);
  if (!value) return unreadable;
  return std::move(*value);
}

Outcome<json::Value> sign_in(const sign_ins::Person& person) {
  Key private_key;
  native::randomBytes(private_key);
  const std::string public_key = public_key_text(private_key);
  // Port 0 lets the system pick a free port. The listener has to be open before the address is
  // built, since the redirect names the port it got.
  auto listener = CallbackListener::open({0});
  if (public_key.empty() || !listener) return told("Could not start the sign-in");
  oauth::Form query;
  query.add("pk", public_key).add("redirect_uri", fmt::format("http://localhost:{}/", listener->port()));
  query.add("kn", "mimocode").add("key_name", key_name());
  const std::string platform = sign_ins::address(sign_ins::Site::mimo);
  if (!person.browse(fmt::format("{}/authorize?{}", platform, query.text())))
    return told("Could not open the browser");
  const CallControl control{.deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5),
                            .cancel = person.cancel};
  // Nobody else can seal an answer to this key, so that no state is needed.
  const CallbackRules rules{.path = "/", .secretPath = true, .codeName = "u"};
  auto back = listener->wait(rules, control, [] { return std::nullopt; });
  if (!back)
    return told(back.error() == Error::LoginTimedOut ? "Sign-in timed out" : "Sign-in was cancelled");
  std::string sealed(back->code.view());
  // The order matters: spaces become "+" first, so that the next line turns them into "-" too. "a
  // b/c" ends as "a-b_c", the alphabet that decodeUrl reads.
  std::ranges::replace(sealed, ' ', '+');  // what a "+" means in an address
  std::ranges::replace(sealed, '+', '-');
  std::ranges::replace(sealed, '/', '_');
  auto reply = open_reply(private_key, sealed);
  // The browser is answered only after the reply was opened, so that it is told the real result.
  if (back->browser) back->browser->answer(reply.has_value());
  return reply;
}

}  // namespace tarv::mimo
