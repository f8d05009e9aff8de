import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { localMcpOverviewSchema } from "#ipc/mcp.ts";
import type { McpCredentialPayload } from "#lib/mcp/credential-payload.ts";
import { temporaryDatabase } from "#test/database.ts";
import { startMcpProvider } from "#test/mcp-provider.ts";
import { relayedCall } from "#test/relayed-call.ts";
import { McpStore } from "../../storage/mcp.ts";
import { ServerTools } from "../server-tools.ts";
import { LocalMcp } from "./local-mcp.ts";

const SERVER = join(import.meta.dirname, "../../../../test/support/local-mcp-server.ts");
const base64 = (text: string) => Buffer.from(text).toString("base64");

/** The service over an empty database. What stands for main's keychain only turns the text around. */
async function device() {
  const database = await temporaryDatabase();
  const store = new McpStore(database);
  // Read at each seal, so a test can lock and unlock the keychain between two calls.
  const keychain = { isOpen: true };
  const servers = new ServerTools();
  onTestFinished(() => servers.close());
  const mcp = new LocalMcp({
    store,
    servers,
    env: { PATH: process.env["PATH"] },
    fetch,
    async seal(payload) {
      return keychain.isOpen ? { ok: true, ciphertext: base64(payload) } : { ok: false, reason: "It is locked." };
    },
    // Reads the ciphertext from the store each time, so credentials that a test replaces there are
    // the ones opened next.
    unlock: async (id) => ({ ok: true, payload: Buffer.from(store.ciphertext(id), "base64").toString() }),
  });
  // Writes straight to the store, without the checks or the first tool listing of a normal
  // connect. A url makes a remote server with OAuth, a command a local one with environment
  // values.
  const add = (server: { url: string } | { command: string[] }, payload: McpCredentialPayload) => {
    const isRemote = "url" in server;
    const type = {
      name: "Shop",
      description: "",
      mcpConnectionType: isRemote ? ("remote" as const) : ("local" as const),
      mcpServerUrl: isRemote ? server.url : null,
      mcpCommand: isRemote ? null : server,
    };
    const authMethod = isRemote ? "mcp_oauth" : "manual_env";
    return store.createCustom({ type, authMethod, ciphertext: base64(JSON.stringify(payload)) }).connection;
  };
  return { add, database, keychain, mcp, store };
}

/** The device with a connection whose token has expired. */
async function signedIn(refreshToken = "refresh-0") {
  const here = await device();
  const provider = await startMcpProvider();
  const connection = here.add(
    { url: provider.mcpUrl },
    {
      kind: "remote",
      accessToken: "access-0",
      refreshToken,
      expiresAt: 1,
      tokenEndpoint: new URL("/token", provider.mcpUrl).href,
      clientId: "tarnwick",
    },
  );
  // The tool is entered by hand, so that no listing uses the expired token before the test does.
  here.store.upsertCatalog(connection.typeId, [{ name: "whoami", inputSchema: {} }]);
  return { ...here, connection, provider, ask: () => here.mcp.relayCall(connection.typeId, relayedCall("whoami")) };
}

test("renewed tokens that can't be saved serve their use, and are saved before the next one", async () => {
  const { ask, connection, keychain, mcp, provider, store } = await signedIn();
  keychain.isOpen = false;
  // The token was renewed although the keychain is locked, and this call is served with the new
  // one.
  expect(await ask()).toMatchObject({ content: [{ text: "Bearer access-1" }] });
  expect(store.connection(connection.id)).toMatchObject({
    status: "error",
    lastError:
      "Tarnwick renewed Shop's sign-in but could not save it: It is locked. Test tries to save it again; otherwise reconnect.",
  });
  // The connection is now marked as failed, so runs are no longer offered the server and a call to
  // it gives null.
  expect([await ask(), mcp.runServers()]).toEqual([null, []]);

  keychain.isOpen = true;
  // The test first saves the tokens kept in memory, then lists the tools with them.
  expect(await mcp.test(connection.id)).toEqual({ ok: true, toolCount: 1 });
  expect(Buffer.from(store.ciphertext(connection.id), "base64").toString()).toContain("refresh-1");
  expect(await ask()).toMatchObject({ content: [{ text: "Bearer access-1" }] });
  // One renewal for the whole test: the tokens waiting to be saved were used again, not renewed
  // again.
  expect(provider.grants).toEqual(["refresh_token"]);
});

test("renewed tokens that could not be saved are saved at the close at last", async () => {
  const { ask, connection, keychain, mcp, store } = await signedIn();
  keychain.isOpen = false;
  // Leaves the renewed tokens in memory alone, since the keychain is locked.
  await ask();
  keychain.isOpen = true;
  // No further use comes in between, so it must be the close that saves them.
  await mcp.close();
  expect(Buffer.from(store.ciphertext(connection.id), "base64").toString()).toContain("refresh-1");
});

test("a token that its provider ended early is renewed once, and otherwise the person is told", async () => {
  const early = await signedIn();
  // An hour ahead, in seconds like expiresAt. The token does not look expired, so only the
  // server's refusal can bring about a renewal.
  const far = Math.floor(Date.now() / 1_000) + 3_600;
  const payload = (refreshToken?: string) => ({
    kind: "remote" as const,
    accessToken: "ended",
    expiresAt: far,
    tokenEndpoint: new URL("/token", early.provider.mcpUrl).href,
    clientId: "tarnwick",
    ...(refreshToken && { refreshToken }),
  });
  const save = (to: object) => early.store.replaceCiphertext(early.connection.id, base64(JSON.stringify(to)));
  save(payload("refresh-0"));
  // Both calls start with the refused token, yet a single renewal has to serve them both, as the
  // one grant below shows.
  const answers = await Promise.all([early.ask(), early.ask()]);
  expect(answers).toMatchObject([
    { content: [{ text: "Bearer access-1" }] },
    { content: [{ text: "Bearer access-1" }] },
  ]);
  expect(early.provider.grants).toEqual(["refresh_token"]);

  // Without a refresh token nothing can be renewed, so the refusal goes to the person and is
  // stored with the connection.
  save(payload());
  const told = "The server does not accept the sign-in. Connect it again.";
  await expect(early.ask()).rejects.toThrow(told);
  expect(early.store.connection(early.connection.id)).toMatchObject({ status: "error", lastError: told });
});

test("only the person's own test shows what a server wrote, without its secrets", async () => {
  const { add, mcp, store } = await device();
  // The server writes its key to stderr and ends shortly after, without having answered.
  const command = ["sh", "-c", 'echo "No file for $KEY" >&2; sleep 0.1'];
  const connection = add({ command }, { kind: "local", environment: { KEY: "four" } });
  const error = "Could not list Shop's tools: The server ended before it answered.";
  expect(await mcp.test(connection.id, { showOutput: true })).toEqual({
    ok: false,
    error,
    output: "No file for [redacted key]",
  });
  // Without showOutput the same failure comes back without the server's text, and the stored error
  // leaves it out too.
  expect([await mcp.test(connection.id), store.connection(connection.id)?.lastError]).toEqual([
    { ok: false, error },
    error,
  ]);
});

test("a sign-in that its provider has ended is not tried again", async () => {
  // The provider refuses this refresh token with invalid_grant, which is a permanent failure.
  const { ask, connection, mcp, provider, store } = await signedIn("used-up");
  await expect(ask()).rejects.toThrow(
    "Could not refresh the OAuth token. OAuth refresh failed with 400: invalid_grant",
  );
  const { lastError } = store.connection(connection.id)!;
  expect(lastError).toContain("Reconnect this integration.");
  // This failure comes from the stored error. The provider is not asked again, so its list below
  // still holds just the refused attempt from above.
  expect(await mcp.test(connection.id)).toEqual({ ok: false, error: `Could not list Shop's tools: ${lastError}` });
  expect([store.connection(connection.id)!.lastError, provider.grants]).toEqual([lastError, ["refresh_token"]]);
});

test("runs use the newest connection of a server while it works, and its last known tools", async () => {
  const { add, database, mcp, store } = await device();
  const payload = { kind: "local" as const, environment: { SHOP_KEY: "four" } };
  const first = add({ command: [process.execPath, SERVER, "look"] }, payload);
  const { typeId } = first;
  expect(await mcp.connectResult(first.id)).toMatchObject({ connection: { status: "connected", tools: { count: 1 } } });
  // A second connection to the same server takes the place of the first, which the overview then
  // shows as disabled.
  const second = store.store({ typeId, authMethod: "manual_env", ciphertext: base64(JSON.stringify(payload)) });
  const overview = localMcpOverviewSchema.parse(mcp.overview());
  expect(overview.connections.map(({ id, status }) => [id, status])).toEqual([
    [second.id, "connected"],
    [first.id, "disabled"],
  ]);
  // One entry for the server, although two connections are stored.
  expect(mcp.runServers()).toEqual([{ serverKey: typeId, displayName: "Shop" }]);
  // The tool reports the length of its key: "four" has 4 letters, so the environment value has
  // reached the process.
  expect(await mcp.relayCall(typeId, relayedCall("look"))).toMatchObject({
    content: [{ text: "look with a key of 4 letters" }],
  });
  // The server offers only "look", so a call to another tool gives null and no error.
  expect(await mcp.relayCall(typeId, relayedCall("sell"))).toBeNull();

  // Sets every catalog row back to an old date, so that the next refresh takes it for stale.
  const age = (time: string) => database.sqlite.prepare("UPDATE mcp_tool_catalog SET refreshed_at = ?").run(time);
  const refreshedAt = () => store.catalog(typeId)!.refreshedAt;
  age("2026-01-01T00:00:00.000Z");
  await mcp.refreshStaleCatalogs();
  expect(refreshedAt()).not.toMatch(/^2026-01-01/);
  // It is broken now, which only the person's own test holds against it.
  database.sqlite.prepare("UPDATE mcp_custom_types SET command_json = ?").run('{"command": ["false"]}');
  age("2026-01-01T00:00:00.000Z");
  await mcp.refreshStaleCatalogs();
  // The refresh failed and left the old date in place, and the server is still offered to runs.
  expect([refreshedAt(), mcp.runServers().length]).toEqual(["2026-01-01T00:00:00.000Z", 1]);
  // The same failure in the person's own test does count: runs get neither the server nor its
  // tools.
  await mcp.test(second.id);
  expect([mcp.runServers(), mcp.relayList(typeId)]).toEqual([[], []]);

  // Disconnecting again changes nothing and says so with false, as does removing the type again
  // below.
  expect([store.disconnect(second.id), store.disconnect(second.id)]).toEqual([true, false]);
  expect(() => store.ciphertext(second.id)).toThrow("That MCP connection is not active.");
  expect([store.removeCustom(typeId), store.removeCustom(typeId), store.connections()]).toEqual([true, false, []]);
});

test("a server that repeats its key in a refusal does not bring it to the person or into the database", async () => {
  const { add, mcp, store } = await device();
  const key = "made-up-key-of-a-shop";
  // The server reads the first request, answers it with an error that contains the key, and then
  // stays alive through cat. The id 0 has to match that request for the refusal to be taken as its
  // answer.
  const refusal = `read line; printf '{"jsonrpc":"2.0","id":0,"error":{"code":1,"message":"No key %s"}}\\n' "$KEY"; cat`;
  const connection = add({ command: ["sh", "-c", refusal] }, { kind: "local", environment: { KEY: key } });
  // The result and the stored connection are joined into one text, so the search for the key
  // covers both.
  const told = JSON.stringify([await mcp.test(connection.id), store.connection(connection.id)]);
  // Shows that the refusal did arrive; without this, the next check would also pass on some
  // unrelated failure.
  expect(told).toContain("No key ");
  expect(told).not.toContain(key);
});

test.each([
  ["linear", { kind: "local" as const }, "Linear is a remote server."],
  ["figma", { kind: "remote" as const }, "Figma is a local command."],
  ["figma", { kind: "local" as const }, "Missing required environment values: FIGMA_API_KEY"],
  ["linear", { headerNames: ["X-Key"] }, "Remote MCP connections require a bearer token."],
  ["metabase", { hasToken: true }, "Metabase connects through OAuth. Use Authorize instead."],
  ["none", {}, "MCP integration type not found."],
])("%s can't be connected with %j", async (typeId, facts, refusal) => {
  const { mcp } = await device();
  // Each row names only the facts that matter to it, and they replace these defaults. The Figma
  // row with kind "local" therefore fails for its empty envNames.
  const given = { kind: "remote" as const, hasToken: false, headerNames: [], envNames: [], ...facts };
  // The refusal is thrown at once, not returned as a result or a rejected promise.
  expect(() => mcp.checkConnect(typeId, given)).toThrow(refusal);
});
