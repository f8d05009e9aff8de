/*
 * Feeds events through the reducer and checks what is made of the resulting items: that keeping
 * them between states changes nothing, how a run is split into history and answer, how its work is
 * counted, and how it is cut into timed stretches. Most tests write their events with `said`,
 * `thought` and `called`. `itemsOf` projects those into a state and builds it with a fresh
 * `ActivityItems`, and `told` shortens items to names and texts for comparison.
 */
import { expect, test } from "vitest";
import { project, reduce } from "#shared/events/reducer.ts";
import { type TarnEvent, tarnEventSchema } from "#shared/events/tarn-event.ts";
import type { TranscriptStatus } from "#shared/events/transcript-state.ts";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import recorded from "../fixtures/agent-run.json";
import { type ActivityItem, ActivityItems } from "./activity-items.ts";
import { segmentTiming, splitActivitySegments } from "./activity-segments.ts";
import { historySummary } from "./history-summary.ts";
import { answerOf, splitRun } from "./run-answer.ts";
import { splitRunActivity } from "./split-activity.ts";

/** What an agent did in a real run. */
const events = recorded.map((event) => tarnEventSchema.parse(event));

const itemsOf = (...happened: TarnEvent[]) => new ActivityItems().build(project(happened));
const told = (items: readonly ActivityItem[]) =>
  items.map((item) => {
    // `called` passes most tools off as `Fallback`, so the original name is the one that tells
    // them apart.
    if (item.kind === "tool") return item.invocation.call.originalName ?? item.invocation.call.name;
    return item.kind === "part" && item.part.type !== "question-answered" ? item.part.text : item.kind;
  });

/**
 * Shared by the three helpers below and never reset, so ids do not collide but depend on which
 * tests ran before. Expectations should not name a particular number.
 */
let count = 0;
const said = (text: string, phase?: "commentary" | "final_answer"): TarnEvent => ({
  kind: "message.part",
  data: { type: "text", partId: `t${++count}`, text, final: true, ...(phase && { phase }) },
});
const thought = (text: string, final = true): TarnEvent => ({
  kind: "message.part",
  data: { type: "reasoning", partId: `r${++count}`, text, final },
});
/**
 * Gives the call and its result under one id. With `ended: false` there is no result event and the
 * call stays open. Only `Read` and `Task` keep their own name here.
 */
function called(name: string, { ok = true, ended = true, startedAt = 1_000, elapsedMs = 500 } = {}): TarnEvent[] {
  const id = `c${++count}`;
  const tool = name === "Read" || name === "Task" ? { name } : { name: "Fallback", originalName: name };
  const call = { kind: "tool.call", data: { id, ...tool, args: {}, startedAt } } as TarnEvent;
  return ended ? [call, { kind: "tool.result", data: { id, ok, elapsedMs, result: "" } }] : [call];
}

test("items kept from one state to the next are those of the whole run, at every point of it", () => {
  // Lives through the whole loop while its rival is new for each state, so a wrongly kept item
  // shows up at the very event that causes it.
  const kept = new ActivityItems();
  let state = INITIAL_STATE;
  for (const event of events) {
    state = reduce(state, event);
    expect(kept.build(state)).toEqual(new ActivityItems().build(state));
  }
  // A provider tried again on another model, and took back what it had said.
  const [first] = state.parts;
  // The retracted part is the first one, so it lies at the front, where items are kept longest.
  // `kept` must let go of them and agree with a fresh build.
  state = reduce(state, { kind: "transcript.retract", data: { partIds: [first!.id], toolIds: [] } });
  expect(kept.build(state)).toEqual(new ActivityItems().build(state));
});

test("a run ends as its answer, with the work before it counted behind one line", () => {
  const state = project(events);
  const items = new ActivityItems().build(state);
  const { history, outside, finalTextKey } = splitRunActivity(items, { status: state.status });
  expect(told(outside)).toEqual(["**Done.** The cart counts two."]);
  expect(outside[0]!.key).toBe(finalTextKey);
  // The failed command is among the two that ran and is named again in brackets, unlike a failed
  // change, which is counted apart.
  expect(historySummary(history)).toBe(
    "Read 2 files, ran 1 search, ran 1 lookup, ran 2 commands (1 failed), edited 1 file, wrote 1 file",
  );
});

test("a call that sends out several sub-agents is counted as so many", () => {
  // One call with two workstreams counts as two, and its refusal marks both as failed without
  // lowering the count.
  const args = { workstreams: [{ description: "Carts" }, { description: "Hats" }] };
  const task: TarnEvent = { kind: "tool.call", data: { id: "1", name: "Task", args, startedAt: 1_000 } };
  expect(historySummary(itemsOf(task))).toBe("Dispatched 2 sub-agents");
  const refused: TarnEvent = { kind: "tool.result", data: { id: "1", ok: false, elapsedMs: 1, error: "No." } };
  expect(historySummary(itemsOf(task, refused))).toBe("Dispatched 2 sub-agents (2 failed)");
});

test("a file that could not be written is counted as a failure, not as written, and so is a page", () => {
  // `tool` is spread last, so it can replace the name `Fallback` or add an original name beside
  // it.
  const write = (id: string, ok: boolean, tool: object = { name: "Write" }): TarnEvent[] => [
    { kind: "tool.call", data: { id, name: "Fallback", args: { path: "a.txt" }, startedAt: 1_000, ...tool } },
    { kind: "tool.result", data: { id, ok, elapsedMs: 1, result: "" } },
  ];
  // Both calls name the same file. The failed one is counted before files are compared, so it is
  // not swallowed as a repeat of the first.
  expect(historySummary(itemsOf(...write("1", true), ...write("2", false)))).toBe("Wrote 1 file, 1 change failed");
  expect(historySummary(itemsOf(...write("1", false)))).toBe("1 change failed");
  const publish = { originalName: "mcp__thread__publish_web_artifact" };
  expect(historySummary(itemsOf(...write("1", true, publish), ...write("2", false, publish)))).toBe(
    "Published 1 web artifact, 1 change failed",
  );
});

test("work is summed up by what it was about, not by how many calls it took", () => {
  // `a.ts` is edited twice but enters the set of files once, which makes two files out of three
  // calls.
  const edits = ["a.ts", "a.ts", "b.ts"].map(
    (path, index): TarnEvent => ({
      kind: "tool.call",
      data: { id: `${index}`, name: "Edit", args: { path }, startedAt: 1_000 },
    }),
  );
  // Two different calls of one family, which are told as a single phrase without a number.
  const own = ["config_get", "config_save"].map((id): TarnEvent => {
    const originalName = `mcp__thread__environment_${id}`;
    return { kind: "tool.call", data: { id, name: "Fallback", originalName, args: {}, startedAt: 1_000 } };
  });
  expect(historySummary(itemsOf(...edits, ...own))).toBe("Edited 2 files, set up the environment");
});

test("a call that still runs is not counted as done", () => {
  const reads = itemsOf(...called("Read"), ...called("Read", { ended: false }));
  // Says that any call without a result is running. The finished read is still counted, and the
  // open one is told only when it stands alone. Without this function, as in the last check, an
  // open call counts like a finished one.
  const summary = (items: readonly ActivityItem[]) => historySummary(items, () => true);
  expect([summary(reads), summary(reads.slice(1))]).toEqual(["Read 1 file", "Reading a file"]);
  expect(historySummary(reads)).toBe("Read 2 files");
});

test("thoughts that follow each other are one, under the names of all", () => {
  // The second thought leaves no item of its own. Its text follows after a blank line, and the one
  // item covers entries 0 and 1.
  const [item, ...others] = itemsOf(thought("a"), thought("b"));
  expect(others).toEqual([]);
  expect(item).toMatchObject({
    key: expect.stringMatching(/^part:r\d+:r\d+$/),
    part: { text: "a\n\nb" },
    tlStart: 0,
    tlEnd: 1,
  });
});

/**
 * Each row holds the test's name, the run's status, its events, and what stays in view outside the
 * fold. A row without `progress` expects that there is none.
 */
const cases: [string, TranscriptStatus, TarnEvent[], { outside: string[]; progress?: string }][] = [
  ["a plain reply is the answer while it streams", "streaming", [said("Hello")], { outside: ["Hello"] }],
  [
    "what is said before work is its progress",
    "streaming",
    [said("I look."), ...called("Read")],
    { outside: [], progress: "I look." },
  ],
  [
    "texts parted by notes alone are one answer",
    "done",
    [...called("Read"), said("One"), ...called("Todo"), thought("hm"), said("Two")],
    { outside: ["One", "Two"] },
  ],
  ["commentary is no answer", "done", [...called("Read"), said("I am done", "commentary")], { outside: [] }],
  [
    "the answer of a run that works on afterwards is marked",
    "done",
    [said("Answer", "final_answer"), ...called("Read")],
    { outside: ["Answer"] },
  ],
  [
    "a question keeps the words before it in view",
    "awaiting-question",
    [...called("Read"), said("Two ways.")],
    { outside: ["Two ways."] },
  ],
  [
    "a failed run shows what failed",
    "error",
    [...called("Read", { ok: false }), ...called("Read")],
    { outside: ["Read"] },
  ],
  ["a cancelled run keeps it folded", "cancelled", called("Read", { ok: false }), { outside: [] }],
  [
    "a sub-agent that nobody heard of again stays in view",
    "done",
    [...called("Task", { ended: false }), said("Done")],
    { outside: ["Task", "Done"] },
  ],
];
test.each(cases)("%s", (_, status, happened, { outside, progress }) => {
  const split = splitRunActivity(itemsOf(...happened), { status });
  expect(told(split.outside)).toEqual(outside);
  // The optional chain turns a missing progress into undefined, which is what a row without the
  // field compares with.
  expect(split.progress?.part.text).toBe(progress);
});

test("an answer is copied in all its pieces, and of a stopped run its last words", () => {
  const answer = [...called("Read"), said("One"), ...called("Todo"), said("Two")];
  expect(answerOf({ ...project(answer), status: "done" })).toBe("One\n\nTwo");
  // Work comes after both texts, and only the later one is copied.
  const stopped = [said("I look."), said("I read."), ...called("Read")];
  expect(answerOf({ ...project(stopped), status: "cancelled" })).toBe("I read.");
});

test("what failed in a run that the person stopped is folded, also when its engine tells that as an error", () => {
  const error = { code: "CANCELLED", message: "Stopped." };
  // The status says error, and only the code tells that the person stopped the run. `splitRun` has
  // to pass it on as cancelled, or the failed read would stay in view as in the row for a failed
  // run.
  const state = { ...project(called("Read", { ok: false })), status: "error" as const, error };
  const [stretch] = splitRun(new ActivityItems().build(state), state);
  expect(stretch!.split.outside).toEqual([]);
});

test("only the stretch that still grows tells its progress", () => {
  const items = itemsOf(said("I look."), ...called("Read"), said("Two ways."));
  // The status is still streaming, so it is `isCurrent: false` alone that marks this stretch as
  // closed.
  const options = { status: "streaming", isCurrent: false, beforeQuestion: true } as const;
  expect(splitRunActivity(items, options).progress).toBeNull();
});

test("a call that the agent did not wait for has stopped", () => {
  // The first read has no result though the agent went on to speak and call again, so it counts as
  // abandoned. The last one has nothing after it and may still be running.
  const items = itemsOf(...called("Read", { ended: false }), said("Later"), ...called("Read", { ended: false }));
  const { abandonedToolKeys } = splitRunActivity(items, { status: "streaming" });
  expect([...abandonedToolKeys]).toEqual([items[0]!.key]);
});

test("a run is cut where the person took part, and each stretch has its own time", () => {
  const items = itemsOf(
    ...called("Read", { startedAt: 10_000 }),
    ...called("AskUser", { startedAt: 20_000, elapsedMs: 5_000 }),
    ...called("Read", { startedAt: 26_000 }),
    { kind: "prompt.injected", data: { runId: "x", text: "Faster", ts: 40_000 } },
    said("Done"),
  );
  // The question and the injected prompt each become a stretch of their own, which makes five out
  // of five items.
  const segments = splitActivitySegments(items);
  expect(segments.map((segment) => told(segment.items))).toEqual([
    ["Read"],
    ["AskUser"],
    ["Read"],
    ["injected-prompt"],
    ["Done"],
  ]);
  const run = { ms: 60_000, at: null };
  // The first stretch runs from the run's start at 0 to the question at 20,000. The third starts
  // when the question ended, 20,000 + 5,000, and lasts until the prompt at 40,000, so 15,000. The
  // last takes what remains of the run, 60,000 - 40,000. The question and the prompt carry no
  // times of their own and get the run's.
  expect(segments.map((segment) => segmentTiming(segment, run, 0).ms)).toEqual([
    20_000, 60_000, 15_000, 60_000, 20_000,
  ]);
  // While the run's own clock still runs, the last stretch has no fixed length but an instant to
  // count from, the moment of the injected prompt.
  expect(segmentTiming(segments.at(-1)!, { ms: null, at: 0 }, 0)).toEqual({ ms: 0, at: 40_000 });
});
