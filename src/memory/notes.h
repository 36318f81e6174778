// The memory notes as they are stored.
#pragma once

#include "native/std.h"
#include "src/text/outcome.h"

namespace tarv {

struct MemoryNote {
  std::int64_t id = 0;
  std::string scope;         // "global" or "project"
  std::string project_path;  // empty for a global one
  std::string category;      // "note", "preference", "profile" ...
  std::string content, tags;
  bool enabled = true;
  std::int64_t created_ms = 0, updated_ms = 0;

  bool is_global() const { return scope == "global"; }
  // `key` is a folder as project_key gives it.
  bool matches_project(std::string_view key) const;
};

namespace memory {

// The project that a folder belongs to, for comparing; empty for none.
std::string project_key(std::string_view folder);

// The latest change first. The older notes file is taken over before anything is read.
std::vector<MemoryNote> list_memories();

// Refuses an empty text and one that seems to hold a secret. A note that is there already is answered as it
// is. Without a folder it becomes global, whatever the scope.
Outcome<MemoryNote> add_memory(std::string_view scope, std::string_view folder, std::string_view category,
                               std::string_view content, std::string_view tags);
// What isn't given stays.
Outcome<> update_memory(std::int64_t id, std::string_view content, std::optional<std::string> category = {},
                        std::optional<std::string> tags = {});
Outcome<> set_memory_enabled(std::int64_t id, bool enabled);
Outcome<> delete_memory(std::int64_t id);
// Puts a deleted note back under its id.
Outcome<> restore_memory(const MemoryNote& note);

}  // namespace memory
}  // namespace tarv
