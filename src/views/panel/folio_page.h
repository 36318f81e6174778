// Folios as files outside their store: a page for the browser, and an export into the project.
#pragma once

#include "src/store/folios.h"
#include "src/text/outcome.h"

namespace tarv::views {

// The file that the folio names in place of a content, below the folder; else empty.
std::string file_named_by(const Folio& folio, const std::string& folder);

// A page that shows the folio and can reach nothing else: neither the network nor other pages.
std::string folio_page(const Folio& folio);
Outcome<std::string> write_folio_page(const Folio& folio);                         // its path
Outcome<std::string> export_folio(const Folio& folio, const std::string& folder);  // of the project, or ""

}  // namespace tarv::views
