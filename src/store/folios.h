// Documents that stand beside a task: notes, pages, tables, slides. One JSON file each, in the home folder's
// `folios`, in a folder for each task.
#pragma once

#include "native/std.h"
#include "src/text/outcome.h"

namespace tarv {

struct Folio {
  std::string id, title;
  std::string kind;  // "markdown", "html", "table", "chart", "presentation" ...
  std::string content;
  std::uint64_t updated_ms = 0;
  std::uint32_t version = 1;  // counts its saves
  bool operator==(const Folio&) const = default;
};

namespace folios {

// `set` is a task's id, or a folder's path while there is no task. Without an id the title gives one: saving
// under the same title again replaces the folio.
Outcome<Folio> save_folio(std::string_view set, std::string_view id, std::string_view title,
                          std::string_view kind, std::string_view content);
std::vector<Folio> list_folios(std::string_view set);  // the latest first
std::optional<Folio> find_folio(std::string_view set, std::string_view id);
// False when there was none.
Outcome<bool> delete_folio(std::string_view set, std::string_view id);
// What was written before a task began goes with it.
void move_folios(std::string_view from, std::string_view to);
void delete_folios(std::string_view set);

}  // namespace folios
}  // namespace tarv
