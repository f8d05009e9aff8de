/*
 * Turns each request of the window into client programs run in a thread's sandbox, and their
 * output into a typed reply. A request first looks up the sandbox, then goes to the handler of its
 * method, which opens a connection, lets the adapter build the operation and parses what was
 * printed. Failures become replies too, except an UnknownOutcome, which rejects the request
 * because a change may have been made. Reading rows and counting share one TableReader, which
 * remembers the table described last.
 */
import type { ParsedConsoleResult } from "#lib/db-browser/adapters/types.ts";
import { connectionsFromServices, parseSqliteDiscovery, sqliteDiscoveryOp } from "#lib/db-browser/connections.ts";
import { PartlyDone } from "#lib/db-browser/query-error.ts";
import type { DbBrowserMethod, DbBrowserReply, DbBrowserRequest } from "#shared/db-browser/contract.ts";
import { changeErrorMessage, engineErrorMessage, isCutOff, isHiddenWrite } from "./client-error.ts";
import { CALL, FIRST_CALL, read, write } from "./client-run.ts";
import { ClientFailed } from "./database-shell.ts";
import { describeTable, TableReader } from "./described-table.ts";
import { readPage } from "./long-pages.ts";
import type { SandboxDatabases } from "./open-connection.ts";
import { NoAnswer, openConnection, WORKSPACE_ROOT } from "./open-connection.ts";
import { consoleResult, mutateResult, readOnlyReason, rowsResult } from "./results.ts";

/** Every row that was changed is read back, however long it is: the change is made by then. */
const DISCOVERY = sqliteDiscoveryOp(WORKSPACE_ROOT);
/**
 * Keeps the 30 seconds of CALL but allows 67,108,864 bytes of output. An answer beyond that is
 * dropped after the script was sent, so it ends as an UnknownOutcome.
 */
const CHANGE = { ...CALL, maxBytes: 64 * 1_024 * 1_024 };

/** Has the window ask before the statement runs. */
const WITHOUT_DRY_RUN: ParsedConsoleResult = {
  kind: "affected",
  count: 0,
  committed: false,
  tag: "statement",
};

/** The change may be made, or a part of it. The whole operation fails with it, so that the person looks before a repeat. */
class UnknownOutcome extends Error {}

/** Only an engine that refused a change tells that nothing came of it: its client may have ended after the work was done. */
function failureOfChange(error: unknown, message: string): unknown {
  // Thrown by assertReady before write starts the client, so nothing was sent and the plain reply
  // is right.
  if (error instanceof NoAnswer) return error;
  // A violated constraint, for example, gives a ClientFailed and so an ordinary error. A time-out,
  // output that is too large or a lost connection gives an UnknownOutcome.
  return error instanceof ClientFailed && !isCutOff(error) ? new Error(message) : new UnknownOutcome(message);
}

/**
 * Parses an answer whose statement has already run, so that a PartlyDone leaves request as a
 * rejection and not as an engine-error reply.
 */
function readAnswer<Answer>(read: () => Answer): Answer {
  try {
    return read();
  } catch (error) {
    throw error instanceof PartlyDone ? new UnknownOutcome(error.message) : error;
  }
}

type Answers = {
  [Method in DbBrowserMethod]: (
    sandbox: SandboxDatabases,
    request: DbBrowserRequest<Method>,
  ) => Promise<DbBrowserReply<Method>>;
};

/** Answers what the window asks of the databases in threads' sandboxes. It starts nothing. What an engine refuses is an answer too. */
export class LocalDatabaseBrowser {
  readonly #sandbox: (threadId: string) => Promise<SandboxDatabases | null>;
  /**
   * Holds one description for the whole browser, so switching between tables makes the next read
   * describe its table anew.
   */
  readonly #tables = new TableReader();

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
      // Without this await a rejected handler would get past the catch below.
      return await this.#answers[method](sandbox, request);
    } catch (error) {
      if (error instanceof UnknownOutcome) throw error;
      const problem =
        error instanceof NoAnswer ? error.problem : { status: "engine-error", message: engineErrorMessage(error) };
      return problem as DbBrowserReply<Method>;
    }
  }

  /**
   * Handlers are called as members of this object, so in the method forms `this` would be the
   * object itself. The ones that need #tables are arrow functions, which keep the browser's
   * `this`.
   */
  readonly #answers: Answers = {
    async connections({ live, services, shell }) {
      // Started before live() is awaited, so that both searches run at the same time. Without a
      // running container there are no files to list.
      const files = shell
        ? shell.exec(DISCOVERY, CALL).then(
            (stdout) => parseSqliteDiscovery(stdout, WORKSPACE_ROOT),
            // The services are worth a list also when the files can't be found.
            () => [],
          )
        : [];
      return { status: "ok", connections: [...connectionsFromServices(services, await live()), ...(await files)] };
    },

    async databases(sandbox, { connection }) {
      const { source } = connection;
      // Leaves out the chosen database of a service, so that the list does not depend on it.
      const opened = await openConnection(
        sandbox,
        source === "service" ? { source, name: connection.name } : connection,
      );
      const { adapter } = opened;
      if (!adapter.databases || !adapter.parseDatabases)
        throw new Error("This engine has no database list. Browse its catalog instead.");
      const stdout = await read(opened, adapter.databases(), FIRST_CALL);
      return { status: "ok", databases: adapter.parseDatabases(stdout) };
    },

    async catalog(sandbox, { connection }) {
      const opened = await openConnection(sandbox, connection);
      const { adapter } = opened;
      return { status: "ok", entries: adapter.parseCatalog(await read(opened, adapter.catalog(), FIRST_CALL)) };
    },

    async describe(sandbox, { connection, table }) {
      return { status: "ok", description: await describeTable(await openConnection(sandbox, connection), table) };
    },

    rows: async (sandbox, { connection, query, table, threadId }) => {
      const opened = await openConnection(sandbox, connection);
      const { adapter } = opened;
      const start = performance.now();
      // The same key as in count, so each can use the description that the other read. The thread
      // is part of it because two threads may have a connection and table of the same name.
      const id = JSON.stringify([threadId, connection, table]);
      // Called again with shorter pages when the output is too large. Page 2 of 500 rows is then
      // read as pages 4 and 5 of 250, which also begin at row 1,000.
      const { description, ...parsed } = await readPage(query, async (part) => {
        const { description, stdout } = await this.#tables.read(id, opened, table, (described) =>
          adapter.rows(table, part, described),
        );
        // readPage adds up these sizes and gives up once the parts together are too long.
        return { description, size: stdout.length, ...adapter.parseRows(stdout) };
      });
      return { status: "ok", result: rowsResult(parsed, query, description, performance.now() - start) };
    },

    count: async (sandbox, { connection, query, table, threadId }) => {
      const opened = await openConnection(sandbox, connection);
      const { adapter } = opened;
      const id = JSON.stringify([threadId, connection, table]);
      const { stdout } = await this.#tables.read(id, opened, table, (described) =>
        adapter.count(table, query, described),
      );
      return { status: "ok", count: Math.trunc(adapter.parseCount(stdout)) };
    },

    async query(sandbox, { connection, mode, text }) {
      const opened = await openConnection(sandbox, connection);
      const { adapter } = opened;
      const op = adapter.console(text, mode);
      const start = performance.now();
      // Both handlers go into one then, so a failure while parsing does not reach the second one,
      // which is for a client that failed.
      const parsed = await write(opened, op, FIRST_CALL).then(
        (stdout) => readAnswer(() => adapter.parseConsole(stdout, text, mode)),
        (error) => {
          // Comes first, since in this mode the statement may have taken effect. In other modes
          // the error goes on to request unchanged.
          if (mode === "run") throw failureOfChange(error, engineErrorMessage(error));
          if (isHiddenWrite(error)) return WITHOUT_DRY_RUN;
          throw error;
        },
      );
      return { status: "ok", result: consoleResult(parsed, performance.now() - start) };
    },

    async mutate(sandbox, { connection, ops, table }) {
      const opened = await openConnection(sandbox, connection);
      const { adapter } = opened;
      const start = performance.now();
      const description = await describeTable(opened, table);
      // A missing identity counts as none. Without one the edits are not even built, and nothing
      // is sent.
      if ((description.identity?.kind ?? "none") === "none")
        return { status: "read-only", reason: readOnlyReason(description) };
      const change = adapter.mutate(table, ops, description);
      // Here the catch comes after the parsing, unlike in query: by then the change has been sent,
      // so an answer that can't be parsed also leaves its outcome unknown.
      const parsed = await write(opened, change, CHANGE)
        .then((stdout) => adapter.parseMutate(stdout, ops))
        .catch((error) => {
          throw failureOfChange(error, changeErrorMessage(error));
        });
      const result = mutateResult(parsed, performance.now() - start);
      // A failed edit does not discard the result of the others: the reply carries both, with the
      // index of the edit that failed.
      if (!parsed.failed) return { status: "ok", result };
      return {
        status: "partial",
        result,
        message: parsed.failed.message,
        failedOp: parsed.failed.index,
      };
    },
  };
}
