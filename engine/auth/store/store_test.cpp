/*
 * Runs the credential stores on real files. A test that touches files starts with a TestSignIns,
 * which points HOME at a folder of its own. It then saves through a store or puts text straight
 * into .tarv, and checks what is read back, which error comes and which files are left.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/auth/store/kept_sign_outs.h"
#include "engine/auth/store/kept_team.h"
#include "engine/auth/store/test_sign_ins.h"
#include "engine/base/files/faulty_io.h"

namespace tarv {
namespace {

// A good text is read, written and read again, then spoiled in one place at a time.
TEST(SavedLogin, AnswersForWhatItReads) {
  const std::string good =
      R"({"version":1,"issuer":"http://127.0.0.1:8123","client_id":"c","access_token":"a","refresh_token":"r",)"
      R"("expires_at_ms":-5,"scope":"","token_type":"Bearer","team_id":null})";
  const auto read = savedLogin::parse(SecretString(good));
  ASSERT_TRUE(read);
  EXPECT_EQ(read->expiresAtMs, -5);
  EXPECT_FALSE(read->teamId);
  const auto again = savedLogin::parse(SecretString(savedLogin::serialize(*read)));
  ASSERT_TRUE(again);
  EXPECT_EQ(again->accessToken.view(), "a");
  // In turn: a version that is text, no client id, an expiry that is text, an issuer without a
  // port, with a path and on another machine, an empty team, and a token type that is a number.
  // The first part of each pair must stand in the good text, or find() gives npos and replace()
  // throws.
  const std::pair<std::string_view, std::string_view> broken[] = {
      {R"("version":1)", R"("version":"1")"},
      {R"("client_id":"c")", R"("client_id":"")"},
      {"-5", R"("-5")"},
      {":8123", ""},
      {":8123", ":8123/path"},
      {"127.0.0.1", "10.0.0.1"},
      {"null", R"("")"},
      {R"("token_type":"Bearer")", R"("token_type":1)"},
  };
  for (const auto& [part, change] : broken) {
    std::string text = good;
    text.replace(text.find(part), part.size(), change);
    EXPECT_EQ(savedLogin::parse(SecretString(text)).error(), Error::InvalidAuthSession) << text;
  }
}

TEST(CredentialFiles, AreOursAlone) {
  TestSignIns test;
  test.signIn(Subscription::codex, "r", 3600);
  const std::string file = test.home.path(".tarv/chatgpt-auth.json");
  EXPECT_EQ(fs::statPath(fs::here, file)->mode & 0777, 0600u);
  EXPECT_EQ((*subscriptionLogin::peek(Subscription::codex))->accountId, "account-1");
  // No file is no error, only nobody signed in. The "{}" written next is a file without a version,
  // and so a damaged one.
  EXPECT_FALSE(*subscriptionLogin::peek(Subscription::grok));
  test.home.write(".tarv/grok-auth.json", "{}");
  EXPECT_EQ(subscriptionLogin::peek(Subscription::grok).error(), Error::InvalidGrokAuthSession);
  const std::string text = test.home.read(".tarv/chatgpt-auth.json");
  (void)fs::deleteFile(fs::here, file);
  // The text is the one that was read well above, so only the mode 0644 can be what is refused.
  test.home.write(".tarv/chatgpt-auth.json", text, 0644);
  EXPECT_EQ(subscriptionLogin::peek(Subscription::codex).error(), Error::InsecureAuthFile);
}

TEST(CredentialFiles, ACrashLeavesTheOldSignInOrTheNew) {
  TestSignIns test;
  // The first step saves "old", the second replaces it under the fault, the third looks at what is
  // left. A half-written file would not parse and so fail before the tokens are compared. The
  // issuer has a port because parse() wants one for a server on this machine.
  faultAtEveryChange(
      FaultyIo::Fault::powerCut, [&] { test.signIn("http://127.0.0.1:1", "old", 60); },
      [&] { test.signIn("http://127.0.0.1:1", "new", 60); },
      [] {
        const auto login = savedLogin::peek();
        ASSERT_TRUE(login && *login);
        const std::string_view token = (*login)->refreshToken.view();
        EXPECT_TRUE(token == "old" || token == "new") << token;
      });
}

TEST(LockedStore, GivesUpOnAHolderThatShowsNoSignOfLife) {
  TestSignIns test;
  constexpr auth::StoreNames names{"a.json", "a.lock", "test", 300};
  const auto held = auth::LockedStore::make(names);
  ASSERT_TRUE(held);
  const std::int64_t start = clock::monotonicMs();
  // Stamps at about 50, 100 and so on to 500 ms, each of which starts the waiter's 300 ms anew.
  // take() thus gives up at about 800 ms; if stamps did not count, it would be 300.
  std::jthread holder([&] {
    for (int i = 0; i < 10; ++i) {
      clock::sleepMs(50);
      held->stamp();
    }
  });
  EXPECT_EQ(auth::LockedStore::take(names).error(), Error::LockBusy);
  EXPECT_GE(clock::monotonicMs() - start, 700);  // 500 with signs of life, then the limit
  // The lock is still held, so take() must wait, and its first wait ends with the cancel instead
  // of the limit.
  CancelSource cancel;
  cancel.cancel();
  EXPECT_EQ(auth::LockedStore::take(names, cancel.token()).error(), Error::Cancelled);
}

TEST(GoogleAccounts, OneOfThemIsInUse) {
  TestSignIns test;
  GoogleAccounts accounts;
  const auto account = [](const std::string& subject) {
    return GoogleAccount{.subject = subject,
                         .email = subject + "@example.com",
                         .clientId = "c",
                         .refreshToken = SecretString("r"),
                         .refreshTokenExpiresAt = googleAccounts::neverExpires,
                         .accessToken = SecretString("a"),
                         .dpopKey = SecretString(std::string(43, 'A')),
                         .scopes = {"one", "two"}};
  };
  // Sixteen accounts fill the list. A seventeenth is refused, while s3 can be put again below
  // because it is there already.
  for (int i = 0; i < 16; ++i) ASSERT_TRUE(accounts.put(account("s" + std::to_string(i))));
  EXPECT_EQ(accounts.put(account("more")).error(), Error::GoogleSessionTooManyAccounts);
  // With s15 in use, s3 can become the active one only through put().
  accounts.active = "s15";
  ASSERT_TRUE(accounts.put(account("s3")));
  const auto store = auth::LockedStore::make(googleAccounts::names);
  ASSERT_TRUE(googleAccounts::save(*store, accounts));
  EXPECT_EQ((*googleAccounts::peekActive())->subject, "s3");
  EXPECT_EQ((*googleAccounts::peekActive())->scopes.size(), 2u);
  // When the active account goes, the first of those left takes its place.
  EXPECT_TRUE(accounts.remove("s3"));
  EXPECT_EQ(accounts.active, "s0");
  // The active name still says s0, but no such account is left, so peekActive() finds nothing.
  accounts.accounts.clear();
  ASSERT_TRUE(googleAccounts::save(*store, accounts));
  EXPECT_FALSE(*googleAccounts::peekActive());
}

TEST(KeptSignOuts, TheOldestGoesFirstAndIsTold) {
  using keptSignOuts::Queue;
  TestSignIns test;
  // Each token is kept twice, and the second time changes nothing: 10 tokens for 8 places push out
  // t0 and t1, so dropped is 2 and t2 is the oldest.
  for (int i = 0; i < 10; ++i) {
    ASSERT_TRUE(keptSignOuts::keep(Queue::codex, {.refreshToken = SecretString("t" + std::to_string(i))}));
    ASSERT_TRUE(keptSignOuts::keep(Queue::codex, {.refreshToken = SecretString("t" + std::to_string(i))}));
  }
  const auto kept = keptSignOuts::read(Queue::codex);
  ASSERT_EQ(kept->entries.size(), 8u);
  EXPECT_EQ(kept->entries[0].refreshToken.view(), "t2");
  EXPECT_EQ(kept->dropped, 2u);
  // Once the dropped ones are told and all 8 entries forgotten, nothing is left to remember and
  // the file itself goes.
  ASSERT_TRUE(keptSignOuts::noteTold(Queue::codex, 2));
  for (const KeptSignOut& entry : kept->entries)
    ASSERT_TRUE(keptSignOuts::forget(Queue::codex, entry.refreshToken));
  EXPECT_FALSE(fs::exists(test.home.folder(), ".tarv/chatgpt-revocations.json"));
  // What a damaged file held is lost, and that counts as one dropped sign-out to tell the user
  // about.
  test.home.write(".tarv/grok-revocations.json", "damaged");
  EXPECT_EQ(keptSignOuts::read(Queue::grok)->dropped, 1u);
  EXPECT_EQ(keptSignOuts::keep(Queue::grok, {}).error(), Error::InvalidKeptSignOut);
  // Saved one second after the start of 1970, so far older than 30 days.
  test.home.write(".tarv/google-revocations.json",
                  R"({"version":1,"entries":[{"saved_at_ms":1000,"refresh_token":"expired"}]})");
  EXPECT_TRUE(keptSignOuts::read(Queue::google)->entries.empty());
}

}  // namespace
}  // namespace tarv
