// Speaks MCP with one server that runs: agrees on a version, lists its tools, calls them. Any thread may
// call.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "engine/base/cancel.h"
#include "engine/mcp/client/channel.h"
#include "engine/mcp/client/message.h"

namespace tarv::mcp {

struct Progress {
  double value = 0;
  std::optional<double> total;
  std::string message;  // may be empty
};

// What follows a call while it runs, on the thread that waits for it.
struct CallWatch {
  std::function<void(std::uint64_t request)> sent;  // by its number on the connection; may be empty
  std::function<void(const Progress&)> progress;
  // The server asks the user: `params` are those of elicitation/create, the answer is its result as JSON
  // text,
  // {"action":"accept","content":{…}}. Empty: nobody can be asked.
  std::function<Result<std::string>(const json::Value& params, const CancelToken& withdrawn)> ask;
  CancelToken cancel;             // of the call: ends its questions, too
  const void* session = nullptr;  // whose user is asked, where several share the server
};

// Why there is no answer.
struct CallProblem {
  enum class Kind : std::uint8_t {
    cancelled,
    timedOut,
    lost,
    tooLarge,
    needsLogin,
    malformed,
    tooManyQuestions,
    unanswerable,  // it asks for what can't be given here
  };
  Kind kind = Kind::lost;
  std::string reason;  // a clause; may be empty
  int status = 0;      // of HTTP
  bool mayHaveRun = false;
  bool sessionGone = false;  // the same request may do on a new connection
};
// The result, an object, or the server's error.
using CallAnswer = std::expected<json::Value, ServerError>;
using CallEnd = std::expected<CallAnswer, CallProblem>;

// How long a request may take. Progress gives it its time anew; while the user is asked, no time passes.
struct Patience {
  std::uint32_t quietMs = 60'000;
  std::uint32_t overallMs = 600'000;
};

// A call as it goes out.
struct ToolCallText {
  using Headers = std::vector<std::pair<std::string, std::string>>;
  std::string_view name;
  std::string_view arguments;  // a JSON object
  Headers headers = {};        // that the tool wants beside it, over HTTP
};

class Connection final : private Inbox {
 public:
  using OpenChannel = std::function<Result<std::unique_ptr<Channel>>(Inbox&)>;
  struct Events {
    std::function<void()> toolsChanged;
    // The user is done at the address that an elicitation of this id named.
    std::function<void(std::string_view elicitationId)> addressDone;
  };
  Connection(std::string capabilities, Events events)
      : capabilities_(std::move(capabilities)), events_(std::move(events)) {}
  ~Connection() override { channel_.reset(); }

  struct StartProblem {
    std::string reason;  // a clause about the server: "its process exited with code 1"
    std::optional<Error> error = {};
    bool needsLogin = false;
    bool diedAtDiscovery = false;  // it may do better when it is greeted in the older way
  };
  // Starts the server and agrees with it on how to speak. Nothing: the connection is ready.
  std::optional<StartProblem> open(const OpenChannel& openChannel, bool olderWay, std::uint32_t limitMs,
                                   const CancelToken& cancel);

  struct ToolList {
    std::vector<json::Value> tools;                     // of all pages
    std::optional<std::chrono::milliseconds> validFor;  // nothing: until the server tells of a change
  };
  // A reason when there is none.
  std::expected<ToolList, std::string> listTools(const Patience& patience, const CancelToken& cancel);
  CallEnd callTool(const ToolCallText& call, const Patience& patience, const CallWatch& watch,
                   const CancelToken& cancel);

  // Why it is of no use any more; nothing while it is.
  std::optional<Loss> ended() const;
  const std::string& version() const { return version_; }
  const std::string& instructions() const { return instructions_; }  // for the model; may be empty
  std::string foreignOutput() const;        // what the server wrote that was no MCP; may be empty
  Channel& channel() { return *channel_; }  // once it was opened

 private:
  using Time = std::chrono::steady_clock::time_point;
  struct Question {
    json::Value serverId;
    json::Value params;
    CancelSource withdrawn;
  };
  struct Pending {
    const CallWatch* watch = nullptr;
    Patience patience;
    Time quietUntil, overallUntil;
    std::optional<Message> reply;
    std::optional<Loss> loss;
    std::optional<double> lastProgress;
    std::optional<Progress> progress;  // not yet told
    std::deque<std::shared_ptr<Question>> questions;
  };

  bool received(std::string_view text, std::optional<std::uint64_t> request) override;
  void lost(std::optional<std::uint64_t> request, const Loss& loss) override;
  void takeNotification(const Message& message);
  void takeProgress(const json::Value& params);
  void takeRequest(Message message, std::optional<std::uint64_t> request);
  void answerQuestion(const CallWatch& watch, Question& question);
  void withdraw(const json::Value& serverId);
  void send(std::string message);

  // `members` are those of the params, as JSON text without its braces.
  CallEnd request(std::string_view method, std::string_view members, const Patience& patience,
                  const CallWatch& watch, const CancelToken& cancel, const ToolCallText& call = {});
  CallEnd await(std::uint64_t id, const CallWatch& watch, const CancelToken& cancel);
  std::string metaFor(std::uint64_t id) const;
  void tellCancelled(std::uint64_t id);

  std::optional<StartProblem> discover(std::uint32_t limitMs, const CancelToken& cancel, bool& useOlderWay);
  std::optional<StartProblem> initialize(std::uint32_t limitMs, const CancelToken& cancel);
  void listen();
  bool openAddresses(const ServerError& error, const CallWatch& watch, const CancelToken& cancel,
                     std::set<std::string>& opened);
  bool answerInputs(const json::Value& result, const CallWatch& watch, std::string& members,
                    std::optional<CallProblem>& problem);

  const std::string capabilities_;  // JSON text
  const Events events_;
  std::string version_;
  std::string instructions_;
  bool modern_ = false;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  std::map<std::uint64_t, Pending> pending_;
  std::uint64_t nextId_ = 1;
  std::size_t openQuestions_ = 0;
  Time firstQuestion_;
  std::optional<Loss> ended_;
  std::string foreignOutput_;
  std::set<std::string, std::less<>> addressesDone_;

  std::unique_ptr<Channel> channel_;
  std::atomic<Channel*> way_ = nullptr;  // the same, for the channel's own threads
};

}  // namespace tarv::mcp
