/*
 * Drives a started controller through its requests while the tests play main's part and answer
 * what it asks of the keychain. The tests cover refused requests, a server that hangs and a
 * sign-in renewed during a close. The latter two kill the controller and then start another on the
 * same folder, so what they check at the end was read from storage and not from memory.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { LocalMcpOverview } from "#ipc/mcp.ts";
import type { RunningController } from "#test/controller.ts";
import { startController } from "#test/controller.ts";
import { startMcpProvider } from "#test/mcp-provider.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const SEALED = "c2VhbGVk";

async function controllerIn(dataDir: string) {
  const controller = await startController(dataDir);
  // Tests that kill the controller themselves come here a second time, so kill has to bear being
  // repeated.
  onTestFinished(() => controller.kill());
  const connections = async () =>
    (await controller.request<LocalMcpOverview>("mcpOverview", {})).connections.map(({ status }) => status);
  return { controller, connections };
}

/** What the controller next asks of the keychain, and main's answer to it. */
async function keychainRequest(controller: RunningController) {
  const message = await controller.next((message) => "hostRequest" in message);
  const { id, ...request } = message["hostRequest"] as { id: number; type: string; payload?: string };
  // The answer carries the id of the question, which is how the controller can match the two. The
  // given fields are added to a successful reply.
  return { request, answer: (fields: object) => controller.send({ hostReply: { id, ok: true, ...fields } }) };
}

test("a refused request to connect surely changed nothing", async () => {
  const { controller, connections } = await controllerIn(join(await temporaryFolder(), "controller"));
  const remote = { kind: "remote", name: "Shop", mcpServerUrl: "http://shop.example/mcp", ciphertext: SEALED };
  const facts = { kind: "local", hasToken: false, headerNames: [], envNames: [] };
  // Each request breaks a different rule: a token sent over plain HTTP, local facts for a remote
  // server, removal of a built-in server, and a flow id that was never handed out.
  for (const [operation, input, refusal] of [
    ["createCustomMcp", { ...remote, facts: { hasToken: true, headerNames: [] } }, "must use HTTPS"],
    ["connectMcp", { typeId: "linear", authMethod: "manual_env", ciphertext: SEALED, facts }, "is a remote server"],
    ["removeCustomMcp", { typeId: "linear" }, "That server comes with"],
    ["awaitMcpOAuth", { flowId: randomUUID() }, "That sign-in is not in progress"],
  ] as const) {
    const refused = { message: expect.stringContaining(refusal), acceptance: "rejected" };
    // The second argument of expect labels a failure with the operation, as the loop would
    // otherwise hide which one it was.
    await expect(controller.request(operation, input), operation).rejects.toMatchObject(refused);
  }
  expect(await connections()).toEqual([]);
});

test("a server that hangs neither holds up the controller's close nor counts as broken after it", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  const { controller } = await controllerIn(dataDir);
  // The command starts but never speaks the protocol, so the connection test is still waiting when
  // the close begins.
  const server = { kind: "local", name: "Shop", command: ["sleep", "1000"], ciphertext: SEALED, envNames: [] };
  const connecting = controller.request("createCustomMcp", server);
  // The request cannot go on until this question is answered, so awaiting it any earlier would
  // hang the test.
  (await keychainRequest(controller)).answer({ credential: '{"kind":"local","environment":{}}' });
  expect(await controller.close()).toEqual([]);
  // The request still resolves, with a failed test in its result, because the connection itself
  // was stored.
  await expect(connecting).resolves.toMatchObject({ test: { ok: false } });
  await controller.kill();
  expect(await (await controllerIn(dataDir)).connections()).toEqual(["connected"]);
});

test("a sign-in that is renewed while the controller closes is kept", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  const { controller } = await controllerIn(dataDir);
  const provider = await startMcpProvider();
  const tokens = Promise.withResolvers<void>();
  // The provider holds back its new tokens until this promise is resolved further down.
  provider.beforeTokens = tokens.promise;
  const facts = { hasToken: true, headerNames: [] };
  const server = { kind: "remote", name: "Shop", mcpServerUrl: provider.mcpUrl, ciphertext: SEALED, facts };
  const connecting = controller.request("createCustomMcp", server);
  const tokenEndpoint = new URL("/token", provider.mcpUrl).href;
  const signIn = { kind: "remote", refreshToken: "refresh-0", tokenEndpoint, clientId: "tarnwick" };
  (await keychainRequest(controller)).answer({ credential: JSON.stringify(signIn) });
  // Once the provider has seen the grant, the renewal is surely under way, and only then does the
  // close begin.
  await expect.poll(() => provider.grants).toEqual(["refresh_token"]);

  // It is not awaited yet: the close waits for the renewal, which needs the tokens and the sealed
  // answer given below.
  const closing = controller.close();
  await expect(connecting).resolves.toMatchObject({ test: { ok: false } });
  tokens.resolve();
  const { answer, request } = await keychainRequest(controller);
  // The credential held "refresh-0"; the one to be sealed holds its successor, "refresh-1".
  expect(request).toMatchObject({ type: "sealMcpCredential", payload: expect.stringContaining("refresh-1") });
  answer({ ciphertext: "cmVuZXdlZA==" });
  expect(await closing).toEqual([]);
  await controller.kill();

  const { controller: next } = await controllerIn(dataDir);
  const { connections } = await next.request<LocalMcpOverview>("mcpOverview", {});
  expect(connections).toMatchObject([{ status: "connected" }]);
  // The ciphertext differs from the one first sent, so finding it here proves that the renewed
  // sign-in was stored.
  expect(await next.request("getMcpCredentialCiphertext", { id: connections[0]!.id })).toEqual({
    ciphertext: "cmVuZXdlZA==",
  });
});
