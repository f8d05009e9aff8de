import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { LocalMcpOverview } from "#ipc/mcp.ts";
import { startController } from "#test/controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const SEALED = "c2VhbGVk";

async function controllerIn(dataDir: string) {
  const controller = await startController(dataDir);
  onTestFinished(() => controller.kill());
  const connections = async () =>
    (await controller.request<LocalMcpOverview>("mcpOverview", {})).connections.map(({ status }) => status);
  return { controller, connections };
}

test("a refused request to connect surely changed nothing", async () => {
  const { controller, connections } = await controllerIn(join(await temporaryFolder(), "controller"));
  const remote = { kind: "remote", name: "Shop", mcpServerUrl: "http://shop.example/mcp", ciphertext: SEALED };
  const facts = { kind: "local", hasToken: false, headerNames: [], envNames: [] };
  for (const [operation, input, refusal] of [
    ["createCustomMcp", { ...remote, facts: { hasToken: true, headerNames: [] } }, "must use HTTPS"],
    ["connectMcp", { typeId: "linear", authMethod: "manual_env", ciphertext: SEALED, facts }, "is a remote server"],
    ["removeCustomMcp", { typeId: "linear" }, "That server comes with"],
    ["awaitMcpOAuth", { flowId: randomUUID() }, "That sign-in is not in progress"],
  ] as const) {
    const refused = { message: expect.stringContaining(refusal), acceptance: "rejected" };
    await expect(controller.request(operation, input), operation).rejects.toMatchObject(refused);
  }
  expect(await connections()).toEqual([]);
});

test("a server that hangs neither holds up the controller's close nor counts as broken after it", async () => {
  const dataDir = join(await temporaryFolder(), "controller");
  const { controller } = await controllerIn(dataDir);
  const server = { kind: "local", name: "Shop", command: ["sleep", "1000"], ciphertext: SEALED, envNames: [] };
  const connecting = controller.request("createCustomMcp", server);
  const { hostRequest } = (await controller.next((message) => "hostRequest" in message)) as {
    hostRequest: { id: number };
  };
  const credential = '{"kind":"local","environment":{}}';
  controller.send({ hostReply: { id: hostRequest.id, ok: true, credential } });
  expect(await controller.close()).toEqual([]);
  await expect(connecting).resolves.toMatchObject({ test: { ok: false } });
  await controller.kill();
  expect(await (await controllerIn(dataDir)).connections()).toEqual(["connected"]);
});
