/*
 * Sends tool calls with malformed arguments and results through the functions that put a call into
 * words, and expects a string from each of them. The test runs once for each tool name and crosses
 * every argument value with every result and both states of `ok`; within one round all arguments
 * hold the same value. Each round looks at the call twice, normalized with its result and as it
 * came without one.
 */
import { expect, test } from "vitest";
import { toolNameSchema } from "#shared/events/tools.ts";
import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { normalizeToolInvocation } from "../activity/tool-invocation.ts";
import { toolCallText } from "./tool-details.ts";
import { toolCallHeadline, toolPrimaryArgument } from "./tool-headline.ts";
import { toolCallSearchLabel } from "./tool-labels.ts";
import { toolOutcome } from "./tool-outcome.ts";
import { toolFamily, toolSummaryLine } from "./tool-summaries.ts";

const ARGUMENTS =
  "path file_path pattern command cmd query queries url patch edits diff content oldString newString items questions " +
  "options prompt description subagent_type title name steps selector toolId toolIds arguments tabAction viewport script jobId";
/** What JSON can carry that no text can be made of in the usual way. */
const HOSTILE = { toString: 1, valueOf: 1, kind: { toString: 1 }, selector: "a", value: [{ toString: 1 }] };
/**
 * `HOSTILE` has a number for its `toString` and `valueOf`, so `String(value)` or a template
 * literal throws a TypeError on it. Code under test has to go by way of JSON or a type check.
 */
const VALUES = [
  null,
  7,
  "",
  "text",
  [],
  [null],
  [7, "x", { text: 1, question: [] }],
  { nested: null },
  true,
  HOSTILE,
  [HOSTILE],
];
/**
 * `{` and `[1, 2` look like JSON and fail to parse; `a:b` has the colon of a search match but no
 * line number.
 */
const RESULTS = [
  undefined,
  null,
  7,
  "",
  "{",
  "[1, 2",
  "a:b",
  [null],
  { tools: [null] },
  { output: 7, exitCode: "x" },
  HOSTILE,
];
/**
 * `constructor` is a name that plain objects inherit: a table read without an own-key check would
 * hand back a function for it.
 */
const OTHERS =
  "Todo AskUser run_script skill skill_read toolsearch ToolCall mcptoolschema browserpreview browser_click codesearch " +
  "createskill newcontext sandboxlogs thread__x __ x__ __x linear__create Workflow guideplan create_web_artifact constructor";

/**
 * Names outside the schema travel as `Fallback` with the engine's name beside it.
 */
const tools = [
  ...toolNameSchema.options.map((name) => ({ name })),
  ...OTHERS.split(" ").map((originalName) => ({ name: "Fallback" as const, originalName })),
];

/**
 * The name comes first in each pair because `%s` in the title takes the first item.
 */
const named = tools.map((tool) => ["originalName" in tool ? tool.originalName : tool.name, tool] as const);
test.each(named)("whatever an agent writes for %s, something readable comes of it", (_, tool) => {
  for (const value of VALUES) {
    const args = Object.fromEntries(ARGUMENTS.split(" ").map((name) => [name, value]));
    for (const result of RESULTS) {
      for (const ok of [true, false]) {
        const call = { id: "1", args, startedAt: 0, ...tool };
        const invocation: ToolInvocation = { call, result: { id: "1", ok, result, elapsedMs: 1 } };
        for (const shown of [normalizeToolInvocation(invocation), { call, result: null }]) {
          const texts = [
            toolCallHeadline(shown),
            toolSummaryLine(shown.call),
            toolCallSearchLabel(shown.call),
            toolFamily(shown.call),
            toolOutcome(shown).text,
            toolPrimaryArgument(shown.call) ?? "",
            toolCallText(shown),
          ];
          // An empty string is good enough here; a thrown error or a value of another type is not.
          for (const text of texts) expect(text).toBeTypeOf("string");
        }
      }
    }
  }
});
