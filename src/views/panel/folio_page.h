// Folios as files outside their store: a page for the browser, and an export into the project.
#pragma once

#include "src/store/folios.h"
#include "src/text/outcome.h"

namespace tarv::folios {

// The file that the folio names in place of a content, below the folder; else empty.
std::string named_file(const Folio& folio, const std::string& folder);

// A page that shows the folio and can reach nothing else: neither the network nor other pages.
std::string page_of(const Folio& folio);
Outcome<std::string> write_page(const Folio& folio);                               // its path
Outcome<std::string> export_folio(const Folio& folio, const std::string& folder);  // of the project, or ""

}  // namespace tarv::folios
