/*
 * Turns a user's message into the blocks the engine gets plus a short text for the chat, and turns
 * the engine's flattened text back into a message. Tags become fixed sentences, pictures become
 * base64 data, and other files become references the agent is asked to inspect. The way back
 * recognises exactly those sentences, so both directions share the same constants and must change
 * together. Composing reads and may re-encode pictures, and one picture that can't be sent fails
 * the whole prompt.
 */
#include "src/app/prompt.h"

#include "engine/base/digest/base64.h"
#include "engine/base/error_text.h"
#include "engine/base/files/files.h"
#include "engine/base/text/text.h"
#include "native/paths.h"
#include "src/text/display.h"
#include "src/text/i18n.h"
#include "src/tools/desktop_tools.h"

namespace tarv::app {

namespace {

// Compared with the raw bytes, 5,242,880 at most, before base64 makes them about a third longer.
constexpr std::size_t largest_image = 5 << 20;  // as it is sent
constexpr std::size_t largest_file = 256 << 20;
constexpr float smaller_side = 2048;

// tag_of compares a whole line with these texts. Each must therefore stay on one line, and after a
// change of wording, prompts already written show the old text as the user's own words instead of
// the tag.
constexpr std::pair<std::string_view, std::string_view> modes[] = {
    {"/plan",
     "Mode: /plan — First create a clear, concise step-by-step plan (and track it with todo/attention if "
     "helpful), "
     "then execute each step cleanly and verify."},
    {"/goal",
     "Mode: /goal — Work autonomously until the stated goal is completely achieved and verified. Diagnose "
     "and fix "
     "failures directly without unnecessary stops."},
    {"/tide",
     "Mode: /tide — Use the native `tides` tool to create, inspect, schedule, or run the requested recurring "
     "Tide "
     "automation."},
    {"/sites",
     "Mode: /sites — Design, build, live-preview in the built-in Browser Preview, verify visually with zero "
     "console "
     "errors, and prepare the site for publishing."},
    {"/forge",
     "Mode: /forge — Full SDLC execution: architecture, implementation, tests, edge cases, and verified "
     "results."},
    {"/attention",
     "Mode: /attention — Use the native `attention` tool to organize tasks, Markdown pages, or structured "
     "databases "
     "in My Attention."},
};

json::Value text_block(std::string text) {
  return json::Object{{"type", "text"}, {"text", std::move(text)}};
}
json::Value resource_block(const std::string& uri, std::string text) {
  return json::Object{{"type", "resource"},
                      {"resource", json::Object{{"uri", uri}, {"text", std::move(text)}}}};
}

// read_prompt drops a line equal to this, so the user does not see it; it too must stay one line.
constexpr std::string_view tides_hint =
    "Use the native `tides` tool (actions: list, create, run, pause, resume, delete, set_access) to manage "
    "recurring Tarv Tides.";
// read_prompt knows an attachment by these openings.
constexpr std::string_view file_words = "Attached file: ", video_words = "Attached video: ";

// What a tag asks of the agent; nothing for one that only shows.
std::optional<std::string> tag_text(std::string_view tag) {
  // "$pdf" becomes "Apply skill `pdf` (from ...". tag_of depends on that opening and on the
  // backtick after the name.
  if (tag.starts_with('$')) {
    const std::string name(tag.substr(1));
    return "Apply skill `" + name + "` (from ~/.tarv/skills/" + name +
           "/SKILL.md if present) to this request.";
  }
  for (const auto& [name, text] : modes) {
    if (tag == name) return std::string(text);
  }
  return std::nullopt;
}

// The reverse of tag_text for one line: "Apply skill `pdf` (from ..." gives "$pdf" again.
std::optional<std::string> tag_of(std::string_view text) {
  for (const auto& [name, words] : modes) {
    if (text == words) return std::string(name);
  }
  constexpr std::string_view skill = "Apply skill `";
  if (!text.starts_with(skill)) return std::nullopt;
  text.remove_prefix(skill.size());
  // Without a closing backtick, find gives npos and the whole rest is taken as the name.
  return "$" + std::string(text.substr(0, text.find('`')));
}

bool asks_for_a_tide(std::string_view message) {
  std::string words = text::lowered(message);
  // These match inside longer words too, so "scheduled" counts. They are looked up before
  // punctuation turns into blanks, so "set-up" does not count as "set up".
  const bool when = std::ranges::any_of(std::array{"schedule", "create", "set up", "every"},
                                        [&](const char* word) { return words.contains(word); });
  // Blanks replace punctuation so that "tide?" or "(tides)" still holds the word by itself.
  std::ranges::replace_if(
      words, [](char c) { return !text::isWordChar(c); }, ' ');
  return when && (text::holdsWord(words, "tide") || text::holdsWord(words, "tides"));
}

// The type of a picture that models take as it is.
std::string_view image_type(std::string_view bytes) {
  // The first bytes decide, not the file's extension, so a JPEG named .png gets its true type.
  if (bytes.starts_with("\x89PNG")) return "image/png";
  if (bytes.starts_with("\xff\xd8\xff")) return "image/jpeg";
  if (bytes.starts_with("GIF8")) return "image/gif";
  // Bytes 4 to 7 lie between the two marks and are not checked. substr stops at the end of short
  // input, so a tiny file just fails the test.
  if (bytes.starts_with("RIFF") && bytes.substr(0, 12).ends_with("WEBP")) return "image/webp";
  return {};
}

Outcome<json::Value> image_block(const std::string& path, const std::string& name, ui::ImageReader& images) {
  auto bytes = fs::readFile(fs::here, path, {.limit = largest_file});
  if (!bytes)
    return told(i18n::tr_args("Could not read {name}: {error}",
                              {{"name", name}, {"error", fileErrorText(bytes.error())}}));
  std::string type(image_type(*bytes));
  // A known type within the limit goes out byte for byte, such as a 3 MiB PNG. An 8 MiB PNG, or a
  // format image_type does not know, is decoded to fit 2048 by 2048 and sent as JPEG.
  if (type.empty() || bytes->size() > largest_image) {
    const ui::Picture picture = images.read(path, {smaller_side, smaller_side}, ui::Fit::contain);
    *bytes = picture ? images.encode_jpeg(*picture) : std::string();
    type = "image/jpeg";
    // Empty bytes mean that either decoding or encoding failed; both get the same message.
    if (bytes->empty()) return told(i18n::tr_args("Could not decode image {name}", {{"name", name}}));
  }
  // Checked again, because the new JPEG may also be over the limit.
  if (bytes->size() > largest_image)
    return told(i18n::tr_args("{name} is too large to send as an image (5 MiB limit).", {{"name", name}}));
  return json::Object{{"type", "image"}, {"mimeType", type}, {"data", base64::encode(*bytes)}};
}

}  // namespace

// Blocks go in a fixed order: tags, the tides hint, the user's text, attachments. With the tag
// "/plan" and the text "Fix it", the engine gets the long plan sentence and "Fix it", while the
// chat shows "/plan Fix it".
Outcome<QueuedPrompt> compose_prompt(Message message, ui::ImageReader& images) {
  QueuedPrompt prompt;
  for (const std::string& tag : message.tags) {
    // A tag without text for the agent adds no block but still shows in the chat.
    if (auto text = tag_text(tag)) prompt.blocks.push_back(text_block(std::move(*text)));
    prompt.text += tag + " ";
  }
  // The hint names a tool, so it is added only if something answers to that tool.
  const bool has_tides = app_tools::answered_by("tides") != app_tools::AnsweredBy::nobody;
  if (has_tides && asks_for_a_tide(message.text))
    prompt.blocks.push_back(text_block(std::string(tides_hint)));
  if (!message.text.empty()) prompt.blocks.push_back(text_block(message.text));
  // Trimming also removes the blank after the last tag when the message has no text.
  prompt.text = std::string(text::trim(prompt.text + message.text));

  for (const std::string& path : message.attachments) {
    const std::string name(paths::name(path)), uri = words::file_url(path);
    if (!prompt.text.empty()) prompt.text += '\n';
    switch (words::media_kind_of_path(path)) {
      case words::MediaKind::image:
        // TRY leaves the function at the first picture that fails, and the blocks made so far are
        // dropped.
        prompt.blocks.push_back(TRY(image_block(path, name, images)));
        prompt.text += "![Image](" + uri + ")";
        break;
      case words::MediaKind::video:
        // Only the address and path of a video are sent, not its contents.
        prompt.blocks.push_back(resource_block(
            uri, std::string(video_words) + name + " at " + path +
                     ". Inspect it as part of the request (for example extract frames with ffmpeg)."));
        prompt.text += "![Video](" + uri + ")";
        break;
      case words::MediaKind::other:
        prompt.blocks.push_back(resource_block(
            uri, std::string(file_words) + name + ". Please inspect this file as part of the request."));
        prompt.text += "📎 " + name;
    }
  }
  // Moved last, since the loops above still read from it.
  prompt.message = std::move(message);
  return prompt;
}

// Goes line by line; text::next cuts the line off the front of text, so afterwards text begins
// with the following line.
Message read_prompt(std::string_view text, const std::vector<std::string>& pictures) {
  Message out;
  auto picture = pictures.begin();
  while (!text.empty()) {
    const std::string_view line = text::next(text, '\n');
    const std::string path = line.starts_with("File: ") ? words::file_url_to_path(line.substr(6)) : "";
    if (const auto tag = tag_of(line)) {
      out.tags.push_back(*tag);
    } else if (line.starts_with("[Image #") && line.ends_with(']') && picture != pictures.end()) {
      // Pictures are handed out in order, whatever number the line holds. Once they run out, such
      // a line stays as text.
      out.attachments.push_back(*picture++);
    } else if (!path.empty() && (text.starts_with(file_words) || text.starts_with(video_words))) {
      // A "File: " line counts only if the following line starts with the attachment words, so the
      // same words typed by the user stay text. That second line is then skipped.
      out.attachments.push_back(path);
      text::next(text, '\n');
    } else if (line != tides_hint) {
      out.text += std::string(line) + "\n";
    }
  }
  out.text = text::trim(out.text);
  return out;
}

bool is_command(const json::Array& blocks) {
  for (const json::Value& block : blocks) {
    const std::string_view text = text::trim(json::textMember(block, "text"), text::wideBlanks);
    if (text.empty()) continue;
    // Only the first block with text decides. "/compact now" is a command; "/src/a.cpp" has a
    // second slash in its first word and is not, while "/run a/b" is, its slash coming after the
    // blank. With no blank, npos - 1 is still large enough to take the whole rest.
    return text.starts_with('/') && !text.substr(1, text.find_first_of(text::wideBlanks) - 1).contains('/');
  }
  return false;
}

}  // namespace tarv::app
