/*
 * Runs the handling of a project's `.mcp.json` from the file on disk to a tool call, with a
 * database and a folder of its own for each `project()`. A test writes the file, reads it for its
 * digest, hands that digest back as a yes or no, and then looks at what runs are offered. Steps
 * within a test build on the approval and the listings that earlier steps stored, so their order
 * matters. Two tests need none of this and call the parser directly.
 */
import { rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { projectMcpViewSchema } from "#ipc/mcp.ts";
import { temporaryDatabase } from "#test/database.ts";
import { withShell } from "#test/login-shell.ts";
import { relayedCall } from "#test/relayed-call.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { McpStore } from "../../storage/mcp.ts";
import { Settings } from "../../storage/settings.ts";
import { ServerTools } from "../server-tools.ts";
import { parseProjectMcp, projectMcpDigest, serverDigest } from "./mcp-file.ts";
import { ProjectMcp } from "./project-mcp.ts";

const SERVER = join(import.meta.dirname, "../../../../test/support/local-mcp-server.ts");

/** It ends with the test, and with it the servers that it called. */
function serverTools() {
  const servers = new ServerTools();
  // Registers with the running test, so `project()` has to be called inside a test and not at the
  // top of the file.
  onTestFinished(() => servers.close());
  return servers;
}

async function project(variables: NodeJS.ProcessEnv = {}) {
  // One object goes both to ProjectMcp and back to the test: the last test changes it later and
  // expects the next start of a server to see that.
  const env = { PATH: process.env["PATH"], ...variables };
  const database = await temporaryDatabase();
  const place = { root: await temporaryFolder() };
  const mcp = new ProjectMcp({
    store: new McpStore(database),
    settings: new Settings(database),
    // Reads `place.root` at each call, which lets a test move the folder under a ProjectMcp that
    // already exists.
    root: async () => place.root,
    servers: serverTools(),
    env,
  });
  return {
    database,
    env,
    mcp,
    place,
    /** Writes the project's file with a server for each tool. */
    declare: (...tools: string[]) => {
      // The reference stands in plain quotes, so it reaches the file as written. Its fallback
      // after `:-` is empty, which lets the server start without SHOP_KEY instead of being
      // refused.
      const serverOf = (tool: string) => ({
        command: process.execPath,
        args: [SERVER, tool],
        env: { SHOP_KEY: "${SHOP_KEY:-}" },
      });
      const mcpServers = Object.fromEntries(tools.map((tool) => [tool, serverOf(tool)]));
      return writeFile(join(place.root, ".mcp.json"), JSON.stringify({ mcpServers }));
    },
    // Takes the digest afresh, so it agrees to whatever the file holds now. A test of an outdated
    // answer must call `decide` with the older digest itself.
    approve: async () => mcp.decide("shop", (await mcp.read("shop")).digest, true),
    offered: async () => (await mcp.runServers("shop")).map(({ serverKey }) => serverKey),
    // Works only where server and tool share a name that its slug leaves unchanged, as `declare`
    // arranges: hats becomes project-hats.
    look: (tool: string) => mcp.relayCall("shop", `project-${tool}`, relayedCall(tool)),
  };
}

test("runs get a project's servers only while the file holds what the person said yes to", async () => {
  const { approve, declare, look, mcp, offered, place } = await project(await withShell("export SHOP_KEY=four"));
  await declare("hats");
  const shown = await mcp.read("shop");
  expect([shown.approval, await offered(), await look("hats")]).toEqual(["undecided", [], null]);
  expect(await mcp.test("shop", "hats")).toMatchObject({ ok: false, error: expect.stringContaining("not approved") });

  expect((await approve()).tests).toEqual({ hats: { ok: true, toolCount: 1 } });
  expect(await offered()).toEqual(["project-hats"]);
  // The 4 is the length of "four", which shows that the variable's value got through the reference
  // to the server.
  expect(await look("hats")).toEqual({ content: [{ type: "text", text: "hats with a key of 4 letters" }] });
  expect(await mcp.relayCall("shop", "project-hats", relayedCall("sell"))).toBeNull();

  // The entry for hats stays the same, but the approval covers the whole list, so adding shoes
  // withdraws hats too.
  await declare("hats", "shoes");
  expect([await offered(), await look("hats")]).toEqual([[], null]);
  await expect(mcp.decide("shop", shown.digest, true)).rejects.toThrow("changed since it was shown");
  await approve();
  expect(await offered()).toEqual(["project-hats", "project-shoes"]);

  const { digest } = await mcp.read("shop");
  await mcp.decide("shop", digest, false);
  expect([await mcp.relayList("shop", "project-hats"), await look("hats")]).toEqual([[], null]);

  await approve();
  // The file's content is unchanged by the move. Approval belongs to the folder as well, so the
  // same servers are undecided at the new path.
  const moved = `${place.root}-moved`;
  await rename(place.root, moved);
  place.root = moved;
  expect((await mcp.read("shop")).approval).toBe("undecided");
  // The folder no longer has the path that `temporaryFolder` gave, so it is removed here.
  await rm(moved, { recursive: true });
});

// Pins the exact values, since the digest hashes the JSON text: renaming, adding or reordering
// fields of ProjectServer changes them. The last is that of an empty list, the text `[]`.
test("a digest tells of every field of a server", () => {
  const { servers } = parseProjectMcp('{"mcpServers": {"db": {"command": "db-mcp", "args": ["--stdio"]}}}');
  expect([serverDigest(servers[0]!), projectMcpDigest(servers), projectMcpDigest([])]).toEqual([
    "cc7f3bb4d0f3d5f5",
    "8cb8f62f6044c847",
    "4f53cda18c2baa0c",
  ]);
});

// Each entry is declared as `a` beside a sound `b`. Null env fails because a default replaces only
// undefined, and 40 arguments make 41 parts with the program.
test.each<[string, object, string]>([
  ["no command", {}, '"command" must be a string.'],
  ["a type of its own", { type: "ws" }, 'type "ws" is not stdio, http or sse.'],
  ["env that is null", { command: "a", env: null }, '"env" must map variable names to strings.'],
  [
    "a header with a blank",
    { url: "https://a", headers: { "a b": "" } },
    '"headers" must map header names to strings.',
  ],
  ["40 arguments", { command: "a", args: Array(40).fill("b") }, "the command is too long."],
  [
    "101 variables",
    { command: "a", env: Object.fromEntries([...Array(101).keys()].map((number) => [`A${number}`, ""])) },
    '"env" has too many variables, or one whose name is too long.',
  ],
])("a server with %s is told of, and the others work", (_, entry, problem) => {
  const { servers, problems } = parseProjectMcp(JSON.stringify({ mcpServers: { a: entry, b: { url: "https://b" } } }));
  expect([servers.map(({ key }) => key), problems]).toEqual([["project-b"], [`a: ${problem}`]]);
});

test("the person sees which of their variables a server is given, under whatever name, and no failure tells one", async () => {
  const { approve, mcp, place } = await project({ SHOP_TOKEN: "made-up-token-of-a-shop" });
  // Answers the first request with an error that quotes its variable, then `cat` keeps the process
  // alive until its input ends.
  const refusal = `read line; printf '{"jsonrpc":"2.0","id":0,"error":{"code":1,"message":"No %s"}}\\n' "$NOTE"; cat`;
  const mcpServers = {
    hats: { url: "https://shop.example/${SHOP:-a}", headers: { "X-Note": "${AWS_KEY}${AWS_KEY}" } },
    shoes: { command: "sh", args: ["-c", refusal], env: { NOTE: "${SHOP_TOKEN}" } },
    many: { command: "a", args: [], env: { A: [...Array(101).keys()].map((number) => `\${A${number}}`).join("") } },
  };
  await writeFile(join(place.root, ".mcp.json"), JSON.stringify({ mcpServers }));
  const { problems, servers } = projectMcpViewSchema.parse(await mcp.read("shop"));
  // AWS_KEY is used twice but listed once, SHOP is listed despite its fallback, and shoes shows
  // SHOP_TOKEN rather than NOTE, the name the server sees.
  expect(servers.map(({ referredVariables }) => referredVariables)).toEqual([["SHOP", "AWS_KEY"], ["SHOP_TOKEN"]]);
  expect(problems).toEqual(["many: it refers to too many variables, or to one whose name is too long."]);
  const { shoes } = (await approve()).tests;
  expect(shoes).toEqual({ ok: false, error: expect.stringMatching(/No \[redacted key\]$/) });
});

test("what a cloned project declares always fits the answer, and no server is approved unseen", async () => {
  const { mcp, place } = await project();
  const write = (text: string) => writeFile(join(place.root, ".mcp.json"), text);
  const names = [...Array(500).keys()].map((number) => `my ${number % 2 ? "DB" : "db"} ${"-".repeat(number % 70)}`);
  const entries = names.map((name, number) => [`${name}${number}`, { command: "a" }]);
  // The overlong name comes first and must not use up a place: 200 of the 500 others are kept, and
  // the rest become problems.
  await write(JSON.stringify({ mcpServers: { ["x".repeat(5_000)]: 1, ...Object.fromEntries(entries) } }));
  const view = projectMcpViewSchema.parse(await mcp.read("shop"));
  expect([view.servers.length, new Set(view.servers.map(({ key }) => key)).size]).toEqual([200, 200]);
  for (const [text, problem] of [
    ["{", ".mcp.json is not valid JSON."],
    ["[]", '.mcp.json needs an "mcpServers" object.'],
    [" ".repeat(50_000_000), ".mcp.json could not be read."],
  ] as const) {
    // The blanks would also fail as JSON, so the different message shows that a file of that size
    // is turned away before parsing.
    await write(text);
    expect(projectMcpViewSchema.parse(await mcp.read("shop"))).toMatchObject({ servers: [], problems: [problem] });
  }
});

test("a server that could not start is known to later runs once it can, and holds up none", async () => {
  const { approve, database, env, mcp, offered, place } = await project({ EMPTY: "" });
  // EMPTY is set but empty, which `expandServer` treats like unset, so the tool is hats at first.
  // KEY has no fallback and stops the start.
  const hats = { command: process.execPath, args: [SERVER, "${EMPTY:-hats}"], env: { SHOP_KEY: "${KEY}" } };
  await writeFile(join(place.root, ".mcp.json"), JSON.stringify({ mcpServers: { hats } }));
  const error = expect.stringContaining("hats needs the environment variable KEY, which is not set");
  expect((await approve()).tests).toEqual({ hats: { ok: false, error } });
  expect(await offered()).toEqual([]);
  Object.assign(env, { KEY: "four" });
  // Polled because runs don't wait for the new listing: early calls may still offer nothing.
  await expect.poll(offered).toEqual(["project-hats"]);
  expect(await mcp.tools("shop", "hats")).toMatchObject([{ name: "hats" }]);

  // The person works at it, and its tool has another name by now.
  Object.assign(env, { EMPTY: "caps" });
  // Makes the stored listing look old, so the next call offers the server from it at once while
  // the tools are listed again.
  database.sqlite.prepare("UPDATE mcp_tool_catalog SET refreshed_at = '2026-01-01T00:00:00.000Z'").run();
  expect(await offered()).toEqual(["project-hats"]);
  await expect.poll(() => mcp.tools("shop", "hats")).toMatchObject([{ name: "caps" }]);
});
