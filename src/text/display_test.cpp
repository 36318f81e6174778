/*
 * Pins down the exact strings and limits of the display functions, and of the helpers from words.h
 * that handle letters and lengths. Most tests run through a table or a few literal cases, chosen
 * at the edges: empty input, the last allowed length, rounding, and characters of several bytes.
 */
#include "src/text/display.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "src/text/words.h"

namespace tarv {
namespace {

// Dots don't split a name but colons do, as "qwen2.5-coder:7b" shows. "models/" has nothing behind
// its slash and gives an empty name.
TEST(Display, SpellsModelNames) {
  const std::pair<const char*, const char*> cases[] = {
      {"gpt-4o", "GPT-4o"},
      {"openai/gpt-oss-120b", "GPT Oss 120b"},
      {"deepseek-r1", "DeepSeek r1"},
      {"claude-3-5-sonnet", "Claude 3 5 Sonnet"},
      {"qwen2.5-coder:7b", "Qwen2.5 Coder 7b"},
      {"GPT4", "Gpt4"},
      {"my_tool name", "My Tool Name"},
      {"models/", ""},
  };
  for (const auto& [id, name] : cases) EXPECT_EQ(brand::display_name(id), name);
}

// The model decides for a provider that hosts others' models, while a maker's own provider keeps
// its icon whatever the model is called. "llama-cpp" with "mine" gives none: the name of the
// runner is not taken for a maker.
TEST(Display, FindsProvidersIcons) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"OpenRouter", "anthropic/claude-x", "claude"},
      {"anthropic", "gpt-5", "claude"},
      {"my-llm", "gpt-oss-llama", "openai"},
      {"llama-cpp", "qwen-llama", "qwen"},
      {"llama-cpp", "mine", ""},
      {"siliconflow-cn", "glm-5", "siliconcloud"},
      {"github-copilot", "", "githubcopilot"},
      {"x", "y", ""},
  };
  for (const auto& [provider, model, icon] : cases)
    EXPECT_EQ(brand::provider_icon(provider, model), icon) << provider;
}

TEST(Display, ShortensNumbers) {
  EXPECT_EQ(words::format_cost(0), "$0");
  EXPECT_EQ(words::format_cost(0.004), "<$0.01");
  EXPECT_EQ(words::format_cost(1.5), "$1.50");
  // 1250 is exactly 1.25 thousand, a tie that goes to the even digit and gives "1.2K".
  const std::pair<std::uint64_t, const char*> counts[] = {
      {999, "999"}, {1000, "1K"}, {1250, "1.2K"}, {999'999, "1000K"}, {2'000'000, "2M"}};
  for (const auto& [number, shown] : counts) EXPECT_EQ(words::format_count(number), shown);
}

TEST(Display, FileUrlsLeadBack) {
  // Holds a space, "#", "%" and a letter of two bytes; left unescaped, "#" would cut the path on
  // the way back.
  const std::string path = "/home/ada/a b#1 é%.txt";
  EXPECT_EQ(words::file_url(path), "file:///home/ada/a%20b%231%20%C3%A9%25.txt");
  EXPECT_EQ(words::file_url_to_path(words::file_url(path)), path);
  EXPECT_EQ(words::file_url_to_path("file://server/share"), "");
  EXPECT_EQ(words::file_url_to_path("https://a.example/x"), "");
}

TEST(Display, KnowsMediaByTheirNames) {
  using enum words::MediaKind;
  EXPECT_EQ(words::media_kind_of_path("/a/photo.JPG"), image);
  EXPECT_EQ(words::media_kind_of_path("clip.WebM"), video);
  // The name begins with its only dot, and in the next case the ending belongs to a folder;
  // neither makes a file an image.
  EXPECT_EQ(words::media_kind_of_path("/a/.png"), other);
  EXPECT_EQ(words::media_kind_of_path("a.png/notes"), other);
}

TEST(Display, BubblesTakePlainTextOnly) {
  EXPECT_TRUE(words::is_bubble_text("Run `make`?\nIn /work"));
  EXPECT_TRUE(words::is_bubble_text(std::string(320, 'x')));
  // One character over the limit, which itself is still allowed.
  EXPECT_FALSE(words::is_bubble_text(std::string(321, 'x')));
  // The three bytes are U+202E, which makes the text after it run from right to left.
  EXPECT_FALSE(words::is_bubble_text("a\xe2\x80\xaetxt.exe")) << "turned around";
  // Nine lines with only eight newlines: the unfinished last line counts.
  EXPECT_FALSE(words::is_bubble_text("1\n2\n3\n4\n5\n6\n7\n8\n9"));
}

TEST(Words, LettersOfManyAlphabets) {
  // The sigma at the end of the word becomes the plain "σ", not the final form, and "Ǆ" stays as
  // it is.
  EXPECT_EQ(words::folded("ÀÖ Żółć ΑΊΣ ЁЖ Ж Ǆ 中文"), "àö żółć αίσ ёж ж Ǆ 中文");
  EXPECT_EQ(words::capitalized("élan"), "Élan");
  EXPECT_EQ(words::capitalized("ждать"), "Ждать");
  // A capital may be longer than its letter, so the result can't be written over the input in
  // place.
  EXPECT_EQ(words::capitalized("ß"), "SS");
  EXPECT_EQ(words::capitalized("中"), "中");
  EXPECT_EQ(words::capitalized(""), "");
}

TEST(Words, CutBetweenCharacters) {
  EXPECT_EQ(words::clip_chars("äöüß", 4), "äöüß");
  // clip_chars counts the ellipsis within the limit, so two letters are left of three;
  // truncate_chars keeps three and adds its dots on top.
  EXPECT_EQ(words::clip_chars("äöüß", 3), "äö…");
  EXPECT_EQ(words::truncate_chars("äöüß", 3), "äöü...");
  // U+3000 here and U+00A0 in the next case are white space outside ASCII, which a check of single
  // bytes would miss.
  EXPECT_EQ(words::one_line("  a\n\tb\u3000c "), "a b c");
  EXPECT_EQ(words::remove_whitespace(" a\u00a0b\n"), "ab");
  EXPECT_EQ(words::first_line_snippet("\n \n  word \nmore"), "word");
  EXPECT_EQ(words::count_chars(words::first_line_snippet(std::string(81, 'x'))), 80u);
}

}  // namespace
}  // namespace tarv
