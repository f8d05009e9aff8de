/*
 * Checks the translation from outside: lines go in as Claude Code would write them, and the events
 * that come out are compared. Some tests replay recorded fixtures, others build short runs of
 * lines with the small helpers at the top. Both ways pass through one function that keeps a single
 * state for the whole run, moves the clock on with the lines and parses what comes out with the
 * event schema. Two tables at the end cover the ways a turn can end and single lines that need no
 * history.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import { translateClaudeCodeMessage } from "./translate.ts";
import { createClaudeCodeTranslateState } from "./translate-state.ts";

/**
 * A fixed time in milliseconds, so that expected times can be worked out exactly. In seconds it is
 * 1,800,000,000, and the `resetsAt` of 1,800,000,100 below therefore lies 100 seconds later.
 */
const NOW = 1_800_000_000_000;

/** The events of one process, each checked as the controller does. A line comes 200 ms after the one before. */
function translate(lines: object[]): TarnEvent[] {
  // One state serves all the lines, as messages, usage and part ids build on earlier lines. The
  // `opus` given here for implementers is what the Task call in the last table must name.
  const state = createClaudeCodeTranslateState({ implementer: "opus" });
  const events = lines.flatMap((line, index) => translateClaudeCodeMessage(line, state, "sonnet", NOW + 200 * index));
  // Parsing throws on an event that breaks the schema, so a test fails on a bad shape even where
  // it does not look at that event.
  return events.map((event) => tarnEventSchema.parse(event));
}

/** What the real program wrote in a turn with a scripted model. */
function recorded(name: string): TarnEvent[] {
  // The closing line break is trimmed, since it would leave an empty last line on which JSON.parse
  // throws.
  const lines = readFileSync(new URL(`fixtures/${name}.jsonl`, import.meta.url), "utf8")
    .trim()
    .split("\n");
  return translate(lines.map((line) => JSON.parse(line)));
}

/**
 * One entry for each `done`, so a process with two results gives two.
 */
const resultsOf = (events: TarnEvent[]) => events.flatMap((event) => (event.kind === "done" ? event.data.result : []));
const kindsOf = (events: TarnEvent[]) => events.map(({ kind }) => kind);

/**
 * Fields in `line` land beside the event and not inside it. That is where `uuid` and
 * `api_message_id` are read.
 */
const stream = (event: object, line: object = {}) => ({ type: "stream_event", event, ...line });
const started = (id = "m1", line = {}) =>
  stream({ type: "message_start", message: { id, model: "claude-opus-9" } }, line);
const block = (content_block: object, index = 0) => stream({ type: "content_block_start", index, content_block });
const delta = (fields: object, index = 0) => stream({ type: "content_block_delta", index, delta: fields });
const text = (words: string, line = {}) => ({ ...delta({ type: "text_delta", text: words }), ...line });
/**
 * Different ids stand for different answers; lines that keep the default `m1` add to the same one.
 */
const whole = (content: object[], fields: object = {}, id = "m1") => ({
  type: "assistant",
  message: { id, content },
  ...fields,
});
/**
 * A plain success unless the fields given override it, as the spread comes last.
 */
const result = (fields: object = {}) => ({ type: "result", subtype: "success", is_error: false, ...fields });

test("a turn with tools reads as its words, its calls and its end", () => {
  const events = recorded("turn-with-tools");

  // Boils the events down to finished parts, calls whose path is known and tool results. A call
  // that has no path yet is dropped.
  const finished = events.flatMap(({ kind, data }) => {
    if (kind === "message.part" && data.final) return [`${data.type}: ${data.text}`];
    if (kind === "tool.call" && data.args["path"]) return [`${data.name} ${data.args["path"]}`];
    if (kind === "tool.result") return [data.ok ? data.result : `failed: ${data.error}`];
    return [];
  });
  // A call shows again as its arguments grow.
  expect([...new Set(finished)]).toEqual([
    "reasoning: I should look first.",
    "text: Let me look.",
    "Read a.txt",
    "Read missing",
    "1 Once\n2 upon",
    "failed: No such file",
    "text: It begins with Once upon.",
  ]);
  // Matching against an array also fixes its length, so exactly one result must come. Fields that
  // are not named here are not compared.
  expect(resultsOf(events)).toMatchObject([
    {
      outcome: "done",
      stopReason: "stop",
      finalMessage: "It begins with Once upon.",
      model: "claude-sonnet-5-6",
      usage: { inputTokens: 400, outputTokens: 40, cacheRead: 1_600 },
      contextTokens: 1_000,
      contextWindow: 1_000_000,
    },
  ]);
});

test("a resumed session counts only what this process used", () => {
  expect(resultsOf(recorded("resumed-turn"))).toMatchObject([
    { usage: { inputTokens: 200, outputTokens: 20, cacheRead: 800 }, cost: 0.00068 },
  ]);
});

test("an interrupted turn was cancelled, and did not fail", () => {
  const [end] = resultsOf(recorded("interrupted-turn"));
  expect(end).toMatchObject({ outcome: "cancelled", finalMessage: "Hello" });
  // The key itself must be absent, as endOf returns a cancelled end before it builds an error.
  expect(end).not.toHaveProperty("error");
});

// The code is the terminal reason in capitals behind the prefix.
test("a refused request names the model that was tried last", () => {
  expect(resultsOf(recorded("refused-models"))).toMatchObject([
    {
      outcome: "error",
      model: "claude-sonnet-5",
      error: { code: "CLAUDE_CODE_API_ERROR", message: "API Error: 400 Bad model" },
    },
  ]);
});

test("two results in one process count no message twice", () => {
  const used = (input_tokens: number) => ({ message: { id: "m1", usage: { input_tokens } } });
  const events = translate([
    { type: "assistant", ...used(100) },
    result({ usage: { input_tokens: 100 } }),
    { type: "assistant", ...used(100) },
    { type: "assistant", message: { id: "m2", usage: { input_tokens: 7 } } },
    result({ usage: { input_tokens: 7 } }),
  ]);
  // No line has figures per model, so the results' own usage is added up: 0 + 100, then 100 + 7.
  // The 100 of `m1`, which comes again after the first result, must not make it 207.
  expect(resultsOf(events).map(({ usage }) => usage.inputTokens)).toEqual([100, 107]);
});

test("a whole message confirms what streamed in, and adds what did not", () => {
  const streamed = [started(), block({ type: "text", text: "" }), text("Hello")];

  const same = translate([...streamed, whole([{ type: "text", text: "Hello" }]), stream({ type: "message_stop" })]);
  // One event opens the empty part, which leaves one for its end, although both the whole message
  // and `message_stop` could close it.
  expect(same.filter(({ kind }) => kind === "message.part")).toHaveLength(2);

  const changed = translate([...streamed, whole([{ type: "text", text: "Hello!" }])]);
  // The corrected text keeps the part id, so it replaces what streamed in and does not stand
  // beside it.
  expect(changed.at(-1)?.data).toMatchObject({ text: "Hello!", final: true, partId: "claude-code-text-1" });

  // Each line holds one block of a message of which nothing streamed in.
  const added = translate([whole([{ type: "text", text: "One" }]), whole([{ type: "text", text: "Two" }])]);
  // Both lines belong to `m1`, yet the second must not overwrite the first.
  expect(added.map(({ data }) => data)).toMatchObject([
    { text: "One", partId: "claude-code-text-1" },
    { text: "Two", partId: "claude-code-text-2" },
  ]);
});

// After the two starts `helper` is the active message, so `Lead` reaches its own message by the id
// on its line alone. No block was started either; the first delta opens the part.
test("messages that stream in side by side keep their own words", () => {
  const events = translate([
    started("lead"),
    started("helper"),
    text("Lead", { api_message_id: "lead" }),
    text("Help", { api_message_id: "helper" }),
    text("ing", { api_message_id: "lead" }),
    result(),
  ]);
  const finals = events.flatMap(({ kind, data }) => (kind === "message.part" && data.final ? data.text : []));
  // The result closes both messages in the order in which they began, so `lead` comes first
  // although its words and those of `helper` alternate.
  expect(finals).toEqual(["Leading", "Help"]);
});

test("long arguments are shown now and then while they stream in", () => {
  const json = JSON.stringify({ path: "a.txt", content: "x".repeat(5_000) });
  // The JSON has 5,029 characters, which makes 101 pieces of at most 50.
  const pieces = json.match(/.{1,50}/g)!.map((partial_json) => delta({ type: "input_json_delta", partial_json }));
  const call = { type: "tool_use", id: "t", name: "mcp__tarn_workspace__Write", input: {} };
  const events = translate([started(), block(call), ...pieces, stream({ type: "content_block_stop", index: 0 })]);

  const lengths = events.flatMap(({ kind, data }) =>
    kind === "tool.call" ? `${data.args["content"] ?? ""}`.length : [],
  );
  // The 101 pieces may cause fewer than eight events, the opening call included. One event for
  // each piece would send the growing text over and over.
  expect(lengths.length).toBeLessThan(8);
  // toSorted works on a copy, so this compares the true order with the sorted one: the content
  // shown must not shrink.
  expect(lengths).toEqual(lengths.toSorted((a, b) => a - b));
  // The last event has to hold the complete arguments, however few came before it.
  expect(lengths.at(-1)).toBe(5_000);
});

// The base64 data must not reach the error text. The media type in brackets stands in for it, on a
// line of its own after the words.
test("the picture that comes with a failure is named in it, not written out", () => {
  const source = { type: "base64", media_type: "image/jpeg", data: "/9j/4AAQ" };
  const content = [
    { type: "text", text: "No button" },
    { type: "image", source },
  ];
  const failed = { type: "tool_result", tool_use_id: "t", is_error: true, content };
  expect(translate([{ type: "user", message: { content: [failed] } }])).toMatchObject([
    { data: { ok: false, error: "No button\n[image/jpeg]" } },
  ]);
});

test("a replaced answer is taken back, and the end does not show it again", () => {
  // `supersedes` names the uuid of a line, not a message. The start of `m1` carries that uuid, and
  // through it the whole message is found, with its text and its tool call.
  const events = translate([
    started("m1", { uuid: "line-1" }),
    text("Refused"),
    block({ type: "tool_use", id: "t", name: "Bash", input: {} }, 1),
    whole([{ type: "text", text: "Better" }], { supersedes: ["line-1"] }, "m2"),
    result(),
  ]);
  const retraction = events.find(({ kind }) => kind === "transcript.retract");
  expect(retraction?.data).toMatchObject({ partIds: ["claude-code-text-1"], toolIds: ["t"] });
  const after = events.slice(events.indexOf(retraction!) + 1);
  // One part for the better answer, then the end. If the result still finished the blocks of `m1`,
  // another part or a tool event would turn up here.
  expect(kindsOf(after)).toEqual(["message.part", "usage", "done"]);
  expect(resultsOf(events)[0]?.finalMessage).toBe("Better");
});

// No text was seen before the result, so its words become a part of their own, between the usage
// and the end.
test("a result that alone holds the answer shows it", () => {
  const events = translate([result({ result: "42" })]);
  expect(kindsOf(events)).toEqual(["usage", "message.part", "done"]);
  expect(events[1]!.data).toMatchObject({ text: "42", final: true });
});

// Pairs of fields laid over a successful result and what the end must contain. With `max_tokens`
// the turn still counts as done. `error_max_turns` comes without a terminal reason, so its code is
// `FAILED` while the stop reason is found by the subtype. The deferred call fails although the
// subtype says success.
test.for<[object, object]>([
  [{ stop_reason: "max_tokens" }, { outcome: "done", stopReason: "length" }],
  [{ stop_reason: "surprise" }, { outcome: "done", stopReason: "unknown" }],
  [
    { is_error: true, terminal_reason: "prompt_too_long", result: "Too long" },
    { outcome: "error", stopReason: "length", error: { code: "CLAUDE_CODE_PROMPT_TOO_LONG", message: "Too long" } },
  ],
  [
    { subtype: "error_max_turns", errors: ["Enough"] },
    { outcome: "error", stopReason: "step-cap", error: { code: "CLAUDE_CODE_FAILED", message: "Enough" } },
  ],
  [
    { deferred_tool_use: { name: "Ask" } },
    { error: { message: "Claude deferred Ask, but this Desktop run cannot resume deferred tools." } },
  ],
  [{ is_error: true, terminal_reason: "aborted_tools" }, { outcome: "cancelled" }],
])("the end %j", ([fields, end]) => {
  expect(resultsOf(translate([result(fields)]))[0]).toMatchObject(end);
});

/**
 * A note that is left out is undefined here, which toEqual treats like a missing key.
 */
const status = (label: string, note?: string) => ({ kind: "status", data: { label, note } });
const system = (subtype: string, fields: object = {}) => ({ type: "system", subtype, ...fields });

// Pairs of one line and the complete list of its events. They also show the rounding: a use of
// 0.916 reads as 92%, and a delay of 512.7 ms becomes 513. The init line lists no bridge and has
// no session id, so it gives two statuses and no session event.
test.for<[object, object[]]>([
  [
    { type: "rate_limit_event", rate_limit_info: { status: "rejected", resetsAt: 1_800_000_100 } },
    [
      {
        kind: "rate-limit",
        data: { retryAt: 1_800_000_100_000, attempt: 1, message: "Claude subscription usage limit reached" },
      },
    ],
  ],
  [
    { type: "rate_limit_event", rate_limit_info: { status: "allowed_warning", utilization: 0.916 } },
    [status("Claude usage limit is nearly reached", "92% used")],
  ],
  [
    system("api_retry", { attempt: 2, max_retries: 10, retry_delay_ms: 512.7, error_status: 429 }),
    [
      {
        kind: "rate-limit",
        data: { retryAt: NOW + 513, attempt: 2, message: "Claude is rate-limited and will retry (2/10)" },
      },
    ],
  ],
  [
    system("api_retry", { attempt: 1, retry_delay_ms: 600, error: "server_error" }),
    [status("Claude Code is retrying", "server error · attempt 1/? · 600ms")],
  ],
  [
    system("compact_boundary", { compact_metadata: { pre_tokens: 995_034, post_tokens: 448, duration_ms: 32 } }),
    [status("Claude context compacted", "995,034 tokens → 448 · 32ms")],
  ],
  [
    system("init", { model: "claude-opus-9", mcp_servers: [{ name: "linear", status: "needs-auth" }] }),
    [
      status("Workspace tools unavailable", "Claude Code did not load the Tarn workspace bridge"),
      status("MCP tools unavailable", "linear: needs-auth"),
    ],
  ],
  [
    whole([{ type: "tool_use", id: "t", name: "mcp__tarn_workspace__Task", input: { mode: "implement" } }]),
    [
      {
        kind: "tool.call",
        data: {
          id: "t",
          name: "Task",
          args: { mode: "implement" },
          startedAt: NOW,
          runtime: "env",
          executionState: "queued",
          model: "opus",
        },
      },
    ],
  ],
  [{ type: "brand_new" }, []],
])("%j", ([line, events]) => {
  // Compares the full list, so an event too many fails as well, and `brand_new` must give none.
  // The single line is translated at exactly NOW.
  expect(translate([line])).toEqual(events);
});
