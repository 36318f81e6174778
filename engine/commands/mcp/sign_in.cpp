/*
 * Signs the user in to a configured remote MCP server through the browser, or signs them out and
 * revokes the login. Both commands look the server up by name first. A sign-in then asks whether
 * the server may be talked to and whether a login would have any effect, before it hands over to
 * the browser exchange. A refusal goes to context.err as one sentence with a failed exit status,
 * while an output that can't be written travels up as an error through TRY.
 */
#include "engine/mcp/sign_in/sign_in.h"

#include <fmt/format.h>

#include "engine/auth/sign_in/open_browser.h"
#include "engine/base/system/env.h"
#include "engine/commands/earlier_sign_outs.h"
#include "engine/commands/mcp/status_text.h"
#include "engine/commands/paste_reader.h"
#include "engine/mcp/sign_in/sign_out.h"

namespace tarv::mcp_cli {
namespace {

constexpr std::string_view unreadableStore =
    "tarv can't read the saved MCP sign-ins in ~/.tarv/mcp-credentials/credentials-v3.json. A newer tarv "
    "saved "
    "them, or they're damaged; fix or delete them, then try again.";

// The entry of a server that one can sign in to; else the exit status, and the user knows why.
std::expected<McpServerConfig, int> findRemote(const Context& context, const std::string& name) {
  const auto refuse = [&](const std::string& text) {
    (void)output::writeLine(context.err, text);
    return std::unexpected(commands::failed);
  };
  auto config = context.load();
  // Nothing is printed here, as the user is taken to know already why the load failed.
  if (!config) return std::unexpected(commands::failed);
  const auto server = std::ranges::find(config->servers, name, &McpServerConfig::name);
  if (server == config->servers.end())
    return refuse(fmt::format("No MCP server named {}. tarv mcp list shows them.", shown(name)));
  // Just stdio is turned away; http and sse entries both pass.
  if (server->transport == McpTransport::stdio)
    return refuse(fmt::format("{} runs a command, so it has no login.", shown(name)));
  // The iterator points into the local config, so the entry is moved out before that config goes
  // away.
  return std::move(*server);
}

// Of a server that must not be talked to, and so not signed in to either.
std::string heldBackText(const Context& context, const McpServerConfig& server) {
  // The manager gets this one server and no other, so the front status is the one wanted.
  const McpManager manager(context.managerFor({.servers = {server}}, nullptr));
  const McpServerStatus status = manager.status().front();
  // Relies on the order of McpServerState: idle to failed come first and mean that the server may
  // be talked to, and the states after them hold it back. An empty text tells signIn to go on.
  if (status.state <= McpServerState::failed) return {};
  const bool lacks = !status.variable.empty();  // "needs $NAME"
  // A state with a variable brings its own verb, as in "docs needs $TOKEN."; the others need "is",
  // as in "docs is waiting for approval: tarv mcp approve docs."
  std::string text =
      fmt::format("{} {}{}", shown(server.name), lacks ? "" : "is ", describeStatus(status, false));
  if (status.state == McpServerState::waitingForApproval) text += ": tarv mcp approve " + shown(server.name);
  return text + ".";
}

Result<> showAddress(const Context& context, const std::string& url, bool openBrowser) {
  if (openBrowser) {
    // Written before the browser is started, so the user has the address even if none opens. The
    // printed copy is sanitized for the terminal; the browser gets the address as it is.
    TRY(context.out.write(
        fmt::format("Approve in your browser. If it didn't open, go to:\n  {}\n", text::sanitized(url))));
    signIn::openBrowser(url);
    return {};
  }
  return context.out.write(fmt::format(
      "Open this address in a browser and approve:\n  {}\nThen paste the address the browser ends on "
      "here, or wait if it comes back on its own.\n",
      text::sanitized(url)));
}

}  // namespace

bool mayOpenBrowser() {
  // Presence is what counts, not the value: TARV_NO_OPEN_BROWSER=0 also keeps the browser shut.
  // Over SSH a browser would open on the far machine, not in front of the user.
  return !env::get("TARV_NO_OPEN_BROWSER") && !env::get("SSH_CONNECTION");
}

// Makes none of the checks that signIn makes, so another caller has to know already that the
// server is remote, not held back and without a login of its own.
Result<int> signInTo(const Context& context, const McpServerConfig& server, bool openBrowser) {
  const std::string name = shown(server.name);
  const auto refuse = [&](const std::string& text) -> Result<int> {
    TRY(output::writeLine(context.err, text));
    return commands::failed;
  };
  TRY(login::revokeEarlierSignOuts(context.err, revocation::Queue::mcp, context.cancel));
  // Looked up before the user is sent to approve anything, because an unreadable store ends the
  // sign-in. Other lookup errors don't stop it, and neither does a login that is already saved.
  const auto saved = mcpLogins::find(mcpLogins::ownerOf(server, context.workspace));
  if (!saved && saved.error() == Error::CredentialStoreUnreadable)
    return refuse(fmt::format("Can't sign in to {}: {}", name, unreadableStore));

  auto signIn = McpSignIn::begin(server, context.workspace, context.cancel);
  if (!signIn)
    return refuse(fmt::format("Couldn't sign in to {}: {}.", name, text::sanitized(signIn.error())));
  TRY(showAddress(context, signIn->url(), openBrowser));
  // The lambda bounds the reader's life: it takes pasted lines while finish() waits, and is gone
  // before a result is written below.
  const auto finish = [&] {
    const login::PasteReader reader(
        context.err, [&](std::string_view line) { return signIn->pasteUrl(line); },
        "That isn't the address that the browser ends on (http://127.0.0.1:.../callback?...).");
    return signIn->finish(context.cancel);
  };
  const auto done = finish();
  if (!done) return refuse(fmt::format("Couldn't sign in to {}: {}.", name, text::sanitized(done.error())));
  // The server accepted the sign-in, but without a saved login later runs have nothing to use, so
  // this exits as a failure.
  if (!done->saveProblem.empty()) {
    return refuse(
        fmt::format("Signed in to {}, but couldn't save the login: {}. Sign in again once that's fixed.",
                    name, done->saveProblem));
  }
  // A login that couldn't be checked is still saved and counts as success; just the wording
  // differs.
  TRY(output::writeLine(
      context.out, done->checked
                       ? fmt::format("Signed in to {}.", name)
                       : fmt::format("Signed in to {}, but tarv couldn't check the login with it.", name)));
  return commands::succeeded;
}

Result<int> signIn(const Context& context, const Request& request) {
  const auto server = findRemote(context, request.name);
  if (!server) return server.error();
  const std::string heldBack = heldBackText(context, *server);
  if (!heldBack.empty()) {
    TRY(output::writeLine(context.err, heldBack));
    return commands::failed;
  }
  if (const auto own = mcp::ownLogin(*server)) {
    TRY(output::writeLine(
        context.err, fmt::format("{} uses {}, so a login would have no effect.", shown(request.name), *own)));
    return commands::failed;
  }
  // The request and the environment must both allow a browser; otherwise the user gets the address
  // to open and paste back.
  return signInTo(context, *server, request.openBrowser && mayOpenBrowser());
}

// Doesn't ask whether the server is held back, so a disabled or rejected one can still be signed
// out of.
Result<int> signOut(const Context& context, const Request& request) {
  const auto server = findRemote(context, request.name);
  if (!server) return server.error();
  const std::string name = shown(request.name);
  const auto out = mcpLogins::signOut(mcpLogins::ownerOf(*server, context.workspace), context.cancel);
  if (!out) {
    TRY(output::writeLine(context.err,
                          out.error() == Error::CredentialStoreUnreadable
                              ? fmt::format("Can't sign out of {}: {}", name, unreadableStore)
                              : fmt::format("Couldn't sign out of {}: {}. Try again once that's fixed.", name,
                                            mcpLogins::describeWriteError(out.error()))));
    return commands::failed;
  }
  // The order matters: revocable is read only once a login was removed, and the revocation's
  // outcome only if it was revocable. Having had no login is not an error and exits with success.
  const auto text = [&]() -> std::string {
    if (!out->removed) return fmt::format("{} wasn't signed in.", name);
    if (!out->revocable) {
      return fmt::format(
          "Signed out of {} here, but the login wasn't revoked at its server, so its tokens stay "
          "valid until they expire.",
          name);
    }
    if (out->revocation == revocation::SignOut::revoked) return fmt::format("Signed out of {}.", name);
    const bool later = out->revocation == revocation::SignOut::tryLater;
    return fmt::format(
        "Signed out of {} here, but its server didn't confirm the revocation, so its tokens may stay "
        "valid {}",
        name, later ? "for now. tarv will try again later." : "until they expire.");
  };
  TRY(output::writeLine(context.out, text()));
  // Comes after the outcome is written, so the user can read it without waiting for older
  // revocations. Skipped when this sign-out's own revocation went unconfirmed.
  if (!out->revocable || out->revocation == revocation::SignOut::revoked)
    TRY(login::revokeEarlierSignOuts(context.err, revocation::Queue::mcp, context.cancel));
  return commands::succeeded;
}

}  // namespace tarv::mcp_cli
