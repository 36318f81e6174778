// web_fetch: reads a public page that the user named.
#pragma once

#include <chrono>
#include <map>
#include <mutex>

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"
#include "engine/web/fetch.h"

namespace tarv {

// What a session remembers of pages, for a quarter of an hour. Any thread may use it.
class WebFetchStore {
 public:
  // `folder`: for what is no text; empty: the run stores nothing.
  explicit WebFetchStore(std::string folder = {}, const web::Network& network = web::internet())
      : folder_(std::move(folder)), network_(network) {}

  std::optional<std::string> find(const std::string& url);
  void keep(const std::string& url, std::string result);

  // An address that was shown without its secrets: the model asks for it as it read it.
  void remember(const std::string& shown, std::string real);
  std::string realAddress(const std::string& shown);

  // The file's path. Errors: ArtifactQuotaExceeded, those of the disk.
  Result<std::string> store(std::string_view body, std::string_view mediaType);

  const web::Network& network() const { return network_; }

 private:
  struct Entry {
    std::string result;
    std::chrono::steady_clock::time_point until;
  };
  std::mutex mutex_;
  std::map<std::string, Entry> entries_;
  std::map<std::string, std::string> addresses_;
  std::string folder_;
  std::size_t stored_ = 0;  // bytes
  int files_ = 0;
  const web::Network& network_;
};

namespace web {

ParsedCall parseCall(ToolContext& context, std::string_view arguments);

inline constexpr ToolDef toolRow{
    .text = &toolTexts::webFetch,
    .subjectLabel = "url",
    .present = "Fetching",
    .past = "Fetched",
    .kind = ToolKind::webFetch,
    .summaryField = SummaryField::url,
    .subjectKind = SubjectKind::url,
    .parse = parseCall,
};

}  // namespace web
}  // namespace tarv
