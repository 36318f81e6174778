/*
 * Lays down the JSON in which a vision model must answer, reads such answers strictly, and writes
 * the evidence as JSON for the asking model. answerSchema and readRecord deal with the same two
 * shapes of record, so a change to one needs the same change in the other. A failure travels as a
 * bare enum value inside Evidence and gets its words only in toText and reasonOf, which share one
 * table.
 */
#include "engine/vision/evidence.h"

#include <fmt/format.h>

#include "engine/base/text/text.h"

namespace tarv::vision {
namespace {

// Only message may hold {} placeholders, which messageOf fills in; the other texts are put out as
// they stand. A row that doesn't set retryable counts as worth another try.
struct FailureText {
  std::string_view code, message, suggestion, reason;
  bool retryable = true;
};

// The value of Failure is the index, so the rows must keep the order of the enum: tooLong is 3 and
// finds the fourth row. The first two rows share a code and differ in message and suggestion.
constexpr FailureText failureTexts[] = {
    {"image_unavailable", "Vision could not safely load or verify this image.",
     "Explain the local image failure; do not retry the same snapshot unchanged.",
     "requested images were unavailable or failed verification", false},
    {"image_unavailable", "Vision could not load this image file: {}.", otherFile,
     "requested images were unavailable or failed verification", false},
    {"provider_response_invalid", "Vision received an invalid provider response after one retry.",
     "Try a later explicit Vision call if useful, or continue without visual claims.",
     "provider response stayed invalid after one retry"},
    {"output_limit_exceeded", "Vision produced {} bytes; the configured budget is {} bytes.",
     "Call Vision again with a narrower focus or fewer images.",
     "response exceeded the configured output budget"},
    {"vision_unavailable", "Vision could not obtain a usable provider response.",
     "Retry later, change model or strategy, or continue without visual claims.",
     "Vision is unavailable right now"},
    {"missing_provider_record", "Vision returned no record for this image.",
     "Call Vision again for only this image if its evidence is still needed.",
     "provider omitted every requested image"},
};

const FailureText& textOf(Failure failure) {
  return failureTexts[static_cast<std::size_t>(failure)];
}

// Puts each given name into "required" and forbids further members, so a schema made here has no
// optional fields.
json::Value object(std::initializer_list<std::pair<std::string_view, json::Value>> properties) {
  json::Object members;
  json::Array names;
  for (const auto& [name, value] : properties) {
    members.push_back({std::string(name), value});
    names.push_back(name);
  }
  return json::Object{{"type", "object"},
                      {"properties", std::move(members)},
                      {"required", std::move(names)},
                      {"additionalProperties", false}};
}

// Fills texts while it checks, so after false some elements may already be in it; readRecord then
// drops the whole evidence. An empty array is fine, a missing one is not.
bool readTexts(const json::Value* list, std::vector<std::string>& texts) {
  if (!list || !list->array()) return false;
  for (const json::Value& element : *list->array()) {
    if (!element.string()) return false;
    texts.push_back(*element.string());
  }
  return true;
}

// The message is picked at run time, which is why it needs fmt::runtime. Rows without placeholders
// can share the last call because fmt ignores surplus arguments. For tooLong, 300 bytes and a
// limit of 50 give "Vision produced 300 bytes; the configured budget is 50 bytes."
std::string messageOf(const Evidence& failed) {
  const std::string_view message = textOf(*failed.failure).message;
  if (failed.failure == Failure::unreadableFile)
    return fmt::format(fmt::runtime(message), errorName(failed.cause));
  return fmt::format(fmt::runtime(message), failed.bytes, failed.limit);
}

// Yields nothing unless the record is a complete "ok" or a "failed" with the one known error. A
// missing or unfit image_id becomes 0 and is not refused here; readAnswer turns it down unless 0
// was among the numbers asked for.
std::optional<Evidence> readRecord(const json::Value& record) {
  const json::Value* number = record.find("image_id");
  Evidence evidence{.image = number ? number->unsignedInteger().value_or(0) : 0};
  const std::string_view status = json::textMember(record, "status");
  if (status == "failed" && json::textMember(record, "error") == "vision_unavailable") {
    evidence.failure = Failure::unavailable;
    return evidence;
  }
  evidence.summary = json::textMember(record, "summary");
  const bool complete = status == "ok" && !text::isBlank(evidence.summary) &&
                        readTexts(record.find("visible_text"), evidence.visibleText) &&
                        readTexts(record.find("details"), evidence.details);
  return complete ? std::optional(std::move(evidence)) : std::nullopt;
}

// Some models put their JSON into a Markdown code block.
std::string_view withoutFence(std::string_view text) {
  text = text::trim(text);
  // The opening fence takes 7 bytes and the closing one 3, hence the 10. From "```json{}```", 12
  // bytes long, substr(7, 2) leaves "{}". The size test keeps a bare pair of fences from being cut
  // to nothing.
  const bool fenced = text.size() > 10 && text.starts_with("```json") && text.ends_with("```");
  return fenced ? text::trim(text.substr(7, text.size() - 10)) : text;
}

}  // namespace

json::Value answerSchema(std::size_t images) {
  const auto oneOf = [](std::string_view word) {
    // An enum with a single word pins the value, so status alone tells the two shapes of record
    // apart.
    return json::Value(json::Object{{"type", "string"}, {"enum", json::Array{word}}});
  };
  const json::Value number = json::Object{{"type", "integer"}}, text = json::Object{{"type", "string"}};
  const json::Value texts = json::Object{{"type", "array"}, {"items", text}};
  const json::Value seen = object({{"image_id", number},
                                   {"status", oneOf("ok")},
                                   {"summary", text},
                                   {"visible_text", texts},
                                   {"details", texts}});
  const json::Value failed =
      object({{"image_id", number}, {"status", oneOf("failed")}, {"error", oneOf("vision_unavailable")}});
  // Equal bounds ask the model for exactly one record per image. readAnswer is more lenient and
  // accepts fewer.
  return object({{"images", json::Object{{"type", "array"},
                                         {"minItems", std::uint64_t{images}},
                                         {"maxItems", std::uint64_t{images}},
                                         {"items", json::Object{{"anyOf", json::Array{seen, failed}}}}}}});
}

Result<std::vector<Evidence>> readAnswer(std::string_view answer, std::span<const std::uint64_t> images) {
  const auto root = json::parse(withoutFence(answer));
  if (!root) return fail(Error::InvalidVisionJson);
  const json::Value* records = root->find("images");
  if (!records || !records->array() || records->array()->empty()) return fail(Error::InvalidVisionResult);
  std::vector<Evidence> evidence;
  for (const json::Value& record : *records->array()) {
    auto one = readRecord(record);
    const bool asked = one && std::ranges::find(images, one->image) != images.end();
    // One bad record spoils the whole answer: an unreadable one, a number not asked for, or a
    // number that came before. With 9 and 10 asked for, a record for 9 alone passes, but two for 9
    // fail. The test of asked must stay first, as one may be empty.
    if (!asked || std::ranges::find(evidence, one->image, &Evidence::image) != evidence.end())
      return fail(Error::InvalidVisionResult);
    evidence.push_back(std::move(*one));
  }
  return evidence;
}

std::string toText(std::span<const Evidence> evidence) {
  std::string text;
  json::JsonWriter out(text);
  const auto list = [&](std::string_view name, const std::vector<std::string>& texts) {
    out.key(name).beginArray();
    for (const std::string& one : texts) out.value(one);
    out.endArray();
  };
  out.beginObject().key("images").beginArray();
  for (const Evidence& one : evidence) {
    // Whether failure is set decides the status and which members follow; a summary beside a
    // failure is not written.
    out.beginObject().member("image_id", one.image).member("status", one.failure ? "failed" : "ok");
    if (one.failure) {
      const FailureText& failure = textOf(*one.failure);
      out.key("error").beginObject().member("code", failure.code).member("message", messageOf(one));
      out.member("retryable", failure.retryable).member("suggestion", failure.suggestion).endObject();
    } else {
      out.member("summary", one.summary);
      list("visible_text", one.visibleText);
      list("details", one.details);
    }
    out.endObject();
  }
  out.endArray().endObject();
  return text;
}

// Needs at least one element because of front(). Two pictures that both failed as unavailable give
// "Vision is unavailable right now", while different failures give the general sentence. Only the
// kind of failure is compared, not its cause.
std::string_view reasonOf(std::span<const Evidence> evidence) {
  const auto first = evidence.front().failure;
  const bool alike = std::ranges::all_of(evidence, [&](const Evidence& one) { return one.failure == first; });
  return alike && first ? textOf(*first).reason
                        : "some images were unavailable and the remaining Vision requests failed";
}

}  // namespace tarv::vision
