/*
 * Checks how events become a transcript state, through `reduce`, `reduceMany` and `project`. Small
 * builders at the top make parsed events, and `RECORDED` strings them into one long run that
 * several tests share: one pins the full state, others compare replayed, batched and step-by-step
 * folding of the same events. Two tables follow, the first for events that must leave the
 * identical state object, the second for what a short sequence leaves behind. The remaining tests
 * trace single rules, such as the matching of answers to questions or the order of calls and
 * results.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { z } from "zod";
import { PARTIAL_OUTPUT_CAP, project, reduce, reduceMany } from "./reducer.ts";
import { type TarnEvent, type TarnEventKind, TRANSIENT_EVENT_KINDS, tarnEventSchema } from "./tarn-event.ts";
import { INITIAL_STATE, type TranscriptState } from "./transcript-state.ts";

/**
 * The input side of the schema, so a test may leave out members that have a default, such as the
 * `additions` of a file change.
 */
type DataInput<Kind extends TarnEventKind> = Extract<z.input<typeof tarnEventSchema>, { kind: Kind }>["data"];

/**
 * Parsing fills in the defaults and throws on a malformed event, so the reducer gets complete
 * data. That is why the expected usage below has `cacheRead: 0` though `tokens` never names it.
 */
function on<Kind extends TarnEventKind>(kind: Kind, data: DataInput<Kind>): TarnEvent {
  return tarnEventSchema.parse({ kind, data });
}

/**
 * Without a `partId` the reducer has to number the part itself, which gives ids such as "p0".
 */
const text = (text: string, partId?: string) => on("message.part", { type: "text", text, partId });
const delta = (partId: string, delta: string) => on("message.part.delta", { partId, delta });
/**
 * The start at 1,000 matters to the answer tests: an answer at 4,000 makes the call last 3,000.
 */
const call = (id: string, more: object = {}) =>
  on("tool.call", { id, name: "Bash", args: {}, startedAt: 1_000, ...more });
const result = (id: string, more: object = {}) => on("tool.result", { id, ok: true, elapsedMs: 5, ...more });
const output = (id: string, chunk: string, stream: "stdout" | "stderr" = "stdout") =>
  on("tool.output", { id, chunk, stream });
/**
 * The original name marks the question's tool; the plain name is the same one that the reducer
 * gives to a result without a call.
 */
const askUser = (id: string) => call(id, { name: "Fallback", originalName: "AskUser" });
/**
 * The question and its answer belong together by the token "q", which also becomes the id of the
 * answered part when no tool takes the answer.
 */
const question = on("question.ask", { token: "q", prompt: "Which one?" });
const answer = on("question.answered", { token: "q", answer: "This one", answeredAt: 4_000 });
const status = (label: string) => on("status", { label });
const tokens = { inputTokens: 10, outputTokens: 5 };
/**
 * All four counts come to zero once parsed, which the reducer takes as usage that was not
 * reported.
 */
const noTokens = { inputTokens: 0, outputTokens: 0 };
const done = (more: object = {}) =>
  on("done", { result: { outcome: "done", usage: tokens, elapsedMs: 9, model: "m", ...more } });
/**
 * `revision` decides whether a snapshot counts as newer; a changed description under an equal
 * revision must not.
 */
const worker = (revision: number, description = "Look around") =>
  on("worker.state", {
    workerId: "w",
    description,
    phase: "working",
    canMessage: true,
    canPause: true,
    canCancel: true,
    humanControls: true,
    revision,
    updatedAt: 1,
  });
const message = (delivery: "queued" | "included") =>
  on("worker.message", { id: "m", workerId: "w", author: "human", text: "Go on", sequence: 1, delivery, updatedAt: 1 });
const setup = (more: object = {}) =>
  on("setup.step", { id: "s", label: "Image", category: "sandbox", status: "running", startedAt: 1, ...more });
/**
 * There is no `contextWindowId` unless a test adds one, so two of these count as two compactions.
 */
const compaction = (more: object = {}) =>
  on("summarization.end", {
    turns: 4,
    fromTokens: 9,
    toTokens: 3,
    model: "m",
    elapsedMs: 1,
    summarized: true,
    ...more,
  });

/** A run as a window sees it: every kind of event, some more than once. */
const RECORDED: TarnEvent[] = [
  setup(),
  setup({ status: "done", startedAt: 7, elapsedMs: 30 }),
  on("session", { sessionId: "s1" }),
  status("thinking"),
  on("rate-limit", { retryAt: 50, attempt: 1, message: "Busy" }),
  on("message.part", { type: "reasoning", text: "", partId: "r" }),
  delta("r", "The folder "),
  text("", "t"),
  delta("r", "first."),
  delta("t", "I look"),
  delta("t", " around."),
  on("message.part", { type: "text", text: "I look around.", final: true, phase: "commentary", partId: "t" }),
  on("usage", { ...tokens, cost: 0.5, costBasis: "list", elapsedMs: 40, contextTokens: 12 }),
  call("10"),
  output("10", "README.md\n"),
  on("tool.frame", { id: "10", jpeg: "AA==", url: "https://app.test/" }),
  on("tool.media", { id: "10", result: { recordingKey: "k" } }),
  result("10", { result: "README.md" }),
  call("9", { name: "Task", args: { description: "Explore" } }),
  call("9a", { parentCallId: "9" }),
  on("todo.updated", { items: [{ id: "1", text: "Read", status: "done" }], parentCallId: "9" }),
  on("todo.updated", { items: [{ id: "1", text: "Plan", status: "pending" }] }),
  worker(1),
  on("worker.output", { workerId: "w", partId: "a", kind: "text", text: "Found ", at: 1 }),
  on("worker.output", { workerId: "w", partId: "a", kind: "text", text: "it.", at: 2 }),
  message("included"),
  on("worker.control", {
    id: "0f0e0d0c-0b0a-0908-0706-050403020100",
    workerId: "w",
    action: "pause",
    status: "queued",
    updatedAt: 1,
  }),
  on("workers.waiting", { waitingOn: ["w"] }),
  result("9"),
  on("permission.ask", { token: "p", toolName: "Bash", reason: "It deletes files" }),
  status("running"),
  question,
  on("browser.command", { token: "0f0e0d0c-0b0a-0908-0706-050403020100" }),
  on("browser.cancel", { token: "0f0e0d0c-0b0a-0908-0706-050403020100" }),
  answer,
  on("summarization.start", { fromTokens: 9, toTokens: 3 }),
  compaction(),
  on("prompt.injected", { runId: "r2", text: "Also the tests", ts: 3 }),
  on("review.guidance", { id: "g", text: "One finding", ts: 3, pass: 1, maxLoops: 2 }),
  on("advisor.note", { severity: "nit", text: "Shorter", ts: 3 }),
  on("advisor.unavailable", { reason: "credential-missing", ts: 3 }),
  text("A refused answer", "x"),
  call("x"),
  on("transcript.retract", { partIds: ["x"], toolIds: ["x"] }),
  on("file.change", { path: "a.ts", kind: "create" }),
  on("file.change", { path: "a.ts", kind: "modify", additions: 2 }),
  text("Done."),
  status("committing changes"),
  on("stage", { stage: "commit", status: "started" }),
  on("stage", { stage: "commit", status: "succeeded" }),
  on("file.changes", { files: [{ path: "b.ts", kind: "create", additions: 1 }] }),
  done(),
  on("error", { code: "LOCAL_INTERRUPTED", message: "Too late to matter" }),
];

// Runs after a failed test too, so a frozen clock cannot leak into the next one.
afterEach(() => void vi.useRealTimers());

test("a run's events add up to its transcript", () => {
  // A kind that is added to the schema fails here until `RECORDED` has an event of it.
  expect(new Set(RECORDED.map(({ kind }) => kind)).size).toBe(tarnEventSchema.options.length);
  // The closing error event is left out, so that the state is the one that `done` left. The part
  // "p3" got its number because three parts stood before it: "r", "t" and the answered question
  // "q"; the refused part "x" was already taken back. The checkpoint is at 2 because only "r" and
  // "t" were on the timeline when the usage came.
  expect(project(RECORDED.slice(0, -1))).toEqual({
    ...INITIAL_STATE,
    sessionId: "s1",
    status: "done",
    parts: [
      { id: "r", type: "reasoning", text: "The folder first.", final: false },
      { id: "t", type: "text", text: "I look around.", final: true, phase: "commentary" },
      { id: "q", type: "question-answered", prompt: "Which one?", answer: "This one", answeredAt: 4_000 },
      { id: "p3", type: "text", text: "Done.", final: false },
    ],
    tools: expect.any(Map),
    timeline: [
      { kind: "part", id: "r" },
      { kind: "part", id: "t" },
      { kind: "tool", id: "10" },
      { kind: "tool", id: "9" },
      { kind: "part", id: "q" },
      { kind: "compaction-boundary", id: "0" },
      { kind: "compaction", id: "0" },
      { kind: "injected-prompt", id: "0" },
      { kind: "review-guidance", id: "0" },
      { kind: "advisor-note", id: "0" },
      { kind: "advisor-unavailable", id: "0" },
      { kind: "part", id: "p3" },
    ],
    fileChanges: [{ path: "b.ts", kind: "create", additions: 1, deletions: 0 }],
    fileChangesMeasured: true,
    todos: [{ id: "1", text: "Plan", status: "pending" }],
    subagentTodos: new Map([["9", [{ id: "1", text: "Read", status: "done" }]]]),
    statusLabel: "committing changes",
    usage: { ...tokens, cacheRead: 0, cacheCreate: 0 },
    cost: 0.5,
    costBasis: "list",
    elapsedMs: 40,
    contextTokens: 12,
    elapsedCheckpoints: [{ at: 2, elapsedMs: 40 }],
    result: expect.objectContaining({ outcome: "done", model: "m" }),
    setupSteps: [
      {
        id: "s",
        parentId: null,
        label: "Image",
        category: "sandbox",
        status: "done",
        startedAt: 1,
        elapsedMs: 30,
        note: null,
        error: null,
      },
    ],
    stages: [{ stage: "commit", status: "succeeded" }],
    compactions: [expect.objectContaining({ turns: 4 })],
    advisorNotes: [expect.objectContaining({ text: "Shorter" })],
    advisorUnavailable: [expect.objectContaining({ reason: "credential-missing" })],
    injectedPrompts: [expect.objectContaining({ text: "Also the tests" })],
    reviewGuidance: [expect.objectContaining({ text: "One finding" })],
    workers: new Map([["w", expect.objectContaining({ revision: 1 })]]),
    workerMessages: new Map([["m", expect.objectContaining({ delivery: "included" })]]),
    workerControls: new Map([["0f0e0d0c-0b0a-0908-0706-050403020100", expect.objectContaining({ status: "queued" })]]),
    workerTimelines: new Map<string, unknown>([
      ["9", [{ kind: "tool", id: "9a" }]],
      ["w", [{ kind: "text", partId: "a", text: "Found it." }]],
    ]),
  });
});

test("tools stand in the order in which they first came, also when their ids look like numbers", () => {
  // A plain object would list keys that look like integers in ascending order, "9" before "10".
  // The child call "9a" is among the tools although it is missing from the main timeline.
  expect([...project(RECORDED).tools.keys()]).toEqual(["10", "9", "9a"]);
});

test("a replay reaches the state that the live reader reached, without what only a live run shows", () => {
  const live = project(RECORDED);
  // A replay gets the same events minus the transient kinds, in the same order.
  const replayed = project(RECORDED.filter(({ kind }) => !TRANSIENT_EVENT_KINDS.has(kind)));
  // The partial output is the one difference that is allowed, so it is checked by itself and taken
  // out before the comparison.
  const { partialOutput, ...tool } = live.tools.get("10")!;
  expect(partialOutput).toEqual({ stdout: "README.md\n", stderr: "" });
  // The tool is replaced in a copy of the map. Setting an existing key keeps its place, so the
  // order of the tools is unaffected.
  expect({ ...live, tools: new Map(live.tools).set("10", tool) }).toEqual(replayed);
});

test("it does not matter how events are gathered, and no state changes once it is handed out", () => {
  // The rule for `tool.frame` stamps the state with `Date.now()`. With a moving clock, two folds
  // of the same events could differ in that stamp alone.
  vi.useFakeTimers({ now: 1 });
  // `states[n]` is the state after the first n events, so a batch that starts at event n must
  // start from `states[n]`.
  const states: TranscriptState[] = [INITIAL_STATE];
  const copies = [structuredClone(INITIAL_STATE)];
  for (const event of RECORDED) {
    const state = reduce(states.at(-1)!, event);
    states.push(state);
    // The copy is taken at once, before later events are folded. If one of them wrote into an
    // object that this state shares, the two would differ at the end.
    copies.push(structuredClone(state));
  }
  const recorded = structuredClone(RECORDED);
  // Batches of 17 start at every fifth event and so overlap: 0 to 17, 5 to 22, 10 to 27. Pairs of
  // neighbouring events thus fall at different places within a batch.
  for (let from = 0; from < RECORDED.length; from += 5) {
    const until = from + 17;
    // The last batches run past the end, where `slice` stops by itself but the index into `states`
    // has to be held at the number of events.
    expect(reduceMany(states[from]!, RECORDED.slice(from, until))).toEqual(states[Math.min(until, RECORDED.length)]);
  }
  // Compares each state with the copy from its own moment, which shows a write that reached back
  // into an earlier state.
  expect(states).toEqual(copies);
  // The events are shared by other tests, so folding must not write into their data either.
  expect(RECORDED).toEqual(recorded);
});

// Each row has the events that set the scene and then those that must change nothing. Several are
// repeats that differ in some detail: the second missing advisor has another `ts` but the same
// reason, and the second snapshot of revision 3 has another description. The kind "toString"
// stands for an unknown kind that a plain lookup would still find, since objects inherit a member
// of that name.
test.each<[what: string, before: TarnEvent[], events: TarnEvent[]]>([
  ["no event", [], []],
  ["a delta before its part", [], [delta("t", "lost")]],
  ["output of an unknown tool", [], [output("1", "lost")]],
  ["media of an unknown tool", [], [on("tool.media", { id: "1", result: {} })]],
  ["an empty retraction", [text("a")], [on("transcript.retract", { partIds: [], toolIds: [] })]],
  ["a retraction of what never came", [text("a")], [on("transcript.retract", { partIds: ["b"], toolIds: ["1"] })]],
  ["a part under an answered question's id", [question, answer], [text("a", "q"), delta("q", "b")]],
  ["an answer that is repeated", [question, answer], [answer]],
  ["an older snapshot of a worker", [worker(4)], [worker(3)]],
  ["another snapshot of the same revision", [worker(3)], [worker(3, "Look again")]],
  ["a delivered message that is queued again", [message("included")], [message("queued")]],
  [
    "an injected prompt that is repeated",
    [on("prompt.injected", { runId: "r", text: "a", ts: 1 })],
    [on("prompt.injected", { runId: "r", text: "a", ts: 1 })],
  ],
  [
    "an advisor that is missing for the same reason",
    [on("advisor.unavailable", { reason: "a", ts: 1 })],
    [on("advisor.unavailable", { reason: "a", ts: 2 })],
  ],
  [
    "a compaction under a known context window",
    [compaction({ contextWindowId: "0f0e0d0c-0b0a-0908-0706-050403020100" })],
    [compaction({ contextWindowId: "0f0e0d0c-0b0a-0908-0706-050403020100" })],
  ],
  [
    "a plain result after a guide's",
    [call("1"), result("1", { guideConsultation: true })],
    [result("1", { result: "plain" })],
  ],
  ["a kind of another version", [text("a")], [{ kind: "toString", data: {} } as unknown as TarnEvent]],
])("the very same state stays after %s", (_, before, events) => {
  const state = project(before);
  // `toBe` asks for the same object, so an equal copy fails. Content events among the rows pass
  // too, because there is no status label or rate limit for them to clear.
  expect(reduceMany(state, events)).toBe(state);
});

const throttled = on("rate-limit", { retryAt: 1, attempt: 1, message: "Busy" });
/**
 * The label has to be exactly this text: the reducer keeps `commitProgress` under no other label.
 */
const committing = on("status", {
  label: "committing changes",
  note: "2 files",
  elapsedMs: 5,
  commitProgress: { phase: "staging" },
});
/**
 * `as const` keeps "partial" a literal type, without which the builders would not accept it as a
 * status.
 */
const figures = { usageAccounting: { status: "partial", startedCalls: 2, completedCalls: 1 } } as const;
const failure = { code: "A", message: "a" };

// Each row names a sequence and the members of the state worth checking after it. Rows that repeat
// an activity or a step show which members carry over when the later event omits them:
// `statusElapsedMs` stays 5 under the same label, while the note is cleared.
test.each<[what: string, events: TarnEvent[], left: object]>([
  [
    "an activity that goes on",
    [committing, status("committing changes")],
    { statusNote: null, statusElapsedMs: 5, commitProgress: { phase: "staging" } },
  ],
  ["another activity", [committing, status("pushing")], { statusElapsedMs: null, commitProgress: null }],
  ["a new session", [committing, on("session", { sessionId: "s" })], { statusLabel: null, commitProgress: null }],
  ["a status after a rate limit", [throttled, status("thinking")], { rateLimit: null }],
  [
    "a status after a tool was allowed",
    [on("permission.ask", { token: "p", toolName: "Bash", reason: "" }), status("running")],
    { status: "streaming", pendingPermission: null },
  ],
  [
    "a call that is taken back",
    [
      call("1"),
      on("todo.updated", { items: [], parentCallId: "1" }),
      on("tool.frame", { id: "1", jpeg: "AA==" }),
      on("transcript.retract", { partIds: [], toolIds: ["1"] }),
    ],
    { tools: new Map(), subagentTodos: new Map(), liveBrowserFrame: null, timeline: [] },
  ],
  [
    "a part that is told again",
    [on("message.part", { type: "text", text: "a", partId: "t", durationMs: 5 }), text("b", "t")],
    { parts: [{ id: "t", type: "text", text: "b", final: false, durationMs: 5 }] },
  ],
  [
    "a recording in two pieces",
    [
      call("1"),
      on("tool.media", { id: "1", result: { recordingKey: "k" } }),
      on("tool.media", { id: "1", result: { segment: "s" } }),
    ],
    { tools: new Map([["1", expect.objectContaining({ media: { recordingKey: "k", segment: "s" } })]]) },
  ],
  [
    "a step that moves on",
    [setup({ parentId: "p", elapsedMs: 5, note: "n", error: "e" }), setup({ status: "done" })],
    { setupSteps: [{ parentId: "p", status: "done", elapsedMs: 5, note: "n", error: "e" }] },
  ],
  [
    "an answer to another question",
    [question, on("question.answered", { token: "x", answer: "" })],
    { pendingQuestion: { token: "q" } },
  ],
  ["a compaction", [on("summarization.start", { fromTokens: 9, toTokens: 3 }), compaction()], { summarizing: null }],
  ["two compactions without a context window", [compaction(), compaction()], { compactions: [{}, {}] }],
  [
    "a failure",
    [on("error", { ...failure, ...figures, usage: tokens, cost: 1, elapsedMs: 7 })],
    { ...figures, usage: tokens, cost: 1, elapsedMs: 7 },
  ],
  [
    "a run that failed",
    [throttled, committing, done({ ...figures, outcome: "error", error: failure, contextTokens: 9 })],
    { ...figures, error: failure, contextTokens: 9, commitProgress: null },
  ],
  [
    "a run that was stopped after a failure",
    [on("error", failure), done({ outcome: "cancelled" })],
    { status: "cancelled", error: failure },
  ],
])("what %s leaves", (_, events, left) => {
  // Only the members that a row names are compared, but arrays must have the same length. So `[{},
  // {}]` asks for two compactions, whatever they contain.
  expect(project(events)).toMatchObject(left);
});

test("what the agent does next withdraws the status label and the rate limit, even a lost delta", () => {
  const waiting = [status("thinking"), throttled];
  // A rate limit is not a content event, so it leaves the label standing and both show together.
  expect(project(waiting)).toMatchObject({ statusLabel: "thinking", rateLimit: { attempt: 1 } });
  // The delta finds no part "t" and its text is dropped, yet it still proves that the agent works
  // again. Clearing happens before the rule for the event runs.
  expect(project([...waiting, delta("t", "lost")])).toMatchObject({ statusLabel: null, rateLimit: null, parts: [] });
});

test("a part keeps its type, and parts without an id never share one", () => {
  // The second event says "text", but the part was opened as reasoning and keeps that type; only
  // the words change.
  const updated = project([on("message.part", { type: "reasoning", text: "a", partId: "r" }), text("b", "r")]);
  expect(updated.parts).toEqual([{ id: "r", type: "reasoning", text: "b", final: false }]);

  // The part "b" is numbered "p1" because "x" stands before it. Once "x" is gone, one part is
  // left, and counting alone would give "p1" again, so the next part has to skip to "p2".
  const retracted = [text("a", "x"), text("b"), on("transcript.retract", { partIds: ["x"], toolIds: [] })];
  expect(project([...retracted, text("c")]).parts.map(({ id }) => id)).toEqual(["p1", "p2"]);
  expect(project([text("a"), text("b")]).parts.map(({ id }) => id)).toEqual(["p0", "p1"]);
});

test("of a running tool's output the end is kept, each stream apart", () => {
  // The output of stdout comes to 70,001 characters, of which the last 65,536 stay. The single "b"
  // at the end shows that the cut is made at the front.
  const { tools } = project([call("1"), output("1", "a".repeat(70_000)), output("1", "b"), output("1", "c", "stderr")]);
  const { stdout, stderr } = tools.get("1")!.partialOutput!;
  // The "c" on stderr neither counts towards the cap of stdout nor gets pushed out by it.
  expect([stdout.length, stdout.at(-1), stderr]).toEqual([PARTIAL_OUTPUT_CAP, "b", "c"]);
});

test("a result that comes before its call waits for it", () => {
  const early = project([result("1", { result: "a" })]);
  // The tool stands under a placeholder call until the real one comes.
  expect(early.tools.get("1")?.call).toEqual({ id: "1", name: "Fallback", args: {}, startedAt: 0 });
  const late = reduce(early, call("1"));
  // The call brings its name but not its start: the 0 of the placeholder stays, and so does the
  // result.
  expect(late.tools.get("1")).toMatchObject({ call: { name: "Bash", startedAt: 0 }, result: { result: "a" } });
  // The early result already put the tool on the timeline, so the call must not add it a second
  // time.
  expect(late.timeline).toHaveLength(1);
});

test("that a background task was accepted is not its result", () => {
  // The wording matters, since the acceptance is recognized by the text of the result.
  const accepted = {
    result: "Background Task bg-7 started (mode=explore): Look around. It is running now. You will hear of it.",
  };
  const task = project([call("1", { name: "Task" }), result("1", accepted)]);
  // The call stays open, as if no result had come.
  expect(task.tools.get("1")?.result).toBeNull();
  // The same text with a `backgroundJobId` is taken as the real result, so the id outweighs the
  // wording.
  const ended = reduce(task, result("1", { ...accepted, backgroundJobId: "bg-7" }));
  expect(ended.tools.get("1")?.result).toMatchObject({ backgroundJobId: "bg-7" });
  // The rule holds for calls named "Task" alone. For a Bash call this text is ordinary output and
  // is kept.
  expect(project([call("1"), result("1", accepted)]).tools.get("1")?.result).toMatchObject(accepted);
});

test("a call that comes again wins, but forgets nothing", () => {
  // The second call differs in every way that could lose something: an undefined model, an earlier
  // execution state, a later start and other arguments.
  const first = { name: "Task", model: "small", executionState: "running", args: { subagent_type: "guide", a: 1 } };
  const { tools, timeline } = project([
    call("1", first),
    call("1", { name: "Task", model: undefined, executionState: "queued", startedAt: 9, args: { b: 2 } }),
  ]);
  // The state stays "running" rather than going back to "queued", the start stays at 1,000, and
  // the arguments of both calls are merged.
  expect(tools.get("1")?.call).toEqual({
    ...first,
    id: "1",
    startedAt: 1_000,
    args: { subagent_type: "guide", a: 1, b: 2 },
  });
  expect(timeline).toHaveLength(1);

  // The parent "1" never appears in these events, so a child's timeline must not depend on the
  // parent being known.
  const child = call("2", { parentCallId: "1" });
  expect(project([child, child]).workerTimelines.get("1")).toEqual([{ kind: "tool", id: "2" }]);
  expect(project([child, child]).timeline).toEqual([]);
});

test("an answer goes to the question's tool, where there is one", () => {
  const asked = project([askUser("1"), question]);
  // With the question's tool still open, a status may change the label but must not end the wait.
  const working = reduce(asked, status("still here"));
  expect(working).toMatchObject({ status: "awaiting-question", statusLabel: "still here", pendingQuestion: {} });

  const answered = reduce(working, answer);
  expect(answered).toMatchObject({ status: "streaming", pendingQuestion: null, parts: [] });
  // The elapsed time is the answer's 4,000 less the call's 1,000. The empty `parts` above show
  // that the answer is not told a second time as a part.
  expect(answered.tools.get("1")?.result).toEqual({ id: "1", ok: true, result: "This one", elapsedMs: 3_000 });
  // The tool is no longer open, and because a question's tool exists at all, the repeat does not
  // become a part either.
  expect(reduce(answered, answer)).toBe(answered);
});

test("of two questions at once, the one that was asked gets the answer and the other stays open", () => {
  // Both calls are open and each carries its own prompt, which is what tells them apart; the order
  // alone would not show that matching works.
  const [first, second] = ["Which one?", "Sure?"].map((prompt) =>
    call(prompt, { name: "Fallback", originalName: "AskUser", args: { prompt } }),
  );
  const answered = project([first!, second!, question, answer]);
  // The second tool has no result yet, so the optional chain gives undefined for it.
  expect([...answered.tools.values()].map(({ result }) => result?.result)).toEqual(["This one", undefined]);
  const next = on("question.ask", { token: "r", prompt: "Sure?" });
  // The second tool is still open when its question is asked, so the status that follows leaves
  // the question pending.
  expect(reduceMany(answered, [next, status("still here")])).toMatchObject({ pendingQuestion: { token: "r" } });
});

test("without such a tool, the next status ends the wait for an answer", () => {
  // No tool will ever show that the question was settled, so the next sign of activity has to
  // stand for it.
  expect(project([question, status("going on")])).toMatchObject({ status: "streaming", pendingQuestion: null });
});

test("a run's end settles what was open", () => {
  // The frame belongs to a tool that never came, and still counts as the live one until the run
  // ends.
  const open = [question, on("usage", tokens), on("tool.frame", { id: "1", jpeg: "AA==" })];
  const ended = project([...open, done({ usage: noTokens, outcome: "cancelled" })]);
  expect(ended).toMatchObject({ status: "cancelled", pendingQuestion: null, liveBrowserFrame: null, error: null });
  // The end reports zero for every count, so the result takes over the usage that came earlier in
  // the run.
  expect(ended.result?.usage).toMatchObject(tokens);

  // Both events carry an error, and the one that came first is kept, not the one in the final
  // result.
  const failed = [
    on("error", { code: "FIRST", message: "a" }),
    done({ outcome: "error", error: { code: "B", message: "b" } }),
  ];
  expect(project(failed)).toMatchObject({ status: "error", error: { code: "FIRST" } });
});

test("elapsed time is noted once for each length of the timeline", () => {
  const elapsed = (elapsedMs: number) => on("usage", { ...tokens, elapsedMs });
  // The first two come while the timeline is empty, so the later one replaces the earlier. The
  // text makes the length 1 and allows a new checkpoint; the last usage has no elapsed time and
  // adds none.
  const { elapsedCheckpoints } = project([elapsed(1), elapsed(2), text("a"), elapsed(3), on("usage", tokens)]);
  expect(elapsedCheckpoints).toEqual([
    { at: 0, elapsedMs: 2 },
    { at: 1, elapsedMs: 3 },
  ]);
});
