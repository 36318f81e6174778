// Finds what fits a few words among skills and tools: BM25 over what they are called and what they do.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/error.h"

namespace tarv::capability_rank {

struct Candidate {
  std::string_view name;
  std::string_view secondName;          // a query may mention it too; may be empty
  std::string_view group;               // of a tool: its server
  std::vector<std::string_view> keys;   // short texts that identify it; name and group count anyway
  std::vector<std::string_view> texts;  // that say what it does
};

struct Request {
  std::string_view query;                 // empty: everything, by name
  std::optional<std::string_view> scope;  // a server that was asked for alone
  std::size_t pageSize = 5;
  std::string_view cursor = {};  // of an earlier page; empty: the first one
};

struct Page {
  std::vector<std::size_t> places;  // among the candidates, the best first
  std::size_t total = 0;            // that match, on all pages
  std::size_t end = 0;              // of this page among them
  std::string nextCursor;           // empty on the last page
};

// Errors: QueryTooLong (over 4096 bytes), InvalidCursor, StaleCursor (the candidates have changed since).
Result<Page> rank(const Request& request, std::span<const Candidate> candidates);

}  // namespace tarv::capability_rank
