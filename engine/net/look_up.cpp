#include "engine/net/look_up.h"

#include "engine/base/text/url.h"
#include "native/threads.h"

namespace tarv::net {

Result<std::vector<IpAddress>> lookUpHost(std::string_view host, const CallControl& control) {
  TRY(control.check());
  const auto name = host.ends_with('.') ? host.substr(0, host.size() - 1) : host;
  if (!url::isHostName(name)) return fail(name.size() > 253 ? Error::NameTooLong : Error::InvalidHostName);

  // The system's look-up can't be interrupted: a thread does it, and outlives a caller that gives up.
  struct LookUp {
    std::string host;
    CancelSource ended;  // by its end or by the caller's cancel
    std::expected<std::vector<IpAddress>, native::LookUpFailure> result;
  };
  const auto lookUp = std::make_shared<LookUp>(std::string(host), CancelSource(control.cancel));
  auto thread = native::threadOrHere([lookUp] {
    lookUp->result = native::lookUpHost(lookUp->host);
    lookUp->ended.cancel();
  });
  if (thread.joinable()) thread.detach();

  std::int64_t time = std::numeric_limits<std::int32_t>::max();
  if (control.deadline) {
    time = std::chrono::ceil<std::chrono::milliseconds>(*control.deadline - std::chrono::steady_clock::now())
               .count();
  }
  lookUp->ended.token().waitFor(time);
  TRY(control.check());
  if (!lookUp->result) {
    const bool unknown = lookUp->result.error() == native::LookUpFailure::unknownName;
    return fail(unknown ? Error::UnknownHostName : Error::NameServerFailure);
  }
  if (lookUp->result->empty()) return fail(Error::NoAddressReturned);
  return std::move(*lookUp->result);
}

}  // namespace tarv::net
