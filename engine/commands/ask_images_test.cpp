#include "engine/commands/ask_images.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "engine/base/files/test_folder.h"

namespace tarv::ask {
namespace {

TEST(AskImages, SayWhyOneIsNotAttached) {
  const TestFolder folder;
  folder.write("large.png", "\x89PNG\r\n\x1a\n");
  std::filesystem::resize_file(folder.path("large.png"), 65 << 20);
  folder.write("broken.jpg", "\xff\xd8\xff" + std::string(4 << 20, 'x'));
  folder.write("notes.png", "text");
  const std::pair<std::string, std::string> cases[] = {
      {folder.path("notes.png"), "unsupported image type"},
      {folder.path("large.png"),
       "large.png is 65.0 MiB, more than the 64 MiB tarv reads, so tarv did not attach it. Attach a smaller "
       "copy."},
      {folder.path("broken.jpg"),
       "broken.jpg is 4.0 MiB, more than a model takes, and tarv could not read it to make a smaller copy, "
       "so "
       "tarv did not attach it. Attach a smaller copy."},
      {folder.path(), "NotRegularFile"},
  };
  for (const auto& [path, answer] : cases) {
    const auto image = attachImage(path, 1, {});
    ASSERT_FALSE(image) << path;
    EXPECT_EQ(image.error().reason, answer);
  }
}

}  // namespace
}  // namespace tarv::ask
