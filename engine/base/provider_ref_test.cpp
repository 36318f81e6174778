/*
 * Checks the rules for provider and effort names at their edges, and when reasoning may pass from
 * one model reference to another.
 */
#include "engine/base/provider_ref.h"

#include <gtest/gtest.h>

namespace tarv {
namespace {

TEST(ProviderRef, parsesNames) {
  // A built-in name matches in any case; a custom name, as in the next check, keeps its spelling
  // and gets no digest.
  EXPECT_EQ(base::parseProviderName("Google")->kind, ProviderKind::google);
  EXPECT_EQ(base::parseProviderName("my-box_2"), (ProviderRef{ProviderKind::custom, "my-box_2", {}}));
  EXPECT_EQ(base::parseProviderName("2box").error(), Error::InvalidProviderId);
  EXPECT_EQ(base::parseProviderName("").error(), Error::InvalidProviderId);
  // 65 bytes is one over the limit, and the length is reported before any complaint about the
  // characters.
  EXPECT_EQ(base::parseProviderName(std::string(65, 'a')).error(), Error::LimitExceeded);
}

TEST(ReasoningEffort, parsesAutomaticAndNames) {
  EXPECT_TRUE(base::parseAutoOrName("AUTO")->automatic());
  EXPECT_EQ(base::parseAutoOrName("high")->name, "high");
  // Refused are the empty text, a space, and a letter outside ASCII, here as its two UTF-8 bytes.
  for (std::string refused : {"", "very high", "hoch\xc3\xb6"}) EXPECT_FALSE(base::parseAutoOrName(refused));
  EXPECT_FALSE(base::parseAutoOrName(std::string(65, 'a')));
}

TEST(ReasoningBinding, holdsForTheSameModelOfAnUnchangedConnection) {
  ModelRef codex{{ProviderKind::codex, {}, {}}, "m"};
  ModelRef grok{{ProviderKind::grok, {}, {}}, "m"};
  EXPECT_TRUE(base::bindingMatches(codex, codex));
  // The model name is the same, so the provider alone makes the difference.
  EXPECT_FALSE(base::bindingMatches(codex, grok));

  ModelRef box{{ProviderKind::custom, "box", ConnectionDigest{1}}, "m"};
  ModelRef changed = box, unknown = box;
  changed.provider.digest = ConnectionDigest{2};
  unknown.provider.digest.reset();
  EXPECT_TRUE(base::bindingMatches(box, box));
  EXPECT_FALSE(base::bindingMatches(box, changed));
  // Without a digest nothing shows that the connection is unchanged, so even equal references
  // fail.
  EXPECT_FALSE(base::bindingMatches(unknown, unknown));
}

}  // namespace
}  // namespace tarv
