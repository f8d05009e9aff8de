import { z } from "zod";
import {
  DB_MUTATE_MAX_OPS,
  dbBrowserProblemSchema,
  dbCatalogEntrySchema,
  dbConnectionRefSchema,
  dbConnectionSummarySchema,
  dbConsoleInputSchema,
  dbConsoleResultSchema,
  dbCountQuerySchema,
  dbMutateResultSchema,
  dbRowOpSchema,
  dbRowQuerySchema,
  dbRowsResultSchema,
  dbTableDescriptionSchema,
  dbTableRefSchema,
} from "./types.ts";

const thread = z.object({ threadId: z.string().min(1) });
const connection = thread.extend({ connection: dbConnectionRefSchema });
const table = connection.extend({ table: dbTableRefSchema });

/** The answer, or the problem in its place: neither is a failure of the operation. */
function answer<Data extends z.ZodRawShape>(data: Data) {
  return z.discriminatedUnion("status", [
    z.object({ status: z.literal("ok"), ...data }),
    ...dbBrowserProblemSchema.options,
  ]);
}

export const dbMutateResponseSchema = z.discriminatedUnion("status", [
  z.object({ status: z.literal("ok"), result: dbMutateResultSchema }),
  /** An engine without transactions stopped at an edit: the result is what the edits before it did. */
  z.object({
    status: z.literal("partial"),
    result: dbMutateResultSchema,
    message: z.string(),
    failedOp: z.int(),
  }),
  z.object({ status: z.literal("read-only"), reason: z.string() }),
  ...dbBrowserProblemSchema.options,
]);
export type DbMutateResponse = z.infer<typeof dbMutateResponseSchema>;

/** What the database browser can be asked about the databases of a thread's sandbox. */
export const dbBrowserOperations = {
  connections: { request: thread, reply: answer({ connections: z.array(dbConnectionSummarySchema) }) },
  databases: { request: connection, reply: answer({ databases: z.array(z.string()) }) },
  catalog: { request: connection, reply: answer({ entries: z.array(dbCatalogEntrySchema) }) },
  describe: { request: table, reply: answer({ description: dbTableDescriptionSchema }) },
  rows: { request: table.extend({ query: dbRowQuerySchema }), reply: answer({ result: dbRowsResultSchema }) },
  count: { request: table.extend({ query: dbCountQuerySchema }), reply: answer({ count: z.int() }) },
  query: {
    request: connection.extend(dbConsoleInputSchema.shape),
    reply: answer({ result: dbConsoleResultSchema }),
  },
  mutate: {
    request: table.extend({ ops: z.array(dbRowOpSchema).min(1).max(DB_MUTATE_MAX_OPS) }),
    reply: dbMutateResponseSchema,
  },
};

export type DbBrowserMethod = keyof typeof dbBrowserOperations;
/** A request once it is checked, with its defaults filled in. */
export type DbBrowserRequest<Method extends DbBrowserMethod> = z.output<
  (typeof dbBrowserOperations)[Method]["request"]
>;
export type DbBrowserReply<Method extends DbBrowserMethod> = z.output<(typeof dbBrowserOperations)[Method]["reply"]>;
