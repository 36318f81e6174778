/*
 * Moves a turn's files from their state on one side of the turn to that on the other. run() checks
 * that the root and the saved objects are there, compares the disk with both sides to find
 * conflicts, and only then restores file by file. A restored file is noted in turn_, which
 * save_turn writes to the task's list and the caller gets back; others are counted as kept or
 * listed as failed. Whether it is an undo or a redo is settled once, by whether the turn has an
 * `undone` list, and target() and expected() swap the sides accordingly.
 */
#include "src/checkpoints/undo.h"

#include "engine/base/files/paths.h"
#include "engine/base/text/text.h"
#include "src/checkpoints/object_reader.h"
#include "src/checkpoints/project_files.h"
#include "src/checkpoints/turns_file.h"
#include "src/text/i18n.h"

namespace tarv::checkpoints {

namespace {

// turn_time gives milliseconds, and remove_new_folders is given nanoseconds: 1799999999999 becomes
// 1799999999999000000, which still fits a signed 64-bit number.
constexpr std::int64_t ns_in_ms = 1'000'000;

std::string why_unreadable(const Kept<bool>& found) {
  if (!found && found.error() == SkipReason::no_git)
    return i18n::tr("Undo needs Git, which is not installed.");
  if (!found && found.error() == SkipReason::slow)
    return i18n::tr_args("Git error: {error}", {{"error", i18n::tr("timed out")}});
  return i18n::tr("The saved files for this turn have expired.");
}

// Good for one run(), which moves the turn and the failures out of the object.
class Undoing {
 public:
  Undoing(std::string task, TurnCheckpoint turn, UndoMode mode, const Conflict& agreed)
      : task_(std::move(task)),
        turn_(std::move(turn)),
        mode_(mode),
        may_replace_(agreed.changed_since.begin(), agreed.changed_since.end()),
        may_undo_(agreed.shared.begin(), agreed.shared.end()),
        is_redo_(turn_.undone.has_value()),
        files_(is_redo_ ? *turn_.undone : turn_.changes),
        store_(turn_) {}

  std::expected<Undone, UndoState> run() {
    // If the root now resolves to another path, a link has taken the place of a folder, and the
    // files would go into a different tree.
    const auto real = fs::realPathOfFolder(turn_.root);
    auto root = real && *real == turn_.root ? fs::openDir(fs::here, *real) : fail(Error::FileNotFound);
    if (!root)
      return std::unexpected(i18n::tr("Nothing was changed. The project folder could not be opened."));
    root_ = std::move(*root);
    // The objects are looked for before the first file changes, so an expired turn doesn't end
    // half undone.
    const Kept<bool> found = store_.has_turn(turn_.id) ? holds_objects(store_, objects()) : false;
    if (found.value_or(false)) reader_ = ObjectReader::start(store_);
    if (!reader_) return std::unexpected(why_unreadable(found));

    Conflict conflict = find_conflict();
    if (mode_ != UndoMode::other_files && !is_agreed(conflict)) return std::unexpected(std::move(conflict));
    if (mode_ == UndoMode::other_files) {
      left_alone_.insert(conflict.changed_since.begin(), conflict.changed_since.end());
      left_alone_.insert(conflict.shared.begin(), conflict.shared.end());
    }
    // What goes makes room first: a folder may have taken the place of a file.
    for (const bool goes : {true, false}) {
      for (const CheckpointFile& file : files_) {
        // Files without a target go in the first round. If the turn replaced the file `place` by
        // `place/inside`, undo must remove the inner file before `place` can come back.
        if (!target(file) == goes) restore(file);
      }
    }
    // After a full redo the list is empty, and unsetting it makes the next run an undo. Files that
    // were kept or failed stay listed, so the next run is a redo again.
    if (turn_.undone && turn_.undone->empty()) turn_.undone = std::nullopt;
    (void)save_turn();
    return Undone{std::move(turn_), kept_, std::move(failed_)};
  }

 private:
  using State = std::optional<FileState>;
  // Undoing an edit from A to B wants A and expects B on the disk; redoing it wants B and expects
  // A.
  const State& target(const CheckpointFile& file) const { return is_redo_ ? file.after : file.before; }
  const State& expected(const CheckpointFile& file) const { return is_redo_ ? file.before : file.after; }

  std::set<std::string> objects() const {
    std::set<std::string> ids;
    for (const CheckpointFile& file : files_) {
      for (const State& state : {file.before, file.after}) {
        if (state) ids.insert(state->object);
      }
    }
    return ids;
  }

  DiskFile load(const State& state) {
    if (!state) return {};
    auto content = reader_->read(state->object);
    if (!content) return {.kind = DiskFile::unreadable};
    return {.kind = state->is_link() ? DiskFile::link : DiskFile::file,
            .content = std::move(*content),
            .is_program = state->is_program(),
            .is_private = state->is_private()};
  }

  Conflict find_conflict() {
    Conflict out;
    for (const CheckpointFile& file : files_) {
      const DiskFile now = read_disk_file(root_, file.path);
      // A file that already has its target content is no conflict, whoever put it there. Shared
      // files are asked about at undo only.
      if (!now.same_content(load(expected(file))) && !now.same_content(load(target(file)))) {
        out.changed_since.push_back(file.path);
      } else if (!is_redo_ && std::ranges::find(turn_.shared, file.path) != turn_.shared.end()) {
        out.shared.push_back(file.path);
      }
    }
    return out;
  }

  bool is_agreed(const Conflict& conflict) const {
    const auto may_replace = [&](const std::string& path) { return may_replace_.contains(path); };
    // Leave to replace a file includes leave to undo it when it is shared.
    const auto may_undo = [&](const std::string& path) {
      return may_undo_.contains(path) || may_replace(path);
    };
    return std::ranges::all_of(conflict.changed_since, may_replace) &&
           std::ranges::all_of(conflict.shared, may_undo);
  }

  void restore(const CheckpointFile& file) {
    if (left_alone_.contains(file.path)) {
      kept_++;
      return;
    }
    // Read again, since the file may have changed after find_conflict looked.
    const DiskFile now = read_disk_file(root_, file.path), wanted = load(target(file));
    if (wanted.kind == DiskFile::unreadable) return failed_.push_back(file.path);
    // Nothing to write, but the record must still say that this file has changed sides.
    if (now == wanted) return note(file, expected(file));
    if (now.same_content(load(expected(file)))) {
      if (replace(file, now, wanted)) note(file, expected(file));
    } else if (may_replace_.contains(file.path)) {
      replace_edited(file, now, wanted);
    } else {
      kept_++;  // changed in the last moment
    }
  }

  bool replace(const CheckpointFile& file, const DiskFile& now, const DiskFile& wanted) {
    // `now` goes along so that a change between the read and the replacement shows up as
    // changed_meanwhile; the file is then kept.
    const Replaced done = replace_disk_file(root_, file.path, now, wanted, new_turn_id());
    if (done == Replaced::failed) failed_.push_back(file.path);
    if (done == Replaced::changed_meanwhile) kept_++;
    if (done == Replaced::done && wanted.kind == DiskFile::absent)
      remove_new_folders(root_, file.path, static_cast<std::int64_t>(turn_time(turn_.id)) * ns_in_ms);
    return done == Replaced::done;
  }

  // What the user wrote since is in the store and in the turn's record before it goes.
  void replace_edited(const CheckpointFile& file, const DiskFile& now, const DiskFile& wanted) {
    State was;
    // The order is content, then record, then replacement. If one of them fails, this copy takes
    // the note back, and the save at the end of run() writes the list from it.
    const TurnCheckpoint before = turn_;
    const bool is_saved = save_content(now, was) && (note(file, was), save_turn());
    if (!is_saved) failed_.push_back(file.path);
    if (!is_saved || !replace(file, now, wanted)) turn_ = before;
  }

  bool save_content(const DiskFile& now, State& was) {
    if (now.kind == DiskFile::unreadable) return false;
    // `was` stays empty, which is the state of a file that isn't there.
    if (now.kind == DiskFile::absent) return true;
    // Flushed to the disk, as this may soon be the only copy of what the user wrote.
    const auto saved = store_.git({"-c", "core.fsync=all", "hash-object", "-w", "--no-filters", "--stdin"},
                                  within_seconds(30), now.content);
    if (!saved) return false;
    const std::string id(text::trim(*saved));
    const char* mode = now.kind == DiskFile::link ? "120000" : now.is_program ? "100755" : "100644";
    was = FileState{mode, id};
    if (now.is_private) was->set_private();
    // The name keeps the object from being cleared away, and it lies below the turn's own so that
    // both go together.
    return store_.write_ref("turn/" + turn_.id + "/saved-" + id, id).has_value();
  }

  // The file is back: `was` is what stood there.
  void note(const CheckpointFile& file, const State& was) {
    const auto same_path = [&](const CheckpointFile& each) { return each.path == file.path; };
    // Example: the turn changed `old` to `agent`, and the user made it `mine`. Undo notes {path,
    // old, mine}, so a redo expects `old` and brings `mine`.
    if (!is_redo_) {
      if (!turn_.undone) turn_.undone.emplace();
      turn_.undone->push_back({file.path, file.before, was});
      return;
    }
    std::erase_if(*turn_.undone, same_path);
    // The next Undo brings what the user had written in between.
    const auto change = std::ranges::find_if(turn_.changes, same_path);
    if (change != turn_.changes.end()) change->before = was;
  }

  bool save_turn() const {
    bool is_listed = false;  // the oldest turns leave the list
    const auto saved = change_turns(task_, [&](Turns& turns) {
      const auto stored = turns.find(turn_.ord);
      // The id is compared too, because the ord alone doesn't prove that it is the same turn. Only
      // the two members that change here are copied; the rest stays as the list has it.
      is_listed = stored != turns.end() && stored->second.id == turn_.id;
      if (!is_listed) return;
      stored->second.changes = turn_.changes;
      stored->second.undone = turn_.undone;
    });
    return saved && is_listed;
  }

  const std::string task_;
  TurnCheckpoint turn_;
  const UndoMode mode_;
  const std::set<std::string> may_replace_, may_undo_;  // the user has said so
  const bool is_redo_;
  // A copy, since note() changes turn_ while run() walks through these. It is built from turn_ and
  // is_redo_, which must therefore be declared above it.
  const std::vector<CheckpointFile> files_;
  const Store store_;
  fs::Folder root_;
  std::optional<ObjectReader> reader_;
  std::set<std::string> left_alone_;
  std::size_t kept_ = 0;
  std::vector<std::string> failed_;
};

}  // namespace

std::string Undone::message() const {
  std::string text;
  // With 2 kept and a.txt failed, the English text is "2 files kept. Could not change: a.txt".
  if (kept == 1) text = i18n::tr("1 file kept.");
  if (kept > 1) text = i18n::tr_args("{n} files kept.", {{"n", std::to_string(kept)}});
  if (!failed.empty()) {
    if (!text.empty()) text += ' ';
    text += i18n::tr_args("Could not change: {files}", {{"files", join_file_names(failed)}});
  }
  return text;
}

std::string join_file_names(const std::vector<std::string>& names) {
  constexpr std::size_t most = 8;
  std::string out;
  for (const std::string& name : std::span(names).first(std::min(names.size(), most)))
    out += (out.empty() ? "" : ", ") + name;
  // Ten names give the first eight and then "and 2 more".
  if (names.size() > most)
    out += ", " + i18n::tr_args("and {n} more", {{"n", std::to_string(names.size() - most)}});
  return out;
}

std::expected<Undone, UndoState> undo_or_redo(const std::string& task, TurnCheckpoint turn, UndoMode mode,
                                              const Conflict& agreed) {
  return Undoing(task, std::move(turn), mode, agreed).run();
}

}  // namespace tarv::checkpoints
