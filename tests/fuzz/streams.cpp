// The event reader and the decoders of all wire forms, for libFuzzer: see tests/fuzz/CMakeLists.txt.
#include "engine/providers/chat_completions.h"
#include "engine/providers/gateway.h"
#include "engine/providers/messages.h"
#include "engine/providers/responses.h"

using namespace tarv;

// libFuzzer takes no counters from g++; these are its own kind, one for each place in the code.
__attribute__((section("__libfuzzer_extra_counters"))) static std::uint8_t counters[1 << 16];
extern "C" __attribute__((no_sanitize_coverage, no_sanitize("address", "undefined"))) void
__wrap___sanitizer_cov_trace_pc() {
  const auto place = reinterpret_cast<std::uintptr_t>(__builtin_return_address(0));
  ++counters[(place ^ (place >> 16)) % sizeof(counters)];
}
extern "C" void __sanitizer_cov_trace_cmpf(float, float) {}
extern "C" void __sanitizer_cov_trace_cmpd(double, double) {}

// The first byte chooses the decoder, the second how the stream is cut.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2) return 0;
  constexpr providers::StreamDecoder decoders[] = {openaiChat::decodeStream, openaiResponses::decodeStream,
                                                   anthropicMessages::decodeStream, gateway::decodeStream};
  const std::string_view stream(reinterpret_cast<const char*>(data) + 2, size - 2);
  ModelCallRequest request;
  request.onEvent = [](const StreamEvent&) {};
  std::string texts[2];
  for (std::string& text : texts) {
    net::TextSource source(stream, &text == texts ? stream.size() + 1 : 1 + data[1] % 64);
    const auto outcome = decoders[data[0] % std::size(decoders)](source, request, {"secret"});
    text = outcome ? outcome->index() == 0 ? std::get<ModelReply>(*outcome).text : "refused"
                   : errorName(outcome.error());
  }
  if (texts[0] != texts[1]) std::abort();
  return 0;
}
