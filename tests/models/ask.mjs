// Questions to model servers of other makers, over each protocol that they speak: node ask.mjs PATH-OF-TARV
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { LLMock } from "@copilotkit/aimock";
import { MockLLM } from "phantomllm";

const home = mkdtempSync(join(tmpdir(), "tarv-models-"));
const work = join(home, "work");
mkdirSync(join(home, ".tarv"), { mode: 0o700 });
mkdirSync(work);
writeFileSync(join(work, "secret.txt"), "The word is marzipan.\n");

function ask(protocol, url, prompt) {
  const settings = join(home, ".tarv/settings.json");
  const server = { protocol, base_url: url, auth: { type: "none" } };
  writeFileSync(settings, JSON.stringify({ provider: "mock", models: { mock: "gpt-4o" }, providers: { mock: server } }));
  chmodSync(settings, 0o600);
  const environment = { ...process.env, HOME: home };
  delete environment.TARV_HOME;
  const tarv = spawn(process.argv[2], ["ask", "--no-save", prompt], { cwd: work, env: environment });
  const out = { text: "", errors: "" };
  tarv.stdout.on("data", (piece) => (out.text += piece));
  tarv.stderr.on("data", (piece) => (out.errors += piece));
  return new Promise((resolve) => tarv.on("close", (status) => resolve({ ...out, status })));
}

const last = (request) => JSON.stringify(request.messages.at(-1));
const first = new LLMock({ port: 0, chunkSize: 3 });
first.addFixture({ match: { predicate: (request) => last(request).includes("marzipan") }, response: { content: "It is marzipan – “süß”." } });
first.onMessage("read", { toolCalls: [{ name: "read_file", arguments: { path: "secret.txt" } }] });
first.onMessage("hello", { content: "Hello from a server that nobody here wrote." });
first.onMessage("refuse", { error: { message: "This model is asleep.", type: "invalid_request_error" }, status: 400 });

const second = new MockLLM();

try {
  await first.start();
  await second.start();
  second.given.chatCompletion.willStream(["Hello", " again", "."]);
  const forms = ["openai-chat-completions", "openai-responses", "anthropic-messages"];
  for (const protocol of forms) {
    const hello = await ask(protocol, `${first.url}/v1`, "hello");
    assert.equal(hello.text, "Hello from a server that nobody here wrote.\n", protocol + hello.errors);
    const read = await ask(protocol, `${first.url}/v1`, "read the file");
    assert.ok(read.text.endsWith("It is marzipan – “süß”.\n"), protocol + read.text + read.errors);
    const refused = await ask(protocol, `${first.url}/v1`, "refuse me");
    assert.notEqual(refused.status, 0);
    assert.match(refused.errors, /This model is asleep\./, protocol);
  }
  for (const protocol of forms.slice(0, 2)) {
    const hello = await ask(protocol, second.apiBaseUrl, "hello");
    assert.equal(hello.text, "Hello again.\n", protocol + hello.errors);
  }
} finally {
  await first.stop();
  await second.stop();
  rmSync(home, { recursive: true });
}
