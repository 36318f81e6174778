// An editor's side of the Agent Client Protocol, by its official library: node client.mjs PATH-OF-TARV
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { Readable, Writable } from "node:stream";
import { client, methods, ndJsonStream } from "@agentclientprotocol/sdk";

const cwd = process.cwd();
const tarv = spawn(process.argv[2], ["acp", "--ask"], { cwd, stdio: ["pipe", "pipe", "inherit"] });
const exited = new Promise((resolve) => tarv.on("exit", resolve));

let updates = [];
let permit;
const kinds = () => new Set(updates.map((update) => update.sessionUpdate));
const text = (kind) =>
  updates.filter((u) => u.sessionUpdate === kind && u.content.type === "text").map((u) => u.content.text).join("");
const allow = (params) => ({ outcome: { outcome: "selected", optionId: params.options[0].optionId } });

const app = client({ name: "tests" })
  .onNotification(methods.client.session.update, ({ params }) => void updates.push(params.update))
  .onRequest(methods.client.session.requestPermission, ({ params }) => permit(params));

async function talk(agent) {
  const { session } = methods.agent;
  const about = await agent.request(methods.agent.initialize, { protocolVersion: 1, clientCapabilities: {} });
  assert.equal(about.protocolVersion, 1);
  assert.ok(about.agentCapabilities.loadSession);

  const opened = await agent.request(session.new, { cwd, mcpServers: [] });
  const { sessionId, modes, configOptions } = opened;
  assert.ok(modes.availableModes.length >= 2);
  assert.ok(configOptions.some((option) => option.category === "model"));

  // A prompt whose tools read, edit and run.
  const asked = [];
  permit = (params) => (asked.push(params.toolCall.kind), allow(params));
  const prompt = [{ type: "text", text: "The test fails. Please mend the program." }];
  const answer = await agent.request(session.prompt, { sessionId, prompt });
  assert.equal(answer.stopReason, "end_turn");
  assert.deepEqual(asked, ["edit", "execute"]);
  assert.match(readFileSync("greet.sh", "utf8"), /Hello/);
  assert.match(text("agent_message_chunk"), /it is mended/);
  for (const kind of ["agent_thought_chunk", "tool_call", "tool_call_update"]) assert.ok(kinds().has(kind), kind);

  // Cancelled while it waits for the user.
  const second = await agent.request(session.new, { cwd, mcpServers: [] });
  permit = async () => {
    await agent.notify(session.cancel, { sessionId: second.sessionId });
    return { outcome: { outcome: "cancelled" } };
  };
  const cancelled = await agent.request(session.prompt, { sessionId: second.sessionId, prompt });
  assert.equal(cancelled.stopReason, "cancelled");

  // The first session again, with all that was said in it.
  updates = [];
  await agent.request(session.load, { sessionId, cwd, mcpServers: [] });
  assert.match(text("user_message_chunk"), /The test fails/);
  assert.match(text("agent_message_chunk"), /it is mended/);
  assert.equal(updates.filter((update) => update.sessionUpdate === "tool_call").length, 4);

  await agent.request("_tarv/session/rename", { sessionId, title: "Greetings" });
  const { sessions } = await agent.request(session.list, { cwd });
  assert.equal(sessions.find((listed) => listed.sessionId === sessionId)?.title, "Greetings");
  assert.ok(sessions.some((listed) => listed.sessionId === second.sessionId));

  const otherMode = modes.availableModes.find((mode) => mode.id !== modes.currentModeId).id;
  await agent.request(session.setMode, { sessionId, modeId: otherMode });
  const set = await agent.request(session.setConfigOption, { sessionId, configId: "mode", value: modes.currentModeId });
  assert.equal(set.configOptions.find((option) => option.id === "mode").currentValue, modes.currentModeId);

  await agent.request(session.close, { sessionId });
}

await app.connectWith(ndJsonStream(Writable.toWeb(tarv.stdin), Readable.toWeb(tarv.stdout)), talk);
tarv.stdin.end();
assert.equal(await exited, 0);
