// An MCP server that runs as a program: one message a line on its standard input and output.
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "engine/base/system/process.h"
#include "engine/mcp/client/channel.h"

namespace tarv::mcp {

struct Command {
  std::vector<std::string> arguments;  // the first names the program
  env::Map environment;                // all that it gets
  std::string folder;                  // empty: the engine's own
};

class StdioChannel final : public Channel {
 public:
  // Errors: those of process::startChild. The inbox is lent.
  static Result<std::unique_ptr<StdioChannel>> start(const Command& command, Inbox& inbox);
  ~StdioChannel() override;

  Result<> send(Outgoing message) override;
  void beginStop() override;
  void waitStopped(std::chrono::steady_clock::time_point deadline) override;
  std::string lastErrorLines() override;
  std::string_view transport() const override { return "stdio"; }

 private:
  StdioChannel(process::Child child, Inbox& inbox);
  void write();
  void read();
  Loss readToEnd();
  bool takeLines(std::string& text, std::size_t known);
  void takeErrorLines(std::string& text);
  void keepErrorLine(std::string_view line);

  process::Child child_;
  Inbox& inbox_;
  CancelSource stop_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::string> unwritten_;
  std::size_t unwrittenBytes_ = 0;
  bool closing_ = false;  // nothing more will be written
  std::deque<std::string> errorLines_;

  std::jthread writer_;
  std::jthread reader_;
};

}  // namespace tarv::mcp
