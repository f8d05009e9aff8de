/*
 * Turns lists of tool names into finished calls for one recorded run. Names from the schema go
 * through `called`, further names through `other`, and a failing `Bash` closes the list. The calls
 * made from names share one `args` object, so a tool added to the schema turns up here without an
 * edit.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { toolNameSchema } from "#shared/events/tools.ts";
import { PRODUCT_TOOLS } from "../transcript/tools/tool-labels.ts";
import { called, other } from "./events.ts";

/** Arguments that tell something, whatever a tool reads of them. */
const args = {
  path: "src/cart.ts",
  command: "pnpm test",
  pattern: "price",
  query: "price of a hat",
  url: "https://example.com/hats",
  description: "Look for prices",
  prompt: "Look for prices.",
  name: "hats",
  toolId: "github__create_issue",
  jobId: "job-1",
  content: "export const price = 12;\n",
  patch: "*** Begin Patch\n*** Delete File: src/old.ts\n*** End Patch",
};
const found = { tools: [{ toolId: "github__create_issue", description: "Opens an issue" }], totalAvailable: 80 };
/**
 * Keys have to equal a name in `others` letter by letter; a name without an entry gets "Done.".
 * Results differ in form too: an artifact answers with JSON in a string, the rest with objects.
 */
const results: Record<string, unknown> = {
  toolsearch: found,
  mcptoolsearch: found,
  createwebartifact: '{"status": "ok", "viewUrl": "https://example.com/a/hats"}',
  verify: { status: "completed", exitCode: 0, durationMs: 1_200, output: "All is well.\n" },
  sandboxlogs: { status: "running", logs: "GET /cart 200\n" },
};
/**
 * Nothing removes duplicates, so a name that is also in `PRODUCT_TOOLS` would be called twice.
 */
const others = [
  ...PRODUCT_TOOLS,
  ...["mcptoolsearch", "toolcall", "browser_click", "thread__wiki_search", "mcp__thread__thread_wakeup"],
  ...["mcp__linear__create_issue", "GuidePlan", "Workflow", "Workflow agent", "something_new"],
];

/** A call of every tool that has a drawing of its own, and of some that have none. */
export const everyTool: readonly TarnEvent[] = [
  ...toolNameSchema.options
    .filter((name) => name !== "Fallback")
    .flatMap((name) => called({ name }, args, { result: "One.\nTwo." })),
  ...others.flatMap((name) => other(name, args, { result: results[name] ?? "Done." })),
  ...called({ name: "Bash" }, { command: "pnpm lint" }, { ok: false, error: "pnpm: command not found" }),
];
