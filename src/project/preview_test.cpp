/*
 * Checks with tables how addresses are completed and where links lead. The second test builds a
 * small project on the disk, because the answer depends on which files exist, on their endings and
 * on their modes.
 */
#include "src/project/preview.h"

#include <gtest/gtest.h>

#include "engine/base/files/test_folder.h"

namespace tarv::preview {
namespace {

TEST(Preview, MakesAddressesWhole) {
  // The cases run from trimmed text over ports and local hosts to paths. In the path, "#" becomes
  // "%23" and "%" becomes "%25": it is a name on the disk, where "%20" is plain text and not a
  // space.
  const std::pair<const char*, const char*> cases[] = {
      {"  https://a.example/x ", "https://a.example/x"},
      {":3000", "http://localhost:3000"},
      {":30a", "https://:30a"},
      {"localhost:8080/app", "http://localhost:8080/app"},
      {"0.0.0.0:5173", "http://localhost:5173"},
      {"[::1]:4000", "http://[::1]:4000"},
      {"intranet", "https://intranet"},
      {"/srv/C#/50%20off.html", "file:///srv/C%23/50%2520off.html"},
      {"  ", ""},
  };
  for (const auto& [text, address] : cases) EXPECT_EQ(normalize_address(text), address);
}

TEST(Preview, LeadsLinksToTheirFiles) {
  using enum LinkTarget::Kind;
  const TestFolder folder;
  ASSERT_TRUE(fs::makePathRecursive(folder.path("src")));
  ASSERT_TRUE(fs::makePathRecursive(folder.path("public")));
  folder.write("src/main.rs", "");
  folder.write("a b.txt", "");
  // The capitals check that the ending is compared without regard to case; the mode has no part in
  // it.
  folder.write("setup.SH", "");
  // This one has no ending, so the execute bits alone must give it away.
  folder.write("tool", "", 0755);
  folder.write("public/index.html", "");
  // Neither "index.html" nor "dist/index.html" exists here, so the search reaches "public".
  EXPECT_EQ(find_index_html(folder.path()), "file://" + folder.path("public/index.html"));
  const std::string local = "file://";
  // "tarv-file:src" exists but is a folder, so it counts as a missing file. "install.sh" isn't
  // there either, and must not be taken for a site. The same page that a project link would show
  // in the window is an address when it comes as a file URL.
  const std::tuple<std::string, LinkTarget::Kind, std::string> cases[] = {
      {"tarv-file:src/main.rs", file, folder.path("src/main.rs")},
      {"src/main.rs:12", file, folder.path("src/main.rs")},
      {"src/main.rs#L3", file, folder.path("src/main.rs")},
      {"a%20b.txt", file, folder.path("a b.txt")},
      {"tarv-file:src", missing_file, "src"},
      {"tarv-file:src/main.rs:12", file, folder.path("src/main.rs")},
      {"README.md", missing_file, "README.md"},
      {"install.sh", missing_file, "install.sh"},
      {"#setup", nothing, ""},
      {"www.a.example/x", address, "https://www.a.example/x"},
      {local + folder.path("setup.SH"), reveal, folder.path("setup.SH")},
      {local + folder.path("tool"), reveal, folder.path("tool")},
      {local + folder.path("setup.SH#usage"), reveal, folder.path("setup.SH")},
      {local + folder.path("tool?x"), reveal, folder.path("tool")},
      {"file://server/share/tool", nothing, ""},
      {local + folder.path("public/index.html"), address, local + folder.path("public/index.html")},
      {"mailto:a@b.example", address, "mailto:a@b.example"},
      {"localhost:3000", address, "http://localhost:3000"},
      {"javascript:alert(1)", nothing, ""},
      {"", nothing, ""},
  };
  for (const auto& [link, kind, target] : cases) {
    // The link is printed on failure, as the loop would otherwise not tell which case went wrong.
    EXPECT_EQ(resolve_link(link, folder.path()), (LinkTarget{kind, target})) << link;
  }
}

}  // namespace
}  // namespace tarv::preview
