import type { DbOp } from "#lib/db-browser/adapters/types.ts";
import { connectionsFromServices, parseSqliteDiscovery, sqliteDiscoveryOp } from "#lib/db-browser/connections.ts";
import type { DbBrowserMethod, DbBrowserReply, DbBrowserRequest } from "#shared/db-browser/contract.ts";
import type { DbTableDescription, DbTableRef } from "#shared/db-browser/types.ts";
import { dbTableId } from "#shared/db-browser/types.ts";
import { changeErrorMessage, engineErrorMessage } from "./client-error.ts";
import type { DatabaseShell } from "./database-shell.ts";
import type { DatabaseConnection, SandboxDatabases } from "./open-connection.ts";
import { NoAnswer, openConnection, WORKSPACE_ROOT } from "./open-connection.ts";
import { consoleResult, mutateResult, readOnlyReason, rowsResult } from "./results.ts";

const CALL_MS = 30_000;
/** For what may be the first to use a client, which then has to be installed. */
const FIRST_CALL_MS = 60_000;

/** Every row that was changed is read back, however long it is: the change is made by then. */
const CHANGED_ROWS_BYTES = 64 * 1_024 * 1_024;

type Answers = {
  [Method in DbBrowserMethod]: (
    sandbox: SandboxDatabases,
    request: DbBrowserRequest<Method>,
  ) => Promise<DbBrowserReply<Method>>;
};

/**
 * Answers what the window asks of the databases in a thread's sandbox. It starts nothing, and keeps nothing between
 * requests. What an engine refuses is an answer too.
 */
export class LocalDatabaseBrowser {
  readonly #sandbox: (threadId: string) => Promise<SandboxDatabases | null>;

  /** A thread without a prepared workspace has no databases. */
  constructor(sandbox: (threadId: string) => Promise<SandboxDatabases | null>) {
    this.#sandbox = sandbox;
  }

  async request<Method extends DbBrowserMethod>(
    method: Method,
    request: DbBrowserRequest<Method>,
  ): Promise<DbBrowserReply<Method>> {
    try {
      const sandbox = await this.#sandbox(request.threadId);
      if (!sandbox) throw new NoAnswer({ status: "not-materialized" });
      return await answers[method](sandbox, request);
    } catch (error) {
      if (error instanceof NoAnswer) return error.problem as DbBrowserReply<Method>;
      return { status: "engine-error", message: engineErrorMessage(error) } as DbBrowserReply<Method>;
    }
  }
}

const answers: Answers = {
  async connections({ live, services, shell }) {
    const files = shell ? await sqliteFiles(shell) : [];
    return { status: "ok", connections: [...connectionsFromServices(services, live), ...files] };
  },

  async databases(sandbox, { connection }) {
    const named = connection.source === "service" ? { source: connection.source, name: connection.name } : connection;
    const { adapter, shell } = await openConnection(sandbox, named);
    if (!adapter.databases || !adapter.parseDatabases)
      throw new Error("This engine has no database list. Browse its catalog instead.");
    const { stdout } = await run(shell, adapter.databases(), FIRST_CALL_MS);
    return { status: "ok", databases: adapter.parseDatabases(stdout) };
  },

  async catalog(sandbox, { connection }) {
    const { adapter, shell } = await openConnection(sandbox, connection);
    const { stdout } = await run(shell, adapter.catalog(), FIRST_CALL_MS);
    return { status: "ok", entries: adapter.parseCatalog(stdout) };
  },

  async describe(sandbox, { connection, table }) {
    const { description } = await describeTable(await openConnection(sandbox, connection), table);
    return { status: "ok", description };
  },

  async rows(sandbox, { connection, query, table }) {
    const opened = await openConnection(sandbox, connection);
    const { adapter, shell } = opened;
    const { description, elapsedMs } = await describeTable(opened, table);
    const page = await run(shell, adapter.rows(table, query, description), CALL_MS);
    const parsed = adapter.parseRows(page.stdout);
    return { status: "ok", result: rowsResult(parsed, query, description, elapsedMs + page.elapsedMs) };
  },

  async count(sandbox, { connection, query, table }) {
    const opened = await openConnection(sandbox, connection);
    const { adapter, shell } = opened;
    const { description } = await describeTable(opened, table);
    const { stdout } = await run(shell, adapter.count(table, query, description), CALL_MS);
    return { status: "ok", count: Math.trunc(adapter.parseCount(stdout)) };
  },

  async query(sandbox, { connection, mode, text }) {
    const { adapter, shell } = await openConnection(sandbox, connection);
    const { elapsedMs, stdout } = await run(shell, adapter.console(text, mode), FIRST_CALL_MS);
    return { status: "ok", result: consoleResult(adapter.parseConsole(stdout, text, mode), elapsedMs) };
  },

  async mutate(sandbox, { connection, ops, table }) {
    const opened = await openConnection(sandbox, connection);
    const { adapter, shell } = opened;
    const { description, elapsedMs } = await describeTable(opened, table);
    if ((description.identity?.kind ?? "none") === "none")
      return { status: "read-only", reason: readOnlyReason(description) };
    const change = adapter.mutate(table, ops, description);
    const { done, parsed } = await run(shell, change, CALL_MS, CHANGED_ROWS_BYTES)
      .then((done) => ({ done, parsed: adapter.parseMutate(done.stdout, ops) }))
      .catch((error) => {
        throw new Error(changeErrorMessage(error));
      });
    const result = mutateResult(parsed, elapsedMs + done.elapsedMs);
    if (!parsed.failed) return { status: "ok", result };
    return {
      status: "partial",
      result,
      message: parsed.failed.message,
      failedOp: parsed.failed.index,
    };
  },
};

/** The services are worth a list also when the files can't be found. */
async function sqliteFiles(shell: DatabaseShell) {
  try {
    const { stdout } = await run(shell, sqliteDiscoveryOp(WORKSPACE_ROOT), CALL_MS);
    return parseSqliteDiscovery(stdout, WORKSPACE_ROOT);
  } catch {
    return [];
  }
}

async function describeTable(
  { adapter, shell }: DatabaseConnection,
  table: DbTableRef,
): Promise<{ description: DbTableDescription; elapsedMs: number }> {
  const { elapsedMs, stdout } = await run(shell, adapter.describe(table), FIRST_CALL_MS);
  const description = adapter.parseDescribe(stdout, table);
  if (description.columns.length === 0) throw new Error(`Table "${dbTableId(table)}" was not found.`);
  return { description, elapsedMs };
}

async function run(
  shell: DatabaseShell,
  { argv, stdin }: DbOp,
  timeoutMs: number,
  maxBytes?: number,
): Promise<{ stdout: string; elapsedMs: number }> {
  const start = performance.now();
  const stdout = await shell.exec({ argv, input: stdin, timeoutMs, maxBytes });
  return { stdout, elapsedMs: performance.now() - start };
}
