/*
 * Offers the database browser's operations to windows. The shared contract supplies the request
 * and reply schemas; replies pass on unchanged, while requests are first rebuilt by `fromWindow`.
 */
import { z } from "zod";
import { dbBrowserOperations } from "#shared/db-browser/contract.ts";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";

const { connections, databases, catalog, describe, rows, count, query, mutate } = dbBrowserOperations;

/** The database browser's request as a window sends it: about a stored thread, and with no field beside the named. */
function fromWindow<Shape extends z.ZodRawShape>(request: z.ZodObject<Shape>) {
  // The threadId comes last, so it replaces one that the shape may already have. Only the shape is
  // carried over: a refinement on the whole request object would be lost here, and nested objects
  // keep their own strictness.
  return z.strictObject({ ...request.shape, threadId: uuidSchema });
}

export const database = {
  "dbBrowser.connections": operation(fromWindow(connections.request), connections.reply),
  "dbBrowser.databases": operation(fromWindow(databases.request), databases.reply),
  "dbBrowser.catalog": operation(fromWindow(catalog.request), catalog.reply),
  "dbBrowser.describe": operation(fromWindow(describe.request), describe.reply),
  "dbBrowser.rows": operation(fromWindow(rows.request), rows.reply),
  "dbBrowser.count": operation(fromWindow(count.request), count.reply),
  "dbBrowser.query": operation(fromWindow(query.request), query.reply),
  "dbBrowser.mutate": operation(fromWindow(mutate.request), mutate.reply),
};
