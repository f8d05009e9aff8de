/*
 * Asks a LocalDatabaseBrowser for catalogs that it can't give and checks the reply for each
 * obstacle: no workspace, a stopped service, an unknown name, an unsuitable engine or a file that
 * is refused. No client answers here, so each reply has to come from the checks around it. A last
 * test lists the connections while the container sleeps.
 */
import { expect, test } from "vitest";
import type { DeclaredService } from "#lib/db-browser/connections.ts";
import type { DbConnectionRef } from "#shared/db-browser/types.ts";
import type { DatabaseShell } from "./database-shell.ts";
import { LocalDatabaseBrowser } from "./local-database-browser.ts";
import type { SandboxDatabases } from "./open-connection.ts";

const service = (name: string, image: string): DeclaredService => ({
  name,
  image,
  environment: {},
  connectionEnv: {},
});
/**
 * Its message shows up in a reply only if its answer counts. For the stopped "db", read does start
 * it, but drops the rejection when assertReady fails.
 */
const noClient = async () => Promise.reject(new Error("A client was started."));
const running: DatabaseShell = { exec: noClient, execBoth: noClient };

const sandbox: SandboxDatabases = {
  services: [service("db", "postgres"), service("cache", "redis"), service("web", "nginx")],
  // "db" is missing from the map, which counts as not ready.
  live: async () => new Map([["cache", "ready"]]),
  shell: running,
  // Gets the path relative to the workspace: "/workspace/link.db" loses 11 characters and arrives
  // as "link.db".
  checkFile: async (path) => {
    if (path === "link.db") throw new Error("Symbolic links are not supported: link.db");
  },
};
const asleep = { ...sandbox, live: async () => new Map(), shell: null };
const file = (path: string): DbConnectionRef => ({ source: "file", path });
const named = (name: string, database?: string): DbConnectionRef => ({
  source: "service",
  name,
  ...(database && { database }),
});

// A reply given as a string stands for an engine-error with that message.
test.each<[connection: DbConnectionRef, of: SandboxDatabases | null, reply: object | string]>([
  [named("db"), null, { status: "not-materialized" }],
  [named("db"), sandbox, { status: "service-stopped", service: "db" }],
  [named("cache"), asleep, { status: "service-stopped", service: "cache" }],
  [named("other"), sandbox, 'This project declares no service named "other".'],
  [named("web"), sandbox, 'Service "web" publishes no connection URL the database browser understands.'],
  [named("cache", "1"), sandbox, "This engine does not support database selection."],
  [file("../app.db"), sandbox, "That database file path is not inside the workspace."],
  [file(" link.db"), sandbox, "Symbolic links are not supported: link.db"],
  [file("app.db"), asleep, "The workspace is stopped. Start it from the Environment tab."],
])("%j can't be asked", async (connection, of, reply) => {
  const browser = new LocalDatabaseBrowser(async () => of);
  expect(await browser.request("catalog", { threadId: "thread", connection })).toEqual(
    typeof reply === "string" ? { status: "engine-error", message: reply } : reply,
  );
});

// toMatchObject also compares the length of arrays, so "web" must be absent from the list.
test("a sandbox that sleeps still shows its services", async () => {
  const browser = new LocalDatabaseBrowser(async () => asleep);
  expect(await browser.request("connections", { threadId: "thread" })).toMatchObject({
    connections: [
      { id: "service:db", status: "stopped" },
      { id: "service:cache", status: "stopped" },
    ],
  });
});
