/*
 * Checks the translation of Codex's messages from the outside: messages go in, and the run events
 * or the final result are compared. Messages come either from recorded fixtures or from small
 * builders such as `notify`, `item` and `limits`. `translate` runs a list of them through one
 * fresh state, in order, and checks each event against the shared schema, so a badly shaped event
 * fails the test that caused it. Time is fixed there, which makes start times and durations exact.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import type { Fields } from "../loose-json.ts";
import { translateCodexMessage } from "./translate.ts";
import { createCodexTranslateState } from "./translate-state.ts";

/**
 * In milliseconds, while Codex gives resets in seconds: the reset at 1_800_000_100.25 in the table
 * below lies 100.25 seconds after this.
 */
const NOW = 1_800_000_000_000;

/** The events of one turn, each checked as the controller does. */
function translate(messages: Fields[]): TarnEvent[] {
  // The turn began 500 ms before `NOW`. Every message is then handled at `NOW` itself, so a
  // duration measured between two messages is 0. The one role model serves the case of a
  // sub-agent.
  const state = createCodexTranslateState("gpt-9", NOW - 500, { implementer: "gpt-9-builder" });
  const events = messages.flatMap((message) => translateCodexMessage(message, state, NOW));
  return events.map((event) => tarnEventSchema.parse(event));
}

const notify = (method: string, params: object) => ({ method, params });
/**
 * The fields are spread last, so a test can replace the id "1".
 */
const item = (step: "started" | "completed", fields: object) =>
  notify(`item/${step}`, { item: { id: "1", ...fields } });
const turnStarted = notify("turn/started", {});
const turnCompleted = (turn: object) => notify("turn/completed", { turn });

/** What the real program wrote in a turn with a scripted model. */
function recorded(name: string): TarnEvent[] {
  // One JSON message per line. Without the trim, a line break at the end would leave an empty last
  // line, which `JSON.parse` rejects.
  const lines = readFileSync(new URL(`fixtures/${name}.jsonl`, import.meta.url), "utf8")
    .trim()
    .split("\n");
  return translate(lines.map((line) => JSON.parse(line)));
}

/**
 * The result of the first "done" event, or undefined if the turn never ended, which is why callers
 * use `?.`.
 */
const resultOf = (events: TarnEvent[]) =>
  events.flatMap((event) => (event.kind === "done" ? event.data.result : []))[0];

test("a turn with tools reads as its words, its calls and its end", () => {
  const events = recorded("turn-with-tools");

  // Parts count only once final, since the same part is also announced when it begins. A call
  // shows its original name where it has one, so tools named "Fallback" can still be told apart.
  const finished = events.flatMap(({ kind, data }) => {
    if (kind === "message.part" && data.final) return [`${data.type}: ${data.text}`];
    if (kind === "tool.call") return [`${data.originalName ?? data.name} ${JSON.stringify(data.args)}`];
    if (kind === "tool.result") return [data.ok ? data.result : `failed: ${data.error}`];
    return [];
  });
  expect(finished).toEqual([
    "reasoning: I should look first.",
    "text: Let me look.",
    'Read {"path":"a.txt"}',
    "1\tOnce\n2\tupon",
    'Read {"path":"missing"}',
    "failed: No such file",
    'thread__recall {"q":"tea"}',
    "You liked tea.",
    'thread__recall {"q":"bad"}',
    "failed: No such memory",
    "text: It begins with Once upon.",
  ]);
  // The deltas alone must add up to the same words as the final parts above, with nothing lost or
  // doubled.
  const streamed = events.flatMap((event) => (event.kind === "message.part.delta" ? event.data.delta : []));
  expect(streamed.join("")).toBe("I should look first.Let me look.It begins with Once upon.");
  // Cached tokens are taken out of the input count, so the 600 and the 2,400 do not overlap.
  expect(resultOf(events)).toMatchObject({
    outcome: "done",
    stopReason: "stop",
    finalMessage: "It begins with Once upon.",
    usage: { inputTokens: 600, outputTokens: 60, cacheRead: 2_400, cacheCreate: 0 },
    contextTokens: 1_000,
    contextWindow: 258_400,
  });
});

test("a resumed thread counts only what this turn used", () => {
  expect(resultOf(recorded("resumed-turn"))?.usage).toMatchObject({ inputTokens: 200, outputTokens: 20 });
});

test("a turn that the plan's limit ends says so", () => {
  expect(resultOf(recorded("limited-turn"))).toMatchObject({
    outcome: "error",
    error: { code: "CODEX_USAGELIMITEXCEEDED", message: "You’ve hit your usage limit. Try again later." },
  });
});

test("an interrupted turn closes what it left open, and ends once", () => {
  const events = translate([
    turnStarted,
    notify("item/agentMessage/delta", { itemId: "m", delta: "Half a" }),
    turnCompleted({ status: "interrupted" }),
    turnCompleted({ status: "completed" }),
  ]);

  // The delta has no start before it, so it opens a part and then adds to it: two events. The
  // first end closes the part and adds "usage" and "done". The second end gives nothing, because
  // the state is already terminal.
  expect(events.map(({ kind }) => kind)).toEqual([
    "message.part",
    "message.part.delta",
    "message.part",
    "usage",
    "done",
  ]);
  expect(events[2]!.data).toEqual({ type: "text", text: "Half a", final: true, partId: "m" });
  expect(resultOf(events)).toMatchObject({ outcome: "cancelled", stopReason: "other" });
});

test("a remark on the way is not the final message", () => {
  // The remark comes last on purpose: if simply the latest message won, it would replace "Done.".
  const events = translate([
    item("completed", { type: "agentMessage", text: "Done." }),
    item("completed", { type: "agentMessage", text: "By the way", delivery: "async" }),
    turnCompleted({ status: "completed" }),
  ]);
  expect(resultOf(events)?.finalMessage).toBe("Done.");
});

test("a failure names its kind, in whatever form Codex gives it", () => {
  // The kind comes as a text, as the only key of an object, or not at all; the last gives the
  // general code.
  const codes = ["usageLimitExceeded", { httpConnectionFailed: { httpStatusCode: 502 } }, null].map(
    (codexErrorInfo) => {
      const events = translate([turnCompleted({ status: "failed", error: { message: "No", codexErrorInfo } })]);
      return resultOf(events)?.error?.code;
    },
  );
  expect(codes).toEqual(["CODEX_USAGELIMITEXCEEDED", "CODEX_HTTPCONNECTIONFAILED", "CODEX_TURN_FAILED"]);
});

// In order: a 401 is replaced by advice on signing in, a 403 keeps its words without the address,
// a 404 and a bare JSON error give the message inside them, and JSON without any message is shown
// as it stands.
test.each([
  ["unexpected status 401 Unauthorized: Wrong, url: http://a/v1/responses", /sign-in was refused. Run `codex login`/],
  ["unexpected status 403 Forbidden: Not for you, url: http://a/v1/responses", /^Not for you$/],
  ['unexpected status 404 Not Found: {"detail":"No such model"}, url: http://a', /^No such model$/],
  ['{"type":"error","error":{"type":"some_error","message":"Wrong thing"}}', /^Wrong thing$/],
  ["{}", /^{}$/],
])("of %s the person reads the reason", (message, shown) => {
  const events = translate([turnCompleted({ status: "failed", error: { message } })]);
  expect(resultOf(events)?.error?.message).toMatch(shown);
});

test.each([
  ["Connection failed: error sending request for url (http://a/v1/responses)", true],
  ["unexpected status 401 Unauthorized: Wrong, url: http://a/v1/responses", false],
])("after %s a turn goes on later: %s", (message, isUnreachable) => {
  // The state is built here because the flag that is tested lives in it and not in an event.
  const state = createCodexTranslateState("gpt-9", NOW);
  // Both cases carry the same kind of error, so only the words of the message can make the
  // difference.
  const error = { message, codexErrorInfo: { httpConnectionFailed: { httpStatusCode: null } } };
  translateCodexMessage(turnCompleted({ status: "failed", error }), state);
  expect(state.isUnreachable).toBe(isUnreachable);
});

test("a failed tool keeps the end of a long output", () => {
  const [result] = translate([
    item("completed", {
      type: "commandExecution",
      status: "failed",
      aggregatedOutput: `start${"x".repeat(5_000)}end`,
      error: { message: "exit 1" },
    }),
  ]);
  const error = result?.kind === "tool.result" ? result.data.error! : "";
  expect(error).toMatch(/^exit 1\n…\(truncated\)\nx+end$/);
  // The output has 5 + 5,000 + 3 = 5,008 characters. The cut takes the first 1,008, "start" among
  // them, and leaves 3,997 times "x" and "end".
  expect(error.split("\n").at(-1)).toHaveLength(4_000);
});

/**
 * `toEqual` passes over keys that are undefined, so a status without a note matches an event that
 * lacks the key.
 */
const status = (label: string, note?: string) => ({ kind: "status", data: { label, note } });
const limits = (primary: object, more?: object) =>
  notify("account/rateLimits/updated", { rateLimits: { primary, secondary: null, ...more } });
const call = (fields: object) => ({ kind: "tool.call", data: { id: "1", startedAt: NOW, runtime: "env", ...fields } });

// Each row holds a title, one message and the complete list of events expected, and gets a state
// of its own. The first two rows show that the unrounded value is compared: 79.6 would round to 80
// and still gives nothing, while 80.4 is told as "80% used". In the plan, the entry without a step
// is dropped, yet "Build" keeps its index 1.
test.for<[string, Fields, object[]]>([
  ["a limit at 79.6 % is far", limits({ usedPercent: 79.6 }), []],
  [
    "a limit at 80.4 % is near",
    limits({ usedPercent: 80.4 }),
    [status("Codex usage limit is nearly reached", "80% used")],
  ],
  [
    "a spent limit names its reset, given in seconds",
    limits({ usedPercent: 100, resetsAt: 1_800_000_100.25 }),
    [
      {
        kind: "rate-limit",
        data: { retryAt: 1_800_000_100_250, attempt: 1, message: "Codex subscription usage limit reached" },
      },
    ],
  ],
  [
    "a limit that was reached without a window",
    notify("account/rateLimits/updated", { rateLimits: { rateLimitReachedType: "workspace_credits" } }),
    [{ kind: "rate-limit", data: { retryAt: NOW, attempt: 1, message: "workspace credits" } }],
  ],
  [
    "a lost connection that Codex gets over",
    notify("error", { willRetry: true, error: { message: "Reconnecting... 1/5" } }),
    [status("Codex is retrying", "Reconnecting... 1/5")],
  ],
  ["the end tells of an error that stays", notify("error", { willRetry: false, error: { message: "No" } }), []],
  ["a sandbox that we don't use", notify("configWarning", { summary: "Codex could not find bubblewrap" }), []],
  [
    "a plan keeps the places of its steps",
    notify("turn/plan/updated", { plan: [{}, { step: "Build", status: "inProgress" }] }),
    [{ kind: "todo.updated", data: { items: [{ id: "codex-plan-1", text: "Build", status: "in_progress" }] } }],
  ],
  [
    "a declined command",
    item("completed", { type: "commandExecution", status: "declined", durationMs: 2.4 }),
    [{ kind: "tool.result", data: { id: "1", ok: false, error: "Tool call declined", elapsedMs: 2 } }],
  ],
  [
    "a sub-agent's model",
    item("started", { type: "dynamicToolCall", tool: "task", arguments: { mode: "implement" } }),
    [call({ name: "Task", args: { mode: "implement" }, executionState: "queued", model: "gpt-9-builder" })],
  ],
  [
    "a question",
    item("started", { type: "dynamicToolCall", tool: "request_user_input", arguments: {} }),
    [call({ name: "Fallback", originalName: "AskUser", args: {} })],
  ],
  [
    "another server's tool of the same name as ours",
    item("started", { type: "mcpToolCall", server: "files", tool: "Read", arguments: {} }),
    [call({ name: "Fallback", originalName: "files__Read", args: {} })],
  ],
])("%s", ([, message, events]) => {
  expect(translate([message])).toEqual(events);
});

test("a limit that stays near is told of once", () => {
  // Both messages share one state, where the note "85% used" from the first silences the second.
  expect(translate([limits({ usedPercent: 85 }), limits({ usedPercent: 85 })])).toHaveLength(1);
});
