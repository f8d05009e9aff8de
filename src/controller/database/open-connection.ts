import { createAdapter } from "#lib/db-browser/adapter.ts";
import { createSqliteAdapter } from "#lib/db-browser/adapters/sqlite.ts";
import type { DbAdapter } from "#lib/db-browser/adapters/types.ts";
import type { DeclaredService, LiveServices } from "#lib/db-browser/connections.ts";
import { detectServiceEngine, resolveWorkspaceFilePath } from "#lib/db-browser/connections.ts";
import type { DbBrowserProblem, DbConnectionRef } from "#shared/db-browser/types.ts";
import type { DatabaseShell } from "./database-shell.ts";

/** The workspace's folder in its container. */
export const WORKSPACE_ROOT = "/workspace";

/** What the browser needs to know of a thread's sandbox. */
export interface SandboxDatabases {
  /** As the apps files declare them. */
  services: readonly DeclaredService[];
  /** Finds out which of them run. */
  live(): Promise<LiveServices>;
  /** Null while the workspace's container does not run. */
  shell: DatabaseShell | null;
  /** Fails for a file of the workspace that may lead out of it. */
  checkFile(path: string): Promise<unknown>;
}

/** The reply in place of what was asked for. */
export class NoAnswer extends Error {
  readonly problem: DbBrowserProblem;

  constructor(problem: DbBrowserProblem) {
    super("message" in problem ? problem.message : problem.status);
    this.problem = problem;
  }
}

export interface DatabaseConnection {
  adapter: DbAdapter;
  shell: DatabaseShell;
  /** Fails with the reply for a service that does not run. */
  assertReady(): Promise<void>;
}

export async function openConnection(
  { checkFile, live, services, shell }: SandboxDatabases,
  connection: DbConnectionRef,
): Promise<DatabaseConnection> {
  if (connection.source === "file") {
    const path = resolveWorkspaceFilePath(WORKSPACE_ROOT, connection.path);
    if (path === null) throw new Error("That database file path is not inside the workspace.");
    await checkFile(path.slice(WORKSPACE_ROOT.length + 1));
    if (!shell) throw new Error("The workspace is stopped. Start it from the Environment tab.");
    return {
      adapter: createSqliteAdapter(path),
      shell,
      assertReady: async () => {},
    };
  }
  const { database, name } = connection;
  const service = services.find((declared) => declared.name === name);
  if (!service) throw new Error(`This project declares no service named "${name}".`);
  const engine = detectServiceEngine(service);
  if (!engine) throw new Error(`Service "${name}" publishes no connection URL the database browser understands.`);
  const stopped = new NoAnswer({ status: "service-stopped", service: name });
  if (!shell) throw stopped;
  let states: Promise<LiveServices> | undefined;
  return {
    adapter: createAdapter(engine, database),
    shell,
    async assertReady() {
      states ??= live();
      if ((await states).get(name) !== "ready") throw stopped;
    },
  };
}
