// The panel on the right.
#pragma once

#include "src/project/file_diff.h"
#include "src/project/file_text.h"
#include "src/state/sidebar.h"
#include "src/store/folios.h"

namespace tarv::app {

struct PanelTab {
  enum class Kind : std::uint8_t { review, files, browser, ios, folios, tasks, memory, document };
  Kind kind = Kind::review;
  std::uint32_t document = 0;
  bool operator==(const PanelTab& o) const {
    return kind == o.kind && (kind != Kind::document || document == o.document);
  }
};

// A changed file: by the open task, or else by anybody.
struct ReviewEntry {
  std::string path;  // below the open folder
  std::vector<diff::DiffLine> lines;
  std::size_t added = 0, removed = 0;
  bool running = false, failed = false, deleted = false;
};
struct ReviewState {
  std::size_t key = 0;  // of what `entries` was made from
  std::vector<ReviewEntry> entries;
  std::set<std::string> open;                                             // paths whose changes show
  std::map<std::string, std::shared_ptr<const project::FileDiff>> diffs;  // null while git is asked
  // "Undo?": the files as they were when the user was asked; `path` is empty for all.
  struct Undo {
    std::string folder, path;
    std::vector<project::FileStamp> files;
  };
  std::optional<Undo> undo;
  ui::BlockState blocks;  // of the list
  std::vector<std::size_t> block_keys;
};

struct FolderEntry {
  std::string name;
  bool is_folder = false;
};
struct OpenFile {
  std::string path;
  std::string note;  // stands below the text, or in its place: "Binary file"
  std::vector<project::SourceLine> lines;
  bool is_image = false;
};
struct FilesState {
  std::map<std::string, std::vector<FolderEntry>> listings;  // by the folder's path
  std::set<std::string> asked;                               // folders whose listing is on its way
  std::set<std::string> open_folders;
  std::string root;                             // the folder whose files were asked for; empty to ask anew
  std::string searched;                         // the folder that `all` belongs to
  std::optional<std::vector<std::string>> all;  // its files, for the search
  std::shared_ptr<OpenFile> file;               // null: the tree shows
  bool stale = false;                           // the folder may have changed since
  std::uint64_t loading = 0;                    // only the latest file that was asked for is shown
  ui::Entity<ui::TextInput> search;
};

struct FoliosState {
  std::vector<Folio> list;  // the open task's documents, the latest first
  std::string set;          // whose they are
  std::string asked;        // whose were asked for last
  std::optional<std::string> selected;
  ui::ScrollHandle tab_scroll;
  std::optional<Folio> editing;  // as it was when the editor opened
  std::string editing_set;
  bool shows_source = false;
  std::size_t slide = 0;
  std::optional<std::string> deleting;  // "Delete?"
  ui::Entity<ui::TextInput> editor;
};

struct RightPanelState {
  bool open = false;
  std::optional<Slide> slide;
  float width = 440;
  bool resizing = false;
  std::vector<PanelTab> tabs{PanelTab()};
  PanelTab tab;
  ui::ScrollHandle tab_scroll;
  ReviewState review;
  FilesState files;
  FoliosState folios;
  std::string preview_url;
  ui::Entity<ui::TextInput> preview_address;
  std::vector<std::string> nearby;  // documents of the open folder, for the add menu
};

}  // namespace tarv::app
