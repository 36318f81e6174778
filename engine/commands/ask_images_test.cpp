#include "engine/commands/ask_images.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/base/files/test_folder.h"

namespace tarv::ask {
namespace {

TEST(AskImages, AreRefusedBeforeTheyAreReadWhole) {
  const TestFolder folder;
  folder.write("large.png", "\x89PNG\r\n\x1a\n");
  std::filesystem::resize_file(folder.path("large.png"), 21 << 20);
  folder.write("notes.png", "text");
  const std::pair<std::string, std::string> cases[] = {
      {folder.path("notes.png"), "unsupported image type"},
      {folder.path("large.png"),
       "large.png is 21.0 MiB, more than the 20 MiB tarv keeps of an image, so tarv did not attach it. "
       "Attach a smaller copy."},
      {folder.path(), "NotRegularFile"},
  };
  for (const auto& [path, answer] : cases) {
    const auto image = attachImage(path, 1);
    ASSERT_FALSE(image) << path;
    EXPECT_EQ(image.error().reason, answer);
  }
}

}  // namespace
}  // namespace tarv::ask
