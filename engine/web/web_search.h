// web_search: what the web says now, through the run's search service.
#pragma once

#include "engine/conversation/tool_def.h"
#include "engine/conversation/tool_texts.h"
#include "engine/providers/gateway_search.h"

namespace tarv {

// ToolContext holds a pointer to one of these; where it is null, web_search answers that it is
// unavailable.
class WebSearchService {
 public:
  virtual ~WebSearchService() = default;
  // A failure carries an error and a reason, which may be empty. Error::Cancelled ends the call
  // instead of being told to the model.
  virtual std::expected<WebSearchAnswer, WebSearchFailure> search(const WebSearchQuery& query,
                                                                  const CancelToken& cancel) = 0;
};

namespace web {

// Only reads the arguments; the search itself waits for the request's run.
ParsedCall parseSearch(ToolContext& context, std::string_view arguments);

inline constexpr ToolDef searchRow{
    .text = &toolTexts::webSearch,
    .subjectLabel = "web",
    .present = "Searching",
    .past = "Searched",
    .kind = ToolKind::webSearch,
    .summaryField = SummaryField::query,
    .webSearch = true,
    .parse = parseSearch,
};

}  // namespace web
}  // namespace tarv
