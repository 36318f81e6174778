// The protocol server: one client, one session at a time.
#pragma once

#include "engine/acp/client_requests.h"
#include "engine/acp/host_tools.h"
#include "engine/acp/pickers.h"
#include "engine/acp/session.h"
#include "engine/acp/steering.h"

namespace tarv {

// What the client said of itself in `initialize`.
struct ClientCapabilities {
  bool notices = false;              // shows notices apart from the answer
  bool appendsOutput = false;        // adds new output of a running command to what it shows of it
  bool configOptionUpdates = false;  // wants to be told when its pickers change
  bool formElicitation = false;
  bool urlElicitation = false;
  std::string instructions;  // for the model, in every session; may be empty
};

// Its thread reads requests and answers all but prompts, which run on a thread of their own.
struct AcpServer {
  AcpServer(output::Sink& out, RunRequest options)
      : output(out), requests(output), options(std::move(options)) {}

  RpcOutput output;         // any thread
  ClientRequests requests;  // any thread
  SteeringQueue steering;   // any thread

  const RunRequest options;  // of the command line; stands above the settings
  ClientCapabilities client;
  HostTools hostTools;
  bool initialized = false;
  bool (*hasCommand)(std::string_view name) = nullptr;  // whether this tarv has it

  std::shared_ptr<sessions::SessionStore> store;  // of all sessions; null: none can be kept
  std::string folder;                             // where sessions work that name no other
  std::vector<std::string> startupNotices;        // for the user, once there is a session

  // Changes only while no prompt runs.
  std::unique_ptr<AcpSession> session;
  std::map<std::string, LeftSession, std::less<>> left;  // sessions before it, by id
  Pickers pickers;
};

namespace acp {

// Whether the request's `sessionId` names the session that is open.
std::expected<void, RpcError> checkSession(const AcpServer& server, const json::Value& params);

}  // namespace acp
}  // namespace tarv
