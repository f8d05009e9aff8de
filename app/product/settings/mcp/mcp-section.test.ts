/*
 * Drives the built app in a Chromium page and answers its bridge requests from a script, to check
 * how MCP servers are connected, added, tested and allowed. The answer to mcp.list reads types and
 * connections at the time of the request, so a test changes what the page gets by assigning to
 * them. Answers can be replaced halfway through a test, and bridge.requests tells what the page
 * asked for. A test has to call open before it uses button or dialog, because page is assigned
 * there.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { LocalMcpConnection, LocalMcpType, McpConnectResult, ProjectMcpView } from "#ipc/mcp.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { classifierStatus, providerStatus } from "#test/provider-records.ts";
import { fail, type ScriptedBridge, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * Taken once at load, so that a tool list refreshed at this time still reads "listed just now".
 */
const NOW = new Date().toISOString();
const linear: LocalMcpType = {
  id: "linear",
  name: "Linear",
  description: "Issues.",
  mcpConnectionType: "remote",
  mcpServerUrl: "https://linear.example/mcp",
  mcpCommand: null,
  groupName: "Project Ops",
  custom: false,
  unavailableReason: null,
};

/**
 * Gives a working connection with one tool unless change says otherwise; change is spread last, so
 * its fields win.
 */
function connectionTo(typeId: string, change: Partial<LocalMcpConnection> = {}): LocalMcpConnection {
  return {
    id: crypto.randomUUID(),
    typeId,
    status: "connected",
    authMethod: "manual_bearer",
    lastError: null,
    headerNames: [],
    createdAt: NOW,
    updatedAt: NOW,
    tools: { count: 1, refreshedAt: NOW },
    ...change,
  };
}

describeWith("Chromium", "the settings of outside MCP servers", () => {
  const app = builtPage("index.html");
  let bridge: ScriptedBridge;
  let page: Page;
  let types: LocalMcpType[];
  let connections: LocalMcpConnection[];

  // Both lists are set anew because the tests reassign them, and one test's servers would
  // otherwise show up in the next.
  beforeEach(() => {
    types = [linear];
    connections = [];
    bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "app.bootstrap": () => ({ installationId: "me", viewerName: "Ada", platform: "darwin", appVersion: "1" }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "provider.status": () => providerStatus({}),
      "classifier.status": () => classifierStatus(),
      "runtime.status": () => ({ state: "ready", message: "" }),
      "threads.list": () => [],
      "projects.list": () => [],
      "mcp.list": () => ({ types, connections }),
    });
  });
  const open = async () => {
    page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate(() => {
      location.hash = "#/settings/mcp";
    });
  };
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const dialog = () => page.getByRole("dialog");

  test("a sign-in that is closed is cancelled, and what comes of it later is no news", async () => {
    // Held open by hand, so that the test decides that the result arrives after the dialog was
    // closed.
    const first = Promise.withResolvers<McpConnectResult>();
    bridge.answers["mcp.authorize"] = () => first.promise;
    bridge.answers["mcp.cancelAuthorize"] = () => ({ cancelled: 0 });
    await open();
    await button("Connect Linear").click();
    await page.getByText("Waiting for the browser…").waitFor();
    await page.keyboard.press("Escape");
    await dialog().waitFor({ state: "detached" });
    // Polled, since the request may reach the script a moment after the dialog has gone.
    await expect.poll(() => bridge.requests("mcp.cancelAuthorize")).toEqual([{ typeId: "linear" }]);

    // It was too late to cancel it.
    connections = [connectionTo("linear", { authMethod: "mcp_oauth" })];
    // connections already has the new entry here, so a list that is read because of this answer
    // contains it.
    first.resolve({ connection: connections[0]!, test: { ok: true, toolCount: 1 } });
    await page.getByText("1 tool for agent runs · listed just now").waitFor();
    // count does not wait. It proves something only because the tool count was awaited first,
    // which shows that the late result has arrived.
    expect(await page.getByText("Linear connected").count()).toBe(0);

    // The connection stays in the list as disabled instead of being taken out.
    bridge.answers["mcp.disconnect"] = () => {
      connections = connections.map((connection) => ({ ...connection, status: "disabled" }));
      return { disconnected: true };
    };
    await button("Disconnect Linear").click();
    // This time the dialog is still open when the sign-in fails, so the reason has to appear
    // inside it.
    bridge.answers["mcp.authorize"] = () => fail("rejected", "Linear did not grant access: no", "rejected");
    await button("Connect Linear").click();
    await dialog().getByRole("alert").getByText("Linear did not grant access: no").waitFor();
  });

  test("a server of one's own stays although its first test fails, and its headers are asked for again", async () => {
    // The value has a colon of its own, so the request is right only if the header is split at the
    // first colon.
    const SECRET = "made-up:value";
    // Stores the server and a failed connection before it answers, as a failed first test does not
    // undo the adding.
    bridge.answers["mcp.createCustom"] = ({ name }) => {
      types = [...types, { ...linear, id: "custom-1", name, groupName: "Custom", custom: true }];
      const lastError = "Could not list Stock's tools: no answer.";
      connections = [connectionTo("custom-1", { status: "error", lastError, headerNames: ["X-Key"], tools: null })];
      return { connection: connections[0]!, test: { ok: false, error: lastError } };
    };
    await open();
    await button("Add a server").click();
    // Typed without choosing a field, so this relies on the name having the focus when the form
    // opens. The spaces around it must be gone from the request.
    await page.keyboard.type(" Stock ");
    await page.getByRole("radio", { name: "With headers" }).click();
    await page.getByLabel("Headers", { exact: true }).fill(`X-Key: ${SECRET}`);
    // Plain http is refused here because the headers typed above count as a credential.
    await page.getByLabel("Address").fill("http://stock.example/mcp");
    await page.keyboard.press("Tab");
    await page.getByText("Credentialed remote servers must use HTTPS.").waitFor();
    await page.getByLabel("Address").fill("https://stock.example/mcp");
    await page.keyboard.press("Enter");
    await page.getByText("Stock was added, but could not list Stock's tools: no answer.").waitFor();
    // Exactly one request, so the form with the http address was never sent.
    expect(bridge.requests("mcp.createCustom")).toEqual([
      { kind: "remote", name: "Stock", mcpServerUrl: "https://stock.example/mcp", headers: { "X-Key": SECRET } },
    ]);

    await button("Connect Stock").click();
    const headers = page.getByLabel("Headers", { exact: true });
    // The connection carries only the names of its headers, so the form can offer "X-Key: " but
    // not the value.
    expect(await headers.inputValue()).toBe("X-Key: ");
    // An empty form takes nothing away from what is stored.
    bridge.answers["mcp.test"] = () => ({ ok: false, error: "Still no answer." });
    await headers.press("Tab");
    // With the value left blank, Connect asks for a test of what is stored and does not send a new
    // connection.
    await dialog().getByRole("button", { name: "Connect", exact: true }).click();
    await dialog().getByText("Still no answer.").waitFor();
    // One header has a value and the other has none. Such a mix can be neither tested as stored
    // nor saved, so the button is disabled.
    await headers.fill("X-Key: new\nX-Team:");
    expect(await dialog().getByRole("button", { name: "Connect", exact: true }).getAttribute("aria-disabled")).toBe(
      "true",
    );
    expect([bridge.requests("mcp.test").length, bridge.requests("mcp.connect")]).toEqual([1, []]);
  });

  test("a command that does not start is shown, and on a test what it wrote", async () => {
    const mcpCommand = { command: ["node", "/shop/servr.js"] };
    types = [{ ...linear, name: "Stock", mcpConnectionType: "local", mcpServerUrl: null, mcpCommand, custom: true }];
    // The type keeps the id "linear" from the spread, though its name is Stock, so the connection
    // has to point to that id.
    connections = [connectionTo("linear", { status: "error", lastError: "The server ended.", tools: null })];
    bridge.answers["mcp.test"] = () => ({
      ok: false,
      error: "It ended.",
      output: "Cannot find module\n'/shop/servr.js'",
    });
    await open();
    await page.getByText("node /shop/servr.js").waitFor();
    await button("Test Stock").click();
    // The line break belongs to the expected text: output must be shown with its lines kept apart.
    await expect
      .poll(() => page.getByLabel("What Stock wrote").innerText())
      .toBe("Cannot find module\n'/shop/servr.js'");
  });

  test("a project's servers are allowed as they were shown, and shown again when they have changed", async () => {
    const project = {
      id: crypto.randomUUID(),
      name: "shop",
      slug: "shop",
      path: "/shop",
      kind: "folder" as const,
      remoteHost: null,
      isDefault: true,
    };
    // The digest is passed in and not worked out from the servers, so a test that changes the tool
    // has to change the digest too.
    const view = (tool: string, digest: string, approval: ProjectMcpView["approval"] = "undecided") => ({
      file: "/shop/.mcp.json",
      exists: true,
      approval,
      digest,
      problems: [],
      servers: [
        {
          name: "Hats",
          key: "project-hats",
          kind: "local" as const,
          command: ["node", tool],
          envNames: [],
          headerNames: [],
          referredVariables: ["SHOP_KEY"],
          tools: null,
        },
      ],
    });
    const [shown, changed] = ["a".repeat(16), "b".repeat(16)];
    let current: ProjectMcpView = view("hats.js", shown);
    bridge.answers["projects.list"] = () => [project];
    bridge.answers["projects.mcp.get"] = () => current;
    bridge.answers["projects.mcp.decide"] = ({ digest }) => {
      // An answer counts only for the digest that current has at that moment.
      if (digest !== current.digest) fail("rejected", "It changed.", "rejected");
      current = { ...current, approval: "approved" };
      return { view: current, tests: { Hats: { ok: true, toolCount: 2 } } };
    };
    await open();
    await page.getByText("1 server in .mcp.json, waiting for your answer").waitFor();
    await button("Review the servers of shop").click();
    await dialog().getByText("node hats.js").waitFor();
    await dialog().getByText("Gets from your environment: SHOP_KEY").waitFor();

    // The file changes while the dialog still shows the first version, so the next Allow sends the
    // old digest and is refused.
    current = view("other hats.js", changed);
    await button("Allow").click();
    await dialog().getByRole("alert").getByText("It changed.").waitFor();
    // The quotes show that the name with a space is one argument and not two.
    await dialog().getByText('node "other hats.js"').waitFor();
    await button("Allow").click();
    await page.getByText("shop: 2 tools").waitFor();
    // The second Allow must carry the digest of the servers shown after the refusal, not repeat
    // the first.
    const decisions = bridge.requests("projects.mcp.decide");
    expect(decisions.map(({ approved, digest }) => [approved, digest])).toEqual([
      [true, shown],
      [true, changed],
    ]);
  });
});
