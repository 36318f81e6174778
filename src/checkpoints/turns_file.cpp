/*
 * Stores a task's turns as one JSON array in <task>.json below the stores' `turns` folder and
 * reads them back. Reading and changing go through the same lock, and change_turns holds it from
 * the read to the atomic write, so two windows can't overwrite each other's turns. The to_json and
 * read_ functions are two halves of one format and must change together. Reading is lenient with a
 * single entry, which is dropped or given defaults, but strict with the whole: text that is no
 * JSON array is an error.
 */
#include "src/checkpoints/turns_file.h"

#include "engine/base/files/durable.h"
#include "engine/base/files/home.h"
#include "engine/base/files/lock_file.h"
#include "engine/base/json/json.h"
#include "engine/base/system/env.h"
#include "engine/base/text/text.h"
#include "src/checkpoints/store.h"

namespace tarv::checkpoints {

namespace {

// The position is the number of the SkipReason, both in writing and in reading, so the order must
// follow that type: `too-large` stands for the value 2.
constexpr std::array<std::string_view, 5> reasons{"no-git", "home", "too-large", "slow", "failed"};
constexpr std::size_t most_turns = 200;

// A missing state becomes null: a new file is [path, null, [mode, object]], a deleted one [path,
// [mode, object], null].
json::Value to_json(const std::vector<CheckpointFile>& changes) {
  const auto state = [](const std::optional<FileState>& state) {
    return state ? json::Value(json::Array{state->mode, state->object}) : json::Value();
  };
  json::Array out;
  for (const CheckpointFile& change : changes)
    out.emplace_back(json::Array{change.path, state(change.before), state(change.after)});
  return out;
}

json::Value to_json(const std::vector<std::string>& texts) {
  return json::Array(texts.begin(), texts.end());
}

// Only the last part of the store's path is written; read_turn joins it to stores_folder() again.
json::Value to_json(const TurnCheckpoint& turn) {
  return json::Object{
      {"id", turn.id},
      {"ord", turn.ord},
      {"prompt", turn.prompt},
      {"root", turn.root},
      {"store", turn.store.empty() ? json::Value() : json::Value(paths::name(turn.store))},
      {"changes", to_json(turn.changes)},
      {"shared", to_json(turn.shared)},
      {"skipped", turn.skipped},
      {"leftOut", turn.left_out},
      {"why", turn.why ? json::Value(reasons[static_cast<std::size_t>(*turn.why)]) : json::Value()},
      {"undone", turn.undone ? to_json(*turn.undone) : json::Value()},
      {"told", to_json(turn.told)}};
}

std::vector<CheckpointFile> read_changes(const json::Value* value) {
  const auto state = [](const json::Array& change, std::size_t at) -> std::optional<FileState> {
    // Null, or a place past the array's end, gives no state.
    const json::Array* pair = at < change.size() ? change[at].array() : nullptr;
    if (!pair || pair->size() < 2 || !(*pair)[0].string() || !(*pair)[1].string()) return {};
    return FileState{*(*pair)[0].string(), *(*pair)[1].string()};
  };
  std::vector<CheckpointFile> changes;
  if (!value || !value->array()) return changes;
  for (const json::Value& each : *value->array()) {
    const json::Array* change = each.array();
    if (change && !change->empty() && change->front().string())
      changes.push_back({*change->front().string(), state(*change, 1), state(*change, 2)});
  }
  return changes;
}

std::vector<std::string> read_texts(const json::Value* value) {
  std::vector<std::string> texts;
  if (!value || !value->array()) return texts;
  for (const json::Value& each : *value->array()) {
    if (each.string()) texts.push_back(*each.string());
  }
  return texts;
}

std::optional<TurnCheckpoint> read_turn(const json::Value& value) {
  // A turn without a number in `ord` or a fit id is dropped whole; the other members fall back to
  // empty values.
  const json::Value* ord = value.find("ord");
  const auto number = ord ? ord->unsignedInteger() : std::nullopt;
  const std::string id(json::textMember(value, "id")), store(json::textMember(value, "store"));
  // Both become names of files.
  if (!number || !text::isName(id, 100) || (!store.empty() && !text::isName(store, 100, ""))) return {};
  TurnCheckpoint turn{.id = id,
                      .ord = *number,
                      .prompt = std::string(json::textMember(value, "prompt")),
                      .root = std::string(json::textMember(value, "root")),
                      .store = store.empty() ? "" : paths::join({stores_folder(), store}),
                      .changes = read_changes(value.find("changes")),
                      .shared = read_texts(value.find("shared")),
                      .told = read_texts(value.find("told"))};
  const json::Value* skipped = value.find("skipped");
  if (skipped) turn.skipped = skipped->unsignedInteger().value_or(0);
  const json::Value* left_out = value.find("leftOut");
  turn.left_out = left_out && left_out->boolean().value_or(false);
  const auto reason = std::ranges::find(reasons, json::textMember(value, "why"));
  if (reason != reasons.end()) turn.why = static_cast<SkipReason>(reason - reasons.begin());
  // An empty array still counts as undone. Null, which to_json writes for a turn that is not
  // undone, leaves the member unset.
  const json::Value* undone = value.find("undone");
  if (undone && undone->array()) turn.undone = read_changes(undone);
  return turn;
}

Result<Turns> read_list(const fs::Folder& folder, const std::string& name) {
  // A missing file gives an empty list; other failures are passed on to the caller.
  const auto text = TRY(fs::ifExists(fs::readFile(folder, name, {.limit = 256u << 20})));
  Turns turns;
  if (!text) return turns;
  const json::Value list = TRY(json::parse(*text));
  if (!list.array()) return fail(Error::SyntaxError);
  for (const json::Value& each : *list.array()) {
    // Should two entries share an ord, the later one stays.
    if (auto turn = read_turn(each)) turns.insert_or_assign(turn->ord, std::move(*turn));
  }
  return turns;
}

// The open folder of all lists. While it is held nobody else reads or changes one.
struct Lists {
  // Members are destroyed in reverse order, so the lock is released before its folder is closed.
  fs::Folder folder;
  fs::LockFile lock;
};
Result<Lists> lock_lists() {
  // Another holder is waited for up to ten seconds; then the whole operation fails.
  constexpr std::int64_t patience_ms = 10'000;
  const auto home = TRY(HomeDir::open(env::homeDir().value_or(""), HomeDir::Access::own));
  const auto stores = TRY(durable::openPrivateDir(home.folder, "checkpoints"));
  auto folder = TRY(durable::openPrivateDir(stores, "turns"));
  auto lock = TRY(fs::acquireLockFile(folder, "lock", patience_ms));
  return Lists{std::move(folder), std::move(lock)};
}

Result<std::string> list_name(const std::string& task) {
  // The task becomes a file name, so `../t` is refused. 199 characters and `.json` make 204, below
  // the 255 that file systems commonly allow.
  if (!text::isName(task, 199)) return fail(Error::InvalidPath);
  return task + ".json";
}

}  // namespace

Result<Turns> load_turns(const std::string& task) {
  const std::string name = TRY(list_name(task));
  // Most tasks have no list: look before anything is made.
  const std::string path = paths::join({stores_folder(), "turns", name});
  // Only a missing file ends it here; after any other error the locked read has the last word.
  if (const auto info = fs::statPath(fs::here, path); !info && info.error() == Error::FileNotFound)
    return Turns();
  const Lists lists = TRY(lock_lists());
  return read_list(lists.folder, name);
}

Result<> change_turns(const std::string& task, const std::function<void(Turns& turns)>& change) {
  const std::string name = TRY(list_name(task));
  const Lists lists = TRY(lock_lists());
  // An error returns here, before `change` runs and before anything is written.
  Turns turns = TRY(read_list(lists.folder, name));
  change(turns);
  while (turns.size() > most_turns) turns.erase(turns.begin());
  if (turns.empty()) return fs::deleteTree(lists.folder, name);  // a missing one is fine
  json::Array list;
  for (const auto& [ord, turn] : turns) list.push_back(to_json(turn));
  return durable::writeFileAtomic(lists.folder, name, json::toText(list));
}

Result<> add_turn(const std::string& task, const TurnCheckpoint& turn) {
  return change_turns(task, [&](Turns& turns) { turns.insert_or_assign(turn.ord, turn); });
}

void forget_task(const std::string& task) {
  // An unreadable list doesn't stop this: it counts as empty in the loop, and its file is deleted.
  const auto turns = load_turns(task);
  if (turns && turns->empty()) return;
  const auto name = list_name(task);
  const auto lists = name ? lock_lists() : fail(name.error());
  if (!lists) return;
  for (const auto& [ord, turn] : turns.value_or(Turns())) {
    // The names go before the list does, because the list tells which store holds them. A turn
    // without a store has none.
    if (!turn.store.empty()) Store(turn).delete_ref("turn/" + turn.id);
  }
  (void)fs::deleteTree(lists->folder, *name);
}

}  // namespace tarv::checkpoints
