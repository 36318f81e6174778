/*
 * Runs the folio functions on real files below a temporary home folder. One test follows names and
 * ids through saving, finding, listing and deleting; the other puts files there by hand to see how
 * reading fills in or skips them.
 */
#include "src/store/folios.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/base/files/home.h"
#include "engine/base/files/test_folder.h"

namespace tarv::folios {
namespace {

// The destructor's body runs before folder_ is destroyed, so the override is gone before the
// folder is.
class Folios : public testing::Test {
 protected:
  Folios() { home::setOverride(folder_.path()); }
  ~Folios() override { home::setOverride(""); }
  TestFolder folder_;
};

TEST_F(Folios, KeepsOneFileForEachTitle) {
  const Folio first = save_folio("task-1", "", " Q3 Report: Sales! ", " HTML ", " body ").value();
  EXPECT_EQ(first.id, "q3-report-sales");
  EXPECT_EQ(first.kind, "html");
  EXPECT_EQ(save_folio("task-1", first.id, "Renamed", "", "").value().version, 2u);
  // Titles that would share a name without their digests.
  std::set<std::string> ids;
  const std::string longer(60, 'x');
  // The 39th character of its slug is the hyphen after "service", just where slug cuts.
  const std::string cut_at_a_blank = "Migration plan for the payment service to the new database cluster";
  for (const std::string& title :
       {std::string("计划"), std::string("Бюджет"), longer + "1", longer + "2", cut_at_a_blank}) {
    const Folio saved = save_folio("task-1", "", title, "", title).value();
    ids.insert(saved.id);
    EXPECT_EQ(find_folio("task-1", saved.id), saved) << "its id leads back to it";
  }
  EXPECT_EQ(ids.size(), 5u);
  // Five titles and the first folio, whose second save replaced its file.
  EXPECT_EQ(list_folios("task-1").size(), 6u);
  EXPECT_TRUE(list_folios("task-2").empty());
  EXPECT_TRUE(delete_folio("task-1", first.id).value());
  EXPECT_FALSE(delete_folio("task-1", first.id).value());
}

TEST_F(Folios, ReadsWhatOthersWrote) {
  ASSERT_TRUE(save_folio("", "b", "", "", ""));
  folder_.write("folios/default/a.json", R"({"id": "x", "updated_ms": -1})");
  folder_.write("folios/default/c.json", "[]");
  const auto list = list_folios("");
  ASSERT_EQ(list.size(), 2u);
  // -1 is no unsigned number, so updated_ms falls back to 0 and this folio sorts last.
  EXPECT_EQ(list[1], (Folio{.id = "x", .title = "Untitled", .kind = "markdown"}));
}

}  // namespace
}  // namespace tarv::folios
