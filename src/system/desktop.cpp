/*
 * Reaches the Linux desktop by starting its programs: for showing a file, notifications, sound and
 * staying awake. The first three go through start_and_forget, whose true means only that the
 * program was found and the shell started, not that it did its work. keep_awake hands its process
 * to the caller instead.
 */
#include "src/system/desktop.h"

#include <cmath>
#include <numbers>

#include "engine/base/files/files.h"
#include "engine/base/files/home.h"
#include "engine/base/text/utf8.h"
#include "src/text/display.h"
#include "src/text/words.h"

namespace tarv::system {
namespace {

bool has_program(std::string_view name) {
  return native::findProgram(name, env::get("PATH").value_or("")).has_value();
}

// The shell leaves at once; what it started belongs to nobody and may outlive us.
bool start_and_forget(std::vector<std::string> command) {
  // Checked beforehand, because the shell puts the command in the background and discards its
  // output, so a missing program would go unnoticed.
  if (!has_program(command[0])) return false;
  // The last "sh" becomes $0, so the command starts at $1 and "$@" passes its arguments on without
  // the shell parsing them.
  native::SpawnOptions options{.program = "/bin/sh",
                               .arguments = {"sh", "-c", "\"$@\" >/dev/null 2>&1 &", "sh"}};
  std::ranges::move(command, std::back_inserter(options.arguments));
  auto child = native::spawn(options);
  if (!child) return false;
  child->reap();
  return true;
}

// Without control characters, and without what would be markup to the notification's display.
std::string notification_text(std::string_view text) {
  constexpr std::size_t most = 120;
  std::string clean;
  for (std::size_t at = 0; at < text.size();) {
    const auto [length, point] = utf8::decodeAt(text, at);
    at += length;
    // Compares decoded points, since the bytes 0x80 to 0x9f also occur inside ordinary UTF-8
    // characters. "a<b> & c" becomes "ab and c".
    if (point < 0x20 || (point >= 0x7f && point <= 0x9f) || point == '<' || point == '>') continue;
    point == '&' ? void(clean += "and") : utf8::append(clean, point);
  }
  return std::string(words::first_chars(clean, most));
}

std::string home_file(std::string_view name) {
  return resolveHomeFolder(env::homeDir().value_or(""), {name});
}

void append_number(std::string& bytes, std::uint32_t number, int size) {
  // Lowest byte first, as WAV wants it: 44100 is 0xAC44 and gives 44 AC 00 00.
  for (int i = 0; i < size; ++i) bytes += static_cast<char>(number >> (8 * i));
}

}  // namespace

bool reveal_file(std::string_view path) {
  const std::string folder(paths::parent(path).value_or("/"));
  // In the script below, $1 is the file's URL and $2 its folder. --print-reply makes dbus-send
  // wait for the answer, so a failed call is noticed and xdg-open takes over.
  if (!has_program("dbus-send")) return start_and_forget({"xdg-open", folder});
  // File managers that don't know the call leave it to the folder's program.
  return start_and_forget(
      {"sh", "-c",
       "dbus-send --session --print-reply --dest=org.freedesktop.FileManager1 "
       "/org/freedesktop/FileManager1 org.freedesktop.FileManager1.ShowItems \"array:string:$1\" "
       "string: || xdg-open \"$2\"",
       "sh", words::file_url(path), folder});
}

void show_notification(std::string_view title, std::string_view body) {
  // "--" ends the options, so a title that starts with a hyphen is still text.
  start_and_forget(
      {"notify-send", "--app-name=Tarv", "--", notification_text(title), notification_text(body)});
}

void play_completion_sound() {
  std::string file;
  // The first that exists wins, so files in sounds come before the generated one in cache, which
  // is written once and found again later.
  for (const char* own : {"sounds/done.wav", "sounds/done.ogg", "cache/done.wav"}) {
    if (file.empty() && fs::exists(fs::here, home_file(own))) file = home_file(own);
  }
  if (file.empty()) {
    file = home_file("cache/done.wav");
    (void)fs::makePathRecursive(home_file("cache"));
    if (!fs::writeFile(fs::here, file, chime())) return;
  }
  for (const char* player : {"paplay", "pw-play", "aplay"}) {
    if (start_and_forget({player, file})) return;
  }
}

// Sleep is held off while the child runs, and "sleep infinity" doesn't end by itself, so the
// caller has to end it.
std::optional<process::Child> keep_awake() {
  process::StartOptions options;
  options.arguments = {"systemd-inhibit", "--what=idle:sleep", "--who=Tarv", "--why=A task is running",
                       "sleep",           "infinity"};
  options.output = options.errorOutput = process::Stream::ignore;
  auto child = process::startChild(options);
  return child ? std::optional(std::move(*child)) : std::nullopt;
}

std::string chime() {
  // 15876 samples at 44100 a second last 0.36 seconds; the second note sets in after about 0.075.
  constexpr std::uint32_t rate = 44100, samples = 15876, second_note = 3300;
  std::string wav = "RIFF";
  // The size counts what follows these first 8 bytes: 36 bytes of header and 31752 of samples,
  // 31788 in all.
  append_number(wav, 36 + samples * 2, 4);
  wav += "WAVEfmt ";
  append_number(wav, 16, 4);
  append_number(wav, 1, 2);  // PCM
  append_number(wav, 1, 2);  // channels
  append_number(wav, rate, 4);
  append_number(wav, rate * 2, 4);
  append_number(wav, 2, 2);
  append_number(wav, 16, 2);
  wav += "data";
  append_number(wav, samples * 2, 4);
  const auto note = [](std::uint32_t at, double frequency) {
    const double seconds = static_cast<double>(at) / rate;
    // The volume rises over 4 milliseconds, so that a note doesn't begin with a click.
    const double attack = std::min(seconds / 0.004, 1.0);
    return attack * std::exp(-9 * seconds) * std::sin(2 * std::numbers::pi * frequency * seconds);
  };
  for (std::uint32_t i = 0; i < samples; ++i) {
    const double level = note(i, 587) + (i > second_note ? note(i - second_note, 880) : 0);
    // Two notes together stay below 2, so below 20000, which fits 16 signed bits. Going through
    // int32_t keeps negative values: -2 is written as FE FF.
    append_number(wav, static_cast<std::uint32_t>(static_cast<std::int32_t>(level * 10000)), 2);
  }
  return wav;
}

}  // namespace tarv::system
