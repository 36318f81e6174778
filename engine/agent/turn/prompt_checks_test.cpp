/*
 * Tables of prompts pin down both checks, with the rejected ones chosen to fail at different
 * stages.
 */
#include "engine/agent/turn/prompt_checks.h"

#include <gtest/gtest.h>

namespace tarv::turn {
namespace {

TEST(PromptChecks, KnowGreetings) {
  for (const char* text : {"hi", "  Hello! ", "Good-Morning", "what's up?", "hey there", "thanks\n"})
    EXPECT_TRUE(isBareGreeting(text)) << text;
  for (const char* text : {"", "hey can you fix this", "hey, list my todos", "hi :)", "hi\nthere", "why?", "thanks, now run it"})
    EXPECT_FALSE(isBareGreeting(text)) << text;
}

TEST(PromptChecks, KnowPlainEnglish) {
  for (const char* text : {"Why is the build red?", "you're late", "The build fails. Fix it now please."})
    EXPECT_TRUE(readsAsEnglish(text)) << text;
  // In order, these fail by a backtick, a language's name, no cue word, fewer than five letters,
  // letters outside ASCII, and a second sentence without an English marker word.
  for (const char* text : {"Fix the `main` branch", "what is the Russian word", "Was ist das hier?", "the",
                           "Что the", "The build fails. Repariere das bitte sofort."})
    EXPECT_FALSE(readsAsEnglish(text)) << text;
}

}  // namespace
}  // namespace tarv::turn
