#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include "engine/auth/oauth/dpop.h"
#include "engine/auth/oauth/google_client.h"
#include "engine/auth/oauth/jwt.h"
#include "engine/auth/oauth/token.h"
#include "engine/base/digest/base64.h"
#include "engine/base/text/text.h"

namespace tarv {
namespace {

TEST(TokenForm, HoldsItsFieldsInOrder) {
  using Kind = oauth::TokenForm::Kind;
  const auto text = [](const oauth::TokenForm& token, const ClientAuth& client) {
    oauth::Form form;
    oauth::writeTokenForm(form, token, "https://a/b", client);
    return std::string(form.text());
  };
  EXPECT_EQ(
      text({Kind::authorizationCode, SecretString("a b"), SecretString("v~"), "http://localhost:1/c"},
           {"id"}),
      "grant_type=authorization_code&code=a%20b&redirect_uri=http%3A%2F%2Flocalhost%3A1%2Fc&code_verifier=v~"
      "&resource=https%3A%2F%2Fa%2Fb&client_id=id");
  EXPECT_EQ(text({Kind::revocation, SecretString("t+"), SecretString("access_token")},
                 {"id", SecretString("s"), ClientAuthMethod::clientSecretBasic}),
            "token=t%2B&token_type_hint=access_token");
  EXPECT_EQ(
      text({Kind::refresh, SecretString("r")}, {"id", {}, ClientAuthMethod::clientSecretPost}),
      "grant_type=refresh_token&refresh_token=r&resource=https%3A%2F%2Fa%2Fb&client_id=id&client_secret=");
  const ClientAuth basic{"a:b", SecretString("s"), ClientAuthMethod::clientSecretBasic};
  EXPECT_EQ(oauth::basicAuthHeader(basic).view(), "Basic " + base64::encode("a%3Ab:s"));
}

TEST(TokenResponse, MustBeForABearer) {
  const auto parse = [](const std::string& text) { return oauth::parseTokenResponse(SecretString(text)); };
  const auto tokens =
      parse(R"({"access_token":"a","token_type":"BEARER","refresh_token":null,"expires_in":5})");
  ASSERT_TRUE(tokens);
  EXPECT_TRUE(tokens->refreshToken.empty());
  EXPECT_EQ(tokens->expiresIn, 5);
  for (const char* text :
       {"", "[]", R"({"access_token":"a"})", R"({"access_token":"","token_type":"Bearer"})",
        R"({"access_token":"a","token_type":"DPoP"})",
        R"({"access_token":"a","token_type":"Bearer","expires_in":"5"})",
        R"({"access_token":"a","token_type":"Bearer","expires_in":0})"}) {
    EXPECT_EQ(parse(text).error(), Error::InvalidOAuthResponse) << text;
  }
  EXPECT_EQ(oauth::classifyErrorBody(SecretString(R"({"error":"slow_down"})")), Error::SlowDown);
  EXPECT_EQ(oauth::classifyErrorBody(SecretString(R"({"error":"SLOW_DOWN"})")), Error::OAuthRequestFailed);
}

TEST(Jwt, SaysWhoseATokenIs) {
  const auto token = [](const std::string& claims) {
    return SecretString("h." + base64::encodeUrl(claims) + ".");
  };
  EXPECT_EQ(accounts::ofChatGpt(token(R"({"https://api.openai.com/auth":{"chatgpt_account_id":"me"}})")),
            "me");
  EXPECT_EQ(accounts::ofChatGpt(token("{}")).error(), Error::InvalidChatGptAccessToken);
  EXPECT_EQ(
      **accounts::grokTeam(token(R"({"principal_type":"Team","principalType":"x","principal_id":"t"})")),
      "t");
  EXPECT_FALSE(*accounts::grokTeam(token(R"({"principal_type":"team","principal_id":"t"})")));
  EXPECT_EQ(accounts::grokTeam(token(R"({"principalType":"Team","principalId":"a b"})")).error(),
            Error::InvalidGrokAccessToken);
  for (const char* text : {"", "a", "a.e30", "a.e30.b.c", "a.e30=.b", "a.W10.b"})
    EXPECT_EQ(jwt::readClaims(SecretString(text)).error(), Error::InvalidJwt) << text;
}

// Whether the proof was signed by the key that it names.
bool isSigned(std::string_view proof) {
  const std::string_view input = proof.substr(0, proof.rfind('.'));
  const std::string signature = base64::decodeUrl(proof.substr(proof.rfind('.') + 1)).value_or("");
  const json::Value header = *json::parse(*base64::decodeUrl(proof.substr(0, proof.find('.'))));
  const json::Value* jwk = header.find("jwk");
  std::string point =
      "\x04" + *base64::decodeUrl(*jwk->find("x")->string()) + *base64::decodeUrl(*jwk->find("y")->string());
  OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string("group", const_cast<char*>("P-256"), 0),
                             OSSL_PARAM_construct_octet_string("pub", point.data(), point.size()),
                             OSSL_PARAM_construct_end()};
  EVP_PKEY* key = nullptr;
  EVP_PKEY_CTX* maker = EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr);
  EXPECT_EQ(EVP_PKEY_fromdata_init(maker), 1);
  EXPECT_EQ(EVP_PKEY_fromdata(maker, &key, EVP_PKEY_PUBLIC_KEY, parameters), 1);
  ECDSA_SIG* parts = ECDSA_SIG_new();
  const auto* bytes = reinterpret_cast<const unsigned char*>(signature.data());
  ECDSA_SIG_set0(parts, BN_bin2bn(bytes, 32, nullptr), BN_bin2bn(bytes + 32, 32, nullptr));
  unsigned char* der = nullptr;
  const int size = i2d_ECDSA_SIG(parts, &der);
  EVP_MD_CTX* check = EVP_MD_CTX_new();
  EVP_DigestVerifyInit(check, nullptr, EVP_sha256(), nullptr, key);
  const bool good = signature.size() == 64 &&
                    EVP_DigestVerify(check, der, static_cast<std::size_t>(size),
                                     reinterpret_cast<const unsigned char*>(input.data()), input.size()) == 1;
  EVP_MD_CTX_free(check);
  OPENSSL_free(der);
  ECDSA_SIG_free(parts);
  EVP_PKEY_free(key);
  EVP_PKEY_CTX_free(maker);
  return good;
}

TEST(Dpop, ProofsAreSignedByTheKeyThatTheyName) {
  const auto key = dpop::makeKey();
  ASSERT_TRUE(key);
  const dpop::Proof proof{.url = "https://a/token", .issuedAt = 7, .id = "i"};
  const auto text = dpop::buildProof(*key, proof);
  ASSERT_TRUE(text);
  EXPECT_TRUE(isSigned(text->view()));
  std::string changed(text->view());
  changed.back() = changed.back() == 'A' ? 'Q' : 'A';
  EXPECT_FALSE(isSigned(changed));
  std::string_view rest = text->view();
  text::next(rest, '.');
  EXPECT_EQ(base64::decodeUrl(text::next(rest, '.')),
            R"({"jti":"i","htm":"POST","htu":"https://a/token","iat":7})");
  EXPECT_EQ(dpop::buildProof(*key, {.url = "https://a/?"}).error(), Error::InvalidDpopUrl);
  for (const std::string& bad : {std::string(42, 'A'), std::string(43, 'A'), std::string(43, '_')})
    EXPECT_EQ(dpop::buildProof(SecretString(bad), proof).error(), Error::InvalidDpopKey) << bad;
}

TEST(HttpDate, IsReadInItsOneForm) {
  EXPECT_EQ(googleClient::parseHttpDate(" Sun, 06 Nov 1994 08:49:37 GMT"), 784111777);
  EXPECT_TRUE(googleClient::parseHttpDate("Tue, 29 Feb 2000 00:00:00 GMT"));
  for (const char* text : {"Mon, 29 Feb 2100 00:00:00 GMT", "Sun, 06 Nov 1994 24:49:37 GMT",
                           "Sun, 06 Nov 1994 08:49:37 UTC", "Sun, 6 Nov 1994 08:49:37 GMT", ""}) {
    EXPECT_FALSE(googleClient::parseHttpDate(text)) << text;
  }
}

}  // namespace
}  // namespace tarv
