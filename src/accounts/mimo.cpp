#include "src/accounts/mimo.h"

#include <openssl/evp.h>

#include <memory>

#include "engine/base/digest/base64.h"
#include "engine/base/digest/digest.h"
#include "engine/base/secret_string.h"
#include "engine/base/text/text.h"

namespace tarv::mimo {
namespace {

constexpr std::size_t key_size = 32, nonce_size = 12, tag_size = 16;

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
  std::string expected(tag);
  int size = 0;
  const bool whole =
      cipher && EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), bytes(nonce)) == 1 &&
      EVP_DecryptUpdate(cipher.get(), out, &size, bytes(text), static_cast<int>(text.size())) == 1 &&
      EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, static_cast<int>(tag_size), expected.data()) ==
          1 &&
      EVP_DecryptFinal_ex(cipher.get(), out + size, &size) == 1;
  return whole ? plain : std::string();
}

}  // namespace

Outcome<json::Value> open_reply(const Key& private_key, std::string_view sealed) {
  const auto unreadable = told("MiMo sent an unreadable reply");
  sealed = text::trim(sealed);
  while (sealed.ends_with('=')) sealed.remove_suffix(1);
  const auto reply = base64::decodeUrl(sealed);
  if (!reply || reply->size() < key_size + nonce_size + tag_size || reply->size() > (1 << 20))
    return unreadable;
  const std::string_view all = *reply;
  const std::size_t text_at = key_size + nonce_size;
  std::string secret = shared_secret(private_key, all.substr(0, key_size));
  if (secret.empty()) return unreadable;
  const digest::Bytes32 key = digest::sha256(secret);
  SecretString::wipe(secret);
  const std::string plain =
      decrypt(key, all.substr(key_size, nonce_size), all.substr(text_at, all.size() - text_at - tag_size),
              all.substr(all.size() - tag_size));
  auto value = json::parse(plain);
  if (!value) return unreadable;
  return std::move(*value);
}

}  // namespace tarv::mimo
