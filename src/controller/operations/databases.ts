/*
 * Forwards database requests from a window to `environments.databases`, with the method's name as
 * first argument. Reading entries use `forWindow`, which does not ask whether the run side is
 * closing. `query` and `mutate` use `whileOpen`, which does, and pass through `change` to report
 * activity in the thread.
 */
import type { DbBrowserMethod, DbBrowserReply, DbBrowserRequest } from "#shared/db-browser/contract.ts";
import type { Execution } from "../execution/execution.ts";
import { forWindow, whileOpen } from "./entry.ts";

export const databaseOperations = {
  dbConnections: forWindow("dbBrowser.connections", ({ environments }, request) =>
    environments.databases.request("connections", request),
  ),
  dbDatabases: forWindow("dbBrowser.databases", ({ environments }, request) =>
    environments.databases.request("databases", request),
  ),
  dbCatalog: forWindow("dbBrowser.catalog", ({ environments }, request) =>
    environments.databases.request("catalog", request),
  ),
  dbDescribe: forWindow("dbBrowser.describe", ({ environments }, request) =>
    environments.databases.request("describe", request),
  ),
  dbRows: forWindow("dbBrowser.rows", ({ environments }, request) => environments.databases.request("rows", request)),
  dbCount: forWindow("dbBrowser.count", ({ environments }, request) =>
    environments.databases.request("count", request),
  ),
  dbQuery: whileOpen("dbBrowser.query", (execution, request) => change(execution, "query", request)),
  dbMutate: whileOpen("dbBrowser.mutate", (execution, request) => change(execution, "mutate", request)),
};

/** What it did may show in the thread's other windows. */
async function change<Method extends DbBrowserMethod>(
  { activity, environments }: Execution,
  method: Method,
  request: DbBrowserRequest<Method>,
): Promise<DbBrowserReply<Method>> {
  try {
    // Without this `await`, the `finally` block would run before the request had settled.
    return await environments.databases.request(method, request);
  } finally {
    // Also reached on failure, since a request may have had an effect before it failed. The error
    // still goes to the caller.
    activity.change(request.threadId);
  }
}
