// Web searches of a run: through the gateway, so with no other provider.
#pragma once

#include "engine/run/run_base.h"
#include "engine/web/web_search.h"

namespace tarv {

class RunSearch final : public WebSearchService {
 public:
  explicit RunSearch(const RunBase& base) : base_(base) {}  // lent

  void useObserver(ModelCallObserver* observer) { observer_ = observer; }
  bool available() const { return base_.settings.model.provider.kind == ProviderKind::gateway; }
  std::expected<WebSearchAnswer, WebSearchFailure> search(const WebSearchQuery& query,
                                                          const CancelToken& cancel) override;

 private:
  const RunBase& base_;
  ModelCallObserver* observer_ = nullptr;
};

}  // namespace tarv
