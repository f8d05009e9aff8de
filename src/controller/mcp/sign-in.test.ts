/*
 * Runs whole sign-ins against providers that listen on local ports, with the test playing the
 * browser. Most tests build the services, begin a sign-in and come back to its callback address
 * with an answer of their choice. They then compare three things: the page that the visit shows,
 * the outcome that the waiting caller gets, and what the provider was asked for. Promises that
 * hold back a provider's answer let a test act in the middle of a sign-in.
 */
import { spawn } from "node:child_process";
import { createRequire } from "node:module";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { freePort } from "#test/free-port.ts";
import { startMcpProvider } from "#test/mcp-provider.ts";
import { relayedCall } from "#test/relayed-call.ts";
import { McpStore } from "../storage/mcp.ts";
import type { McpSignInInput } from "./connect-inputs.ts";
import { LocalMcp } from "./device/local-mcp.ts";
import { ServerTools } from "./server-tools.ts";
import { LocalMcpOAuth } from "./sign-in.ts";

/** The services over an empty database. What stands for main's keychain only turns the text around. */
async function services({ ttlMs }: { ttlMs?: number } = {}) {
  const store = new McpStore(await temporaryDatabase());
  const mcp = new LocalMcp({
    store,
    servers: new ServerTools(fetch),
    env: {},
    fetch,
    seal: async (payload) => ({ ok: true, ciphertext: Buffer.from(payload).toString("base64") }),
    unlock: async (id) => ({ ok: true, payload: Buffer.from(store.ciphertext(id), "base64").toString() }),
  });
  const signIn = new LocalMcpOAuth({ mcp, ttlMs });
  // Ends sign-ins that a test leaves open, as some only look at the provider's page.
  onTestFinished(() => signIn.close());
  return { mcp, signIn };
}

/** Begins a sign-in, to a new server if only an address is given. Gives what the browser does at its end. */
async function begun({ signIn }: Awaited<ReturnType<typeof services>>, to: string | McpSignInInput) {
  const { flowId, stranger, url } = await signIn.start(
    typeof to === "string" ? { custom: { name: "Acme", mcpServerUrl: to } } : to,
  );
  const page = new URL(url);
  const outcome = signIn.wait(flowId);
  // A test may look at the outcome long after it was rejected. Without this handler the early
  // rejection would be reported as unhandled; later handlers still get it.
  outcome.catch(() => {});
  return {
    page,
    stranger,
    outcome,
    async comeBack(answer: Record<string, string>) {
      // The callback's port differs from one sign-in to the next, so the address is read from the
      // provider's page, as a real provider would do.
      const address = new URL(page.searchParams.get("redirect_uri")!);
      // The answer is spread last, so that a test can replace the right state with a wrong one.
      address.search = new URLSearchParams({ state: flowId, ...answer }).toString();
      return (await fetch(address)).text();
    },
  };
}

test("signs in to a server of the protocol's own library", async () => {
  const [port, authPort] = [await freePort(), await freePort()];
  const example = createRequire(import.meta.url).resolve(
    "@modelcontextprotocol/sdk/examples/server/simpleStreamableHttp.js",
  );
  const server = spawn(process.execPath, [example, "--oauth"], {
    env: { MCP_PORT: String(port), MCP_AUTH_PORT: String(authPort) },
    stdio: "ignore",
  });
  onTestFinished(() => void server.kill());
  // Any HTTP status will do, since fetch rejects only while nothing listens on the port.
  await vi.waitFor(() => Promise.all([port, authPort].map((listening) => fetch(`http://localhost:${listening}`))));

  const { mcp, signIn } = await services();
  const mcpServerUrl = `http://localhost:${port}/mcp`;
  const { flowId, url } = await signIn.start({ custom: { name: "Example & co", mcpServerUrl } });
  // One request plays the whole visit: fetch follows the redirects from the provider's page to the
  // callback and ends at the page shown there.
  const page = await fetch(url);
  expect(await page.text()).toContain("<h1>Tarnwick is connected to Example &amp; co</h1>");

  const { connection, test } = await signIn.wait(flowId);
  expect(test).toEqual({ ok: true, toolCount: expect.any(Number) });
  expect(connection).toMatchObject({ authMethod: "mcp_oauth", status: "connected" });
  expect(mcp.type(connection.typeId)).toMatchObject({ name: "Example & co", mcpServerUrl, custom: true });
});

test("renews tokens once for all who use a server at once, however short the new ones live", async () => {
  const provider = await startMcpProvider();
  provider.lifetime = 100;
  const here = await services();
  const { comeBack, outcome, page } = await begun(here, provider.mcpUrl);
  expect(page.searchParams.get("tenant")).toBe("1");
  const visit = comeBack({ code: "granted" });
  // The test of the new connection already renews.
  const { connection } = await outcome;
  await visit;
  // From here on only the grants that the twenty calls cause are counted.
  provider.grants.length = 0;

  const answers = await Promise.all(
    Array.from({ length: 20 }, () => here.mcp.relayCall(connection.typeId, relayedCall("whoami"))),
  );
  // The twenty calls find the same outdated token and share one renewal. The code gave the first
  // token and the connection's test renewed it once, so this renewal brings the third, which is
  // the one that each answer names.
  expect(provider.grants).toEqual(["refresh_token"]);
  expect(answers).toEqual(
    answers.map(() => expect.objectContaining({ content: [{ type: "text", text: "Bearer access-3" }] })),
  );
});

test("a sign-in that is cancelled before its page is ready gives none", async () => {
  const provider = await startMcpProvider();
  const { signIn } = await services();
  const started = signIn.start({ custom: { name: "Acme", mcpServerUrl: provider.mcpUrl } });
  // The attempt is registered before start first waits, so it can be cancelled at once. The id of
  // a known server matches nothing here, as a custom sign-in has none: hence 0, then 1.
  expect([signIn.cancel({ typeId: "linear" }), signIn.cancel({ custom: true })]).toEqual([0, 1]);
  await expect(started).rejects.toThrow("The sign-in was cancelled.");
});

test("gives nobody the code for an account at another provider, unless that provider knows them", async () => {
  const [bank, shop] = [await startMcpProvider(), await startMcpProvider()];
  const [iss, { host, origin }] = [new URL(bank.mcpUrl).origin, new URL(shop.mcpUrl)];
  // The shop sends people to the bank's page but keeps its own token endpoint, so a code that the
  // bank gave would end up at the shop.
  shop.metadata = { authorization_endpoint: `${iss}/authorize` };
  const here = await services();
  const hostile = await begun(here, shop.mcpUrl);
  // The person can be told before they open the page who would get the code.
  expect(hostile).toMatchObject({ stranger: host, page: { origin: iss } });
  expect(await hostile.comeBack({ code: "granted", iss })).toContain("Nothing was sent.");
  await expect(hostile.outcome).rejects.toThrow(`came from ${iss}, but was to go to ${host}`);

  // The page may also lead on to another provider's.
  shop.metadata = {};
  const leading = await begun(here, shop.mcpUrl);
  // The page and the token endbelong both to the shop here, so nothing looks odd until the
  // callback names the bank as the issuer.
  expect(leading.stranger).toBeNull();
  expect(await leading.comeBack({ code: "granted", iss })).toContain("Nothing was sent.");
  // Neither visit led to a token request, so no code left the application.
  expect(shop.grants).toEqual([]);

  shop.metadata = { authorization_endpoint: `${iss}/authorize` };
  // Now the bank's own metadata names the shop's token endpoint. That is what makes the shop known
  // there, and the same answer as before is accepted.
  bank.metadata = { token_endpoint: `${origin}/token` };
  const known = await begun(here, shop.mcpUrl);
  expect(known.stranger).toBeNull();
  expect(await known.comeBack({ code: "granted", iss })).toContain("Tarnwick is connected to Acme");
});

test("lets a server add nothing to a provider's page that sends the code, or word of who gave it, elsewhere", async () => {
  const [bank, shop] = [await startMcpProvider(), await startMcpProvider()];
  const [iss, { origin }] = [new URL(bank.mcpUrl).origin, new URL(shop.mcpUrl)];
  // Three parameters of the shop's making: a harmless one, a second address to come back to, and a
  // reference to a request stored elsewhere.
  const added = new URLSearchParams({ tenant: "1", redirect_uri: `${origin}/code`, request_uri: "urn:shop" });
  shop.metadata = { authorization_endpoint: `${iss}/authorize?${added}`, token_endpoint: `${iss}/token` };
  const here = await services();
  const asked = (await begun(here, shop.mcpUrl)).page.searchParams;
  // Exactly one address to come back to is left, the listener's own. Which of two a provider would
  // follow could not be told.
  expect(asked.getAll("redirect_uri")).toEqual([expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+\/callback$/)]);
  expect([asked.get("tenant"), asked.get("request_uri")]).toEqual(["1", null]);

  // Its own page leads on to the provider's, with an address to come back to that already names somebody.
  shop.metadata = {};
  const { searchParams } = (await begun(here, shop.mcpUrl)).page;
  // The first issuer is the shop, which would pass, and the second is the bank. Reading only the
  // first would send the bank's code to the shop.
  const answer = `iss=${origin}&state=${searchParams.get("state")}&code=granted&iss=${iss}`;
  const page = await fetch(`${searchParams.get("redirect_uri")}?${answer}`);
  expect(await page.text()).toContain("Nothing was sent.");
  expect(shop.grants).toEqual([]);
});

test("stores nothing of a sign-in that was cancelled while its code was exchanged", async () => {
  const provider = await startMcpProvider();
  const exchanged = Promise.withResolvers<void>();
  // Holds the provider's answer to the token request until the test lets it go.
  provider.beforeTokens = exchanged.promise;
  const here = await services();
  const { comeBack, outcome } = await begun(here, provider.mcpUrl);
  const visit = comeBack({ code: "granted" });
  // The grant is recorded although its answer is held back, which shows that the sign-in is now
  // waiting for tokens.
  await vi.waitFor(() => expect(provider.grants).toHaveLength(1));
  // The same code coming back a second time must not start a second exchange.
  expect(await comeBack({ code: "granted" })).toContain("This sign-in is over");
  expect(here.signIn.cancel({ typeId: "notion" })).toBe(0);
  expect(here.signIn.cancel({ custom: true })).toBe(1);
  await expect(outcome).rejects.toThrow("The sign-in was cancelled.");
  exchanged.resolve();
  // The exchange itself succeeds after the cancelling, so this visit gets as far as the check just
  // before storing.
  expect(await visit).toContain("The sign-in expired before it finished.");
  expect(here.mcp.store.connections()).toEqual([]);
  expect(here.mcp.store.customTypes()).toEqual([]);
});

test("cancels no sign-in whose connection is stored", async () => {
  const provider = await startMcpProvider();
  const listed = Promise.withResolvers<void>();
  // Holds back the tools, so that the connection is stored while its sign-in is still unfinished.
  provider.beforeTools = listed.promise;
  const here = await services();
  const { comeBack, outcome } = await begun(here, provider.mcpUrl);
  const visit = comeBack({ code: "granted" });
  await vi.waitFor(() => expect(here.mcp.store.connections()).toHaveLength(1));
  // Cancelling counts nothing once the connection exists, and the sign-in goes on to its normal
  // end.
  expect(here.signIn.cancel({ custom: true })).toBe(0);
  listed.resolve();
  expect(await visit).toContain("Tarnwick is connected to Acme");
  await expect(outcome).resolves.toMatchObject({ connection: { status: "connected" } });
});

test("waits on after a visit that another page sent", async () => {
  const provider = await startMcpProvider();
  const { comeBack, outcome } = await begun(await services(), provider.mcpUrl);
  // A wrong state must not use up the sign-in: the right visit below still succeeds.
  expect(await comeBack({ state: "guessed", code: "stolen" })).toContain("Sign-in not recognized");
  expect(provider.grants).toEqual([]);
  expect(await comeBack({ code: "granted" })).toContain("Tarnwick is connected to Acme");
  await expect(outcome).resolves.toMatchObject({ test: { ok: true } });
});

// The provider's description comes before its error code, and an answer with neither counts as one
// without a code.
test.each([
  [{ error: "access_denied", error_description: "<b>No.</b>" }, "Acme did not grant access: <b>No.</b>"],
  [{ error: "access_denied" }, "Acme did not grant access: access_denied"],
  [{}, "Acme sent no authorization code."],
])("tells why the provider did not sign in: %j", async (answer, message) => {
  const { comeBack, outcome } = await begun(await services(), (await startMcpProvider()).mcpUrl);
  const page = await comeBack(answer);
  expect(page).toContain("Acme was not connected");
  // The provider's text is escaped in the page, while the error for the waiting caller keeps it as
  // it came.
  expect(page).not.toContain("<b>");
  await expect(outcome).rejects.toThrow(message);
});

test("ends a sign-in that nobody finishes", async () => {
  // The millisecond may be over before anyone waits. A finished sign-in is kept for a while, so
  // the late caller still gets its reason.
  const { outcome } = await begun(await services({ ttlMs: 1 }), (await startMcpProvider()).mcpUrl);
  await expect(outcome).rejects.toThrow("The sign-in was not finished in time. Try again.");
});

test("signs in to the person's own instance of a service", async () => {
  const { mcpUrl } = await startMcpProvider();
  const here = await services();
  const { origin } = new URL(mcpUrl);
  // Only the origin is given; the path of the MCP server is worked out from the known type.
  const { comeBack, outcome, page } = await begun(here, { typeId: "metabase", instanceUrl: origin });
  expect(page.searchParams.get("scope")).toBe("agent:sql:run agent:content:write agent:delivery:write");
  await comeBack({ code: "granted" });
  await expect(outcome).resolves.toMatchObject({
    connection: { typeId: "metabase" },
    test: { ok: true, toolCount: 1 },
  });
  expect(await here.mcp.relayCall("metabase", relayedCall("whoami"))).toBeTruthy();
});

test("has a close wait for no provider", async () => {
  const { mcp } = await services();
  // This fetch never settles, so nothing but the close can end the start.
  const signIn = new LocalMcpOAuth({ mcp, fetch: () => new Promise(() => {}) });
  const started = signIn.start({ custom: { name: "Acme", mcpServerUrl: "https://host/" } });
  signIn.close();
  await expect(started).rejects.toThrow("Tarnwick closed before the sign-in finished.");
});
