/*
 * Plays a user at a pseudo-terminal. The test holds the keyboard side, while a second run of this
 * binary reads a hidden line from the other side and writes the outcome to a pipe. Reader starts
 * that run and returns once echo is off, so that no key is typed too early.
 */
#include "native/terminal.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <termios.h>
#include <unistd.h>

#include "native/pipes.h"
#include "native/process.h"

namespace tarv::native {

namespace {

// This program, started with this word, reads a hidden line from its terminal and tells what it got.
constexpr std::string_view readerWord = "--read-hidden-line";

// Runs before main and ends the process itself, so gtest never starts in this role. SIGHUP is
// ignored so that a hang-up shows as readLine's error.
__attribute__((constructor)) void answerAsReader(int argumentCount, char** arguments) {
  if (argumentCount != 2 || arguments[1] != readerWord) return;
  ::signal(SIGHUP, SIG_IGN);
  (void)!::write(STDOUT_FILENO, "?", 1);
  auto line = readLine(true);
  std::string answer = !line ? errorText(line.error()) : *line ? "[" + **line + "]" : "closed";
  (void)!::write(STDOUT_FILENO, answer.data(), answer.size());
  ::_exit(0);
}

struct Reader {
  Handle keyboard{::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC)};
  Child child;
  PipeSet output;

  Reader() {
    ::grantpt(keyboard.fd());
    ::unlockpt(keyboard.fd());
    // O_NOCTTY keeps this from becoming the test's own controlling terminal.
    Handle terminal(::open(::ptsname(keyboard.fd()), O_RDWR | O_NOCTTY | O_CLOEXEC));
    child = *spawn({.program = "/proc/self/exe",
                    .arguments = {"reader", std::string(readerWord)},
                    .inputFrom = &terminal,
                    .output = Stream::pipe});
    output.add(std::move(child.output));
    output.wait(10'000);
    EXPECT_EQ(output.text(0), "?");
    // The question mark is removed so that answer returns the outcome alone. It was written before
    // readLine began, so echo may still be on and has to be waited for.
    output.text(0).clear();
    while (echoes()) ::usleep(1000);
  }
  ~Reader() { child.reap(); }

  // On Linux the keyboard side reports the same settings as the reader's side.
  bool echoes() const {
    termios now{};
    ::tcgetattr(keyboard.fd(), &now);
    return now.c_lflag & ECHO;
  }
  std::string answer() {
    while (output.wait(10'000) == PipeSet::Event::bytes) {
    }
    return output.text(0);
  }
};

}  // namespace

TEST(Terminal, ReadsALineWithoutShowingIt) {
  Reader reader;
  // Ctrl-U drops "sk-wrong", and the delete key drops the "x". The 5000 further characters exceed
  // the 1024 reserved at first, so the line has to grow.
  std::string typed = "sk-wrong\x15sk-rightx\x7f" + std::string(5000, 'z') + "\r";
  ASSERT_EQ(::write(reader.keyboard.fd(), typed.data(), 1000), 1000);
  ASSERT_EQ(::write(reader.keyboard.fd(), typed.data() + 1000, typed.size() - 1000),
            ssize_t(typed.size() - 1000));
  EXPECT_EQ(reader.answer(), "[sk-right" + std::string(5000, 'z') + "]");
  EXPECT_TRUE(reader.echoes());
  pollfd shown{reader.keyboard.fd(), POLLIN, 0};
  ::poll(&shown, 1, 0);
  // Echoed keys would be waiting to be read here.
  EXPECT_FALSE(shown.revents & POLLIN);
}

TEST(Terminal, TellsAClosedInputFromAHangUp) {
  Reader closed;
  ASSERT_EQ(::write(closed.keyboard.fd(), "\x04", 1), 1);
  EXPECT_EQ(closed.answer(), "closed");
  Reader gone;
  // Closing the keyboard side hangs up the terminal, which must not pass for a closed input.
  gone.keyboard.close();
  EXPECT_EQ(gone.answer(), "Input/output error (os error 5)");
}

}  // namespace tarv::native
