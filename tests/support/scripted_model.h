// A model on 127.0.0.1 that says what a test tells it to, in the form of whichever provider it is asked as:
//   ScriptedModel model({call("read_file", R"({"path":"a.txt"})"), say("It is empty.")});
//   ... point a connection at model.url() ...
//   EXPECT_EQ(model.request(1).toolResult(), "");
#pragma once

#include <initializer_list>
#include <map>

#include "engine/base/json/json.h"
#include "tests/support/loopback_server.h"
#include "tests/support/model_reply.h"

namespace tarv::test {

struct ModelRequest {
  std::string method;
  std::string path;  // with its query
  std::vector<std::pair<std::string, std::string>> headers;
  std::string body;
  json::Value json;  // null when the body is no JSON
  Wire wire = Wire::responses;

  // The first header of that name in any case; empty when there is none.
  std::string header(std::string_view name) const;
  // The texts of all tool results in the conversation, and the last of them; empty when there is none.
  std::vector<std::string> toolResults() const;
  std::string toolResult() const;
};

class ScriptedModel {
 public:
  // A step is an answer, or a function that makes one from what was asked.
  struct Step : std::function<ModelAnswer(const ModelRequest&)> {
    Step(ModelAnswer answer)
        : function([answer = std::move(answer)](const ModelRequest&) { return answer; }) {}
    template <class Function>
    requires std::is_invocable_r_v<ModelAnswer, Function, const ModelRequest&> Step(Function make)
        : function(std::move(make)) {}
  };

  explicit ScriptedModel(std::initializer_list<Step> steps, std::uint16_t port = 0);

  // The base of all forms: url() + "/responses", "/messages", "/chat/completions", "/v4/ai/language-model",
  // "/v1beta/interactions".
  std::string url() const { return server_.url(); }
  std::uint16_t port() const { return server_.port(); }

  void add(Step step);
  // Answers every request that comes after the script; without it they fail with status 500.
  void otherwise(Step step);
  // Answers the safety reviews of auto mode, which are no part of the script; without it they are refused.
  void reviewer(Step step);
  std::vector<ModelRequest> reviews() const;
  // Answers a GET whose path, without its query, ends like this. "/models" lists "scripted" unless told
  // otherwise.
  void serve(std::string pathEnd, std::string body, int status = 200);

  // The model calls so far, in the order in which they came.
  std::vector<ModelRequest> requests() const;
  ModelRequest request(std::size_t index) const;  // fails the program when there was none
  std::vector<ModelRequest> otherRequests() const;
  int connectionCount() const { return server_.connectionCount(); }

 private:
  void converse(Connection& connection);
  bool answerOther(Connection& connection, ModelRequest request);
  bool answerCall(Connection& connection, const ModelAnswer& answer, const ModelRequest& request, int number);

  mutable std::mutex mutex_;
  std::vector<Step> steps_;
  std::optional<Step> otherwise_, reviewer_;
  std::map<std::string, std::pair<int, std::string>> served_;
  std::vector<ModelRequest> requests_, otherRequests_, reviews_;
  LoopbackServer server_;  // last: its threads use the rest
};

}  // namespace tarv::test
