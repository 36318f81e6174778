#include "engine/net/look_up.h"

#include "engine/base/text.h"

namespace tarv::net {
namespace {

Result<> checkHostName(std::string_view host) {
  if (host.ends_with('.')) host.remove_suffix(1);
  if (host.empty()) return fail(Error::InvalidHostName);
  if (host.size() > 253) return fail(Error::NameTooLong);
  while (!host.empty()) {
    const bool last = host.find('.') == std::string_view::npos;
    const auto label = text::next(host, '.');
    const auto allowed = [](char c) { return text::isLetter(c) || text::isDigit(c) || c == '-'; };
    if (label.empty() || label.size() > 63 || label.starts_with('-') || label.ends_with('-') ||
        !std::ranges::all_of(label, allowed) || (host.empty() && !last)) {
      return fail(Error::InvalidHostName);
    }
  }
  return {};
}

}  // namespace

Result<std::vector<IpAddress>> lookUpHost(std::string_view host, const CallControl& control) {
  TRY(control.check());
  TRY(checkHostName(host));

  // The system's look-up can't be interrupted: a thread does it, and outlives a caller that gives up.
  struct LookUp {
    std::string host;
    CancelSource ended;  // by its end or by the caller's cancel
    std::expected<std::vector<IpAddress>, native::LookUpFailure> result;
  };
  const auto lookUp = std::make_shared<LookUp>(std::string(host), CancelSource(control.cancel));
  std::thread([lookUp] {
    lookUp->result = native::lookUpHost(lookUp->host);
    lookUp->ended.cancel();
  }).detach();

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
