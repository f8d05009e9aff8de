/*
 * Builds the tools with which a coordinating agent starts, reads, guides and closes other threads.
 * One table of argument schemas is the source: the tool names, the type of the descriptions and
 * the finished entries are all derived from it. All calls go to a single route, wrapped with the
 * tool's name. The schemas are strict, so an argument that they don't know is refused, not
 * silently dropped.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import { goalCheckKindSchema, WORK_CRITERION_MAX_CHARS } from "#shared/goals/criteria.ts";
import { uuidSchema } from "#shared/ids.ts";
import { threadRunSettingsSchema } from "#shared/product/run-settings.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * Makes a trimmed, non-empty text with its own upper limit. The limit counts what is left after
 * trimming, and the trimmed text is what the parse returns.
 */
const text = (max: number) => z.string().trim().min(1).max(max);
/**
 * Required both for starting a thread and for messaging one, the two calls whose repetition would
 * do the work twice.
 */
const requestKey = text(200).describe("A name of your choice for this request. The same key never does it twice.");
/**
 * Spread into the message, stop and review tools, so none of them can be called without naming the
 * run that the agent's decision rests on.
 */
const seen = { threadId: uuidSchema, expectedLatestRunId: uuidSchema.describe("The latest run that you have read.") };

/** What a worker has to reach, and how that is checked. */
const workerCriterion = z.strictObject({ text: text(WORK_CRITERION_MAX_CHARS), checkKind: goalCheckKindSchema });
/**
 * Inferred from the schema, so the type follows when a field of the criterion changes.
 */
export type TarnWorkerCriterion = z.infer<typeof workerCriterion>;

/** What each of the tools takes. */
export const tarnToolArgs = {
  tarn_overview: z.strictObject({}),
  tarn_read_conversation: z.strictObject({
    postId: uuidSchema.optional(),
    beforePostId: uuidSchema.optional().describe("The `nextBeforePostId` of the page before."),
  }),
  tarn_start_thread: z.strictObject({
    projectId: uuidSchema,
    title: text(120),
    prompt: text(150_000),
    mode: z.enum(["asking", "implementing"]),
    requestKey,
    engineId: z.string().min(1).max(200).optional().describe("Without it, the thread works on your own model."),
    runSettings: threadRunSettingsSchema.optional().meta(NOT_TOLD),
    acceptanceCriteria: z.array(workerCriterion).min(1).max(12).optional(),
    budgetUsd: z.number().min(0.5).max(10_000).optional(),
  }),
  tarn_read_thread: z.strictObject({
    threadId: uuidSchema,
    maxChars: z.int().min(1_000).max(80_000).default(30_000),
  }),
  tarn_message_thread: z.strictObject({ ...seen, message: text(150_000), requestKey }),
  tarn_stop_thread: z.strictObject({ ...seen, reason: text(1_000) }),
  tarn_review_thread: z.strictObject({ ...seen, action: z.enum(["resolve", "dismiss"]), reason: text(1_000) }),
  tarn_reply: z.strictObject({ markdown: text(64_000) }),
};
type TarnToolName = keyof typeof tarnToolArgs;

/**
 * Keyed by the names of the schemas: a tool added to `tarnToolArgs` without a description does not
 * compile.
 */
const descriptions: Record<TarnToolName, string> = {
  tarn_overview:
    "Shows the projects that you may work in, their threads, and the work that you started with its state.",
  tarn_read_conversation: "Reads the conversation with the person, a page at a time from the newest post back.",
  tarn_start_thread:
    "Starts a thread in which another agent works on one outcome. Its prompt is all that the agent knows: give the purpose, the limits and how to check the result.",
  tarn_read_thread: "Reads what a thread did and said.",
  tarn_message_thread: "Sends guidance to a thread that you started. Read its latest run first.",
  tarn_stop_thread: "Stops the work in a thread that you started.",
  tarn_review_thread: "Closes a thread that you started, once you have checked its work or it is not wanted any more.",
  tarn_reply: "Posts your reply to the person. A turn posts one, so write all of it.",
};
/**
 * A tool missing from this list counts as changing "role", so a new one that only reads must be
 * added here. The wide `string[]` type lets `includes` take the plain string keys of
 * `Object.entries`.
 */
const READING: readonly string[] = ["tarn_overview", "tarn_read_conversation", "tarn_read_thread"];

/** They share one route, which is told the tool's name. */
export const coordinationTools = Object.fromEntries(
  Object.entries(tarnToolArgs).map(([tool, input]): [string, ThreadTool] => [
    tool,
    {
      description: descriptions[tool as TarnToolName],
      input,
      route: "POST /api/thread-mcp/local-tarn",
      changes: READING.includes(tool) ? "nothing" : "role",
      // The arguments are nested under `args` because the shared route cannot tell the tools apart
      // by address. Stopping a thread sends `{ tool: "tarn_stop_thread", args: { threadId, … } }`.
      call: (args, ask) => ask({ tool, args }),
    },
  ]),
) as Record<TarnToolName, ThreadTool>;
