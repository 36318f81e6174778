/*
 * Runs the model catalog against a fake provider whose answers tell the loads apart. The fake
 * names its one model after the number of the load, so the id in the catalog shows which load a
 * list came from. Its delay, failure and list age are set between the calls. The first test covers
 * when a list is reused, kept or dropped; the second, loads that outlast the wait, are cancelled,
 * or still run at the end.
 */
#include "engine/providers/catalog.h"

#include <gtest/gtest.h>

#include "engine/base/cancel.h"
#include "engine/providers/configured_backend.h"

namespace tarv {
namespace {

using namespace std::chrono_literals;

// Lists "a", "b" and so on, one each time, when told to.
class Lister : public ProviderBackend {
 public:
  const ProviderRef& provider() const override { return ref_; }
  Result<std::string> encode(const ModelCallRequest&) const override { return fail(Error::Unexpected); }
  ModelCallOutcome call(const ModelCallRequest&, CallFailureNote&) override {
    return fail(Error::Unexpected);
  }
  Result<std::optional<std::string>> filterReplay(const ProviderReplay&, const std::vector<ToolCall>&, bool,
                                                  bool) const override {
    return fail(Error::Unexpected);
  }
  std::expected<std::vector<ModelEntry>, ModelListFailure> listModels(
      const ModelListRequest& request) override {
    ++loads;
    // A cancel ends the wait early, so even a delay of an hour holds no thread for long.
    if (request.control.cancel.waitFor(delay.load().count()))
      return std::unexpected(ModelListFailure{CatalogFailureReason::cancellation});
    if (failing) return std::unexpected(ModelListFailure{CatalogFailureReason::transport});
    ModelEntry entry;
    // The count has gone up already: load 1 gives "a", load 3 gives "c". A failed load uses up its
    // letter too.
    entry.id = std::string(1, static_cast<char>('a' + loads - 1));
    entry.ombrelPass = true;
    return std::vector{entry};
  }
  std::optional<std::chrono::milliseconds> listAge() const override { return age; }
  ModelCapabilities capabilities(std::string_view) const override { return {}; }
  std::string_view titleModel() const override { return {}; }

  // Atomic, since a load runs beside the test that sets and reads these.
  std::atomic<int> loads = 0;
  std::atomic<std::chrono::milliseconds> delay = 0ms;
  std::atomic<bool> failing = false;
  std::optional<std::chrono::milliseconds> age;

 private:
  ProviderRef ref_;
};

std::string ids(const ModelCatalog& catalog) {
  std::string list;
  for (const ModelEntry& model : catalog.models()) list += model.id;
  return list;
}

TEST(ModelCatalog, LoadsOnceForAnAccount) {
  const auto lister = std::make_shared<Lister>();
  ModelCatalog catalog;
  ModelListRequest request;
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(catalog.ensureFresh(lister, request));
    EXPECT_EQ(ids(catalog), "a");
  }
  EXPECT_EQ(catalog::ombrelPassModels(), std::vector<std::string>{"a"});
  // Another kind of credential makes another key, so the list "a" no longer counts, however new it
  // is.
  request.credential = Credential{.kind = CredentialKind::storedKey};
  ASSERT_TRUE(catalog.ensureFresh(lister, request));
  EXPECT_EQ(ids(catalog), "b");

  lister->age = 1h;
  ASSERT_TRUE(catalog.ensureFresh(lister, request));
  EXPECT_EQ(ids(catalog), "b");

  // With an age of zero the list is too old at once, and the next call has to load.
  lister->age = 0ms;
  lister->failing = true;
  // A failed listing is no error of the call: it shows in failure().
  ASSERT_TRUE(catalog.ensureFresh(lister, request));
  EXPECT_EQ(ids(catalog), "b") << "a failed refresh keeps the list";
  EXPECT_EQ(catalog.failure()->reason, CatalogFailureReason::transport);
  request.credential->kind = CredentialKind::aiGatewayApiKey;
  ASSERT_TRUE(catalog.ensureFresh(lister, request));
  EXPECT_EQ(ids(catalog), "") << "but not that of another account";
}

TEST(ModelCatalog, TakesALateListLater) {
  const auto lister = std::make_shared<Lister>();
  lister->delay = 60ms;
  ModelCatalog catalog;
  // The wait of 10ms ends before the load of 60ms: success, with neither list nor failure yet.
  ASSERT_TRUE(catalog.ensureFresh(lister, {}, 10ms));
  EXPECT_FALSE(catalog.loaded() || catalog.failure());
  ASSERT_TRUE(catalog.ensureFresh(lister, {}));
  EXPECT_EQ(ids(catalog), "a");
  EXPECT_EQ(lister->loads, 1);

  lister->age = 0ms;
  lister->delay = 1h;
  CancelSource source;
  source.cancel();
  EXPECT_EQ(catalog.ensureFresh(lister, {.control = {.cancel = source.token()}}).error(), Error::Cancelled);
  lister->delay = 0ms;
  ASSERT_TRUE(catalog.ensureFresh(lister, {.credential = Credential{.kind = CredentialKind::storedKey}}));
  EXPECT_NE(ids(catalog), "a") << "another account does not wait for the first one's list";
  lister->delay = 1h;
  catalog.refresh(lister, {});  // its destructor does not wait for this one
}

}  // namespace
}  // namespace tarv
