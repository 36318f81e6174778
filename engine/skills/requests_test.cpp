/*
 * Runs requestedNames over a table of prompts against one fixed list of skills and compares names
 * and order, covering each way of asking and the quotes, code, refusals and mentions that must
 * yield nothing.
 */
#include "engine/skills/requests.h"

#include <gmock/gmock.h>

namespace tarv::skills {
namespace {

TEST(SkillRequests, AreReadAsTheUserMeansThem) {
  std::vector<SkillEntry> skills;
  // The list is chosen for its overlaps: "pdf" begins "pdf-tools", and two names differ only in
  // case. Its order matters, since "Deploy" is expected for "$deploy".
  for (const char* name : {"pdf", "pdf-tools", "My docs", "Deploy", "deploy"})
    skills.push_back({.name = name});
  const std::pair<const char*, std::vector<std::string_view>> cases[] = {
      {"Use the PDF skill to fill this form", {"pdf"}},
      {" please, use my docs skill", {"My docs"}},
      {"use the pdf skills", {}},
      {"\"use the pdf skill\"", {}},
      {"I use the pdf skill", {}},
      {"/pdf summarise", {"pdf"}},
      {"/pdf-tools", {"pdf-tools"}},
      {"/pdfs", {}},
      {"Compare $pdf and $my docs.", {"pdf", "My docs"}},
      {"$pdf-tools, $pdf, $PDF", {"pdf-tools", "pdf"}},
      {"$deploy", {"Deploy"}},
      {"don't use $pdf", {}},
      {"Never run: $pdf", {}},
      {"cannot: $pdf", {"pdf"}},
      {"it's $pdf", {"pdf"}},
      {"`$pdf` '$pdf' \"$pdf\" “$pdf” \\$pdf @a$pdf @\"b $pdf\"", {}},
      {"```sh\n$pdf\n```\n~~~\n$pdf\n~~~\nbut $deploy", {"Deploy"}},
      {"``a ` $pdf`` ~$pdf", {"pdf"}},
      {"pay $5 (@x) $", {}},
      {"Apply skill `My docs` (from ...) to this request.\nApply skill `none`\nNow $pdf", {"My docs", "pdf"}},
      {"", {}},
  };
  // Streaming the prompt shows which row failed.
  for (const auto& [prompt, names] : cases) EXPECT_EQ(requestedNames(prompt, skills), names) << prompt;
}

}  // namespace
}  // namespace tarv::skills
