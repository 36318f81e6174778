/*
 * Shows what changed in one file as coloured rows, and sets changed files back through git. For
 * the rows git is asked first, and the caller's own lines serve only when it has nothing to show;
 * the rows are then limited, made fit for display and coloured in order. Setting back takes two
 * calls: the first hands out a stamp for each file, the second stamps the files again and leaves
 * alone those whose stamp differs. The stamps must therefore be taken before the user is asked.
 */
#include "src/project/file_diff.h"

#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/project/file_text.h"
#include "src/project/git.h"

namespace tarv::project {
namespace {

constexpr std::size_t most_rows = 400;

// What a hunk's header says behind its second "@@".
DiffRow hunk_row(std::string_view header, std::uint32_t& old_line, std::uint32_t& new_line) {
  // From "@@ -10,7 +12,8 @@ fn main()" this leaves "-10,7 +12,8" as ranges and "fn main()" as
  // section, and the lines count on from 10 and 12. The minimum is needed because removing more
  // than there is would be undefined.
  header.remove_prefix(std::min<std::size_t>(header.size(), 3));
  const std::size_t end = header.find(" @@");
  std::string_view ranges = header.substr(0, end);
  old_line = new_line = 1;
  while (!ranges.empty()) {
    const std::string_view range = text::next(ranges, ' ');
    if (range.starts_with('-')) old_line = diff::hunk_start(range);
    if (range.starts_with('+')) new_line = diff::hunk_start(range);
  }
  // Without a second "@@" the sum end + 3 would wrap round to 2 and take part of the ranges for
  // the section.
  const std::string_view section = end == header.npos ? "" : header.substr(end + 3);
  return {.kind = '@', .text = std::string(text::trim(section))};
}

std::vector<DiffRow> read_diff(std::string_view diff) {
  std::vector<DiffRow> rows;
  // The counters also keep out the file's header, whose "---" and "+++" lines would otherwise pass
  // for changes.
  std::uint32_t old_line = 0, new_line = 0;  // 0: before the first hunk
  while (!diff.empty()) {
    std::string_view line = text::next(diff, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line.starts_with("@@")) {
      rows.push_back(hunk_row(line, old_line, new_line));
    } else if (new_line > 0 && !line.empty() && text::isOneOf(line.substr(0, 1), {" ", "-", "+"})) {
      DiffRow row{.kind = line[0], .text = std::string(line.substr(1))};
      // A line that stayed moves both counters on. From 10 and 12, the lines " a", "-b", "+c" get
      // 10 and 12, then 11 and none, then none and 13.
      if (row.kind != '+') row.old_line = old_line++;
      if (row.kind != '-') row.new_line = new_line++;
      rows.push_back(std::move(row));
    }
  }
  return rows;
}

// Shows each line as added. The preview is bounded, and a binary or unreadable file has no text in
// it, so it gives no rows.
std::vector<DiffRow> new_file(const std::string& path) {
  std::vector<DiffRow> rows;
  const TextPreview preview = read_text_preview(path);
  std::string_view rest = preview.text;
  for (std::uint32_t number = 1; !rest.empty(); number++) {
    std::string_view line = text::next(rest, '\n');
    if (line.ends_with('\r')) line.remove_suffix(1);
    rows.push_back({.kind = '+', .new_line = number, .text = std::string(line)});
  }
  return rows;
}

std::vector<DiffRow> ask_git(const std::string& folder, const std::string& path) {
  const auto git = Git::open(folder);
  if (!git) return {};
  // The rows are told apart by their first character, so colours must be off, and so must outside
  // diff programs and text converters. Literal pathspecs keep a "*" in a file's name from matching
  // other files.
  const auto diff = [&](std::string_view against) {
    return git->look({"--literal-pathspecs", "diff", against, "-U3", "--no-color", "--no-ext-diff",
                      "--no-textconv", "--", path});
  };
  // Before the first commit there is no HEAD to compare with; the index can still be shown then.
  // It also serves when a change is staged but the file itself is back at the last commit.
  for (const char* against : {"HEAD", "--cached"}) {
    if (const auto text = diff(against); text && !text->empty()) return read_diff(*text);
  }
  // Names the path only if it is untracked and not ignored; a tracked file without changes ends
  // here with no rows.
  const auto unknown =
      git->look({"--literal-pathspecs", "ls-files", "--others", "--exclude-standard", "--", path});
  if (!unknown || text::trim(*unknown).empty()) return {};
  return new_file(paths::join({folder, path}));
}

// A missing file keeps the zeros, so one that was gone when the user was asked and is still gone
// compares as unchanged.
FileStamp stamp_of(const std::string& folder, std::string path) {
  const auto info = fs::statPath(fs::here, paths::join({folder, path}));
  FileStamp stamp{.path = std::move(path)};
  if (info) {
    stamp.changed_ns = info->modifiedNs;
    stamp.size = info->size;
  }
  return stamp;
}

}  // namespace

FileDiff file_diff(const std::string& folder, const std::string& path, std::vector<diff::DiffLine> known) {
  FileDiff out{.rows = ask_git(folder, path)};
  if (out.rows.empty()) {
    // These rows have no line numbers; both stay 0.
    for (diff::DiffLine& line : known) out.rows.push_back({.kind = line.sign, .text = std::move(line.line)});
  }
  // Cut before colouring, so a huge diff costs no more than 400 rows of it.
  if (out.rows.size() > most_rows) {
    out.more = out.rows.size() - most_rows;
    out.rows.resize(most_rows);
  }
  const syntax::Language language = syntax::language_of(paths::name(path));
  // Carried from row to row, so the rows must be coloured in their order. The text is brought into
  // its display form first, since the tokens belong to what is drawn.
  syntax::LineState state;
  for (DiffRow& row : out.rows) {
    if (row.kind == '@') continue;
    row.text = display_line(row.text);
    row.tokens = syntax::highlight(row.text, language, state);
  }
  return out;
}

std::vector<FileStamp> revertible_files(const std::string& folder, const std::string& only) {
  const auto git = Git::open(folder);
  if (!git) return {};
  // The diff names no commit, so it compares the files with the index, which is also what the
  // checkout in revert_files restores from. Names end in a zero byte and come unquoted, whatever
  // characters they hold.
  const std::string_view where = only.empty() ? "." : std::string_view(only);
  // Not those that the index knows only by name, of which it has no content, nor unmerged ones.
  const auto names = git->look({"--literal-pathspecs", "diff", "--name-only", "--diff-filter=au",
                                "--relative", "-z", "--no-ext-diff", "--ignore-submodules=all", "--", where});
  std::vector<FileStamp> files;
  std::string_view rest = names ? std::string_view(*names) : std::string_view();
  while (!rest.empty()) files.push_back(stamp_of(folder, std::string(text::next(rest, '\0'))));
  return files;
}

Outcome<std::vector<std::string>> revert_files(const std::string& folder,
                                               const std::vector<FileStamp>& files) {
  constexpr std::size_t at_once = 50;
  const auto git = Git::open(folder);
  if (!git) return told("This folder is in no git repository.");
  std::vector<std::string> kept, reverted;
  // Sets back the files gathered so far and empties the list for the next batch. With none
  // gathered git isn't run. If a batch fails, those before it stay set back.
  const auto revert = [&]() -> Outcome<> {
    if (reverted.empty()) return {};
    const auto done = git->act({"--literal-pathspecs", "checkout", "--"}, reverted);
    reverted.clear();
    if (!done) return told(i18n::tr_args("Git error: {error}", {{"error", errorMessage(done.error())}}));
    if (!done->succeeded()) return told(std::string(text::trim(done->errorOutput)));
    return {};
  };
  // The stamp is taken anew just before the batch. 120 unchanged files go as 50, 50 and, after the
  // loop, 20.
  for (const FileStamp& file : files) {
    (stamp_of(folder, file.path) == file ? reverted : kept).push_back(file.path);
    if (reverted.size() == at_once) TRY(revert());
  }
  TRY(revert());
  return kept;
}

}  // namespace tarv::project
