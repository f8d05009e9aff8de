/*
 * Builds one sample event for each kind but `done` and `error`, which recorded-thread.ts puts into
 * a run that is still going. The mapped type makes the compiler ask for each of these kinds and
 * check its payload, and the export turns the record into events in the order written. Payloads
 * refer to each other by id: `browser` is one tool call, `spoken` one text, `w1` one worker, so an
 * id has to change in all its places. Times are reckoned from the load of the module.
 */
import type { TarnEvent, TarnEventData, TarnEventKind } from "#shared/events/tarn-event.ts";

/** When it began to happen. */
export const at = Date.now() - 30_000;
/**
 * Shared on purpose: `browser.cancel` has to carry the token of the `browser.command` that it
 * ends. The `worker.control` event borrows the same value as its id, with no tie to the browser.
 */
const token = "00000000-0000-4000-8000-00000000000a";
/** A pixel. */
const jpeg =
  "/9j/4AAQSkZJRgABAQEASABIAAD/2wBDAP//////////////////////////////////////////////////////////////////////////////////////wgALCAABAAEBAREA/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAAgBAQABPxA=";

/** One of each kind of event but the two that end a run, in the order of a run. A new kind has to be added here. */
const happened: { readonly [Kind in Exclude<TarnEventKind, "done" | "error">]: TarnEventData<Kind> } = {
  "setup.step": { id: "copy", label: "Copying the folder", category: "workspace", status: "done", startedAt: at },
  session: { sessionId: "session" },
  "message.part": { type: "text", partId: "spoken", text: "I look at the app " },
  "message.part.delta": { partId: "spoken", delta: "in the browser." },
  "tool.call": {
    id: "browser",
    name: "Fallback",
    originalName: "BrowserCapture",
    startedAt: at,
    args: { steps: [{ kind: "goto", url: "http://localhost:3000/cart" }] },
  },
  "tool.output": { id: "browser", chunk: "Opened /cart\n", stream: "stdout" },
  "tool.frame": { id: "browser", jpeg, url: "http://localhost:3000/cart" },
  "browser.command": { token, steps: [] },
  "browser.cancel": { token },
  "tool.result": { id: "browser", ok: true, result: "The cart shows two hats.", elapsedMs: 4_000 },
  "tool.media": { id: "browser", result: { recordingDurationMs: 4_000, segment: "Cart" } },
  "file.change": { path: "src/cart.ts", kind: "modify", additions: 4, deletions: 1 },
  "file.changes": { files: [{ path: "src/cart.ts", kind: "modify", additions: 4, deletions: 1 }] },
  "question.ask": { token: "size", prompt: "Which size?" },
  "question.answered": { token: "size", answer: "The large one.", answeredAt: at },
  "prompt.injected": { runId: "00000000-0000-4000-8000-0000000000fe", text: "And in green.", ts: at + 9_000 },
  "review.guidance": { id: "g2", text: "The **price** is missing.", ts: at + 12_000, pass: 2, maxLoops: 3 },
  "advisor.note": { severity: "blocker", text: "This would charge *twice*.", ts: at },
  "advisor.unavailable": { reason: "turn-failed:3", ts: at },
  "summarization.start": { fromTokens: 180_000, toTokens: 40_000 },
  "summarization.end": {
    turns: 6,
    fromTokens: 180_000,
    toTokens: 40_000,
    model: "small",
    elapsedMs: 9_000,
    summarized: true,
    summary: "## Goal\n\nSell hats in green.\n\n## Next steps\n\n- Ask for the size",
  },
  "todo.updated": { items: [{ id: "1", text: "Ask for the size", status: "in_progress" }] },
  stage: { stage: "lint", status: "started" },
  "worker.state": {
    workerId: "w1",
    description: "Look for prices",
    phase: "working",
    revision: 1,
    updatedAt: at,
    canMessage: true,
    canPause: true,
    canCancel: true,
    humanControls: true,
  },
  "worker.message": {
    id: "m1",
    workerId: "w1",
    author: "lead",
    text: "Also in the mails",
    sequence: 1,
    delivery: "included",
    updatedAt: at,
  },
  "worker.control": { id: token, workerId: "w1", action: "pause", status: "queued", updatedAt: at },
  "worker.output": { workerId: "w1", partId: "p", kind: "text", text: "Three places so far.", at },
  "workers.waiting": { waitingOn: ["w1"] },
  usage: { inputTokens: 9_000, outputTokens: 700, cacheRead: 0, cacheCreate: 0, cost: 0.1 },
  "transcript.retract": { partIds: ["never-said"], toolIds: [] },
  status: { label: "committing", commitProgress: { phase: "message", repo: "shop", repoIndex: 1, repoCount: 2 } },
  "rate-limit": { retryAt: Date.now() + 90_000, attempt: 2, message: "Too many requests." },
  "permission.ask": { token: "allow", toolName: "Bash", reason: "Deploys the shop" },
};

/**
 * `Object.entries` gives string keys in the order they were written, so `message.part` comes
 * before its `message.part.delta` and `tool.call` before its output and result; moving a line
 * above moves the event. Each pair becomes one event, as `usage: { … }` becomes `{ kind: "usage",
 * data: { … } }`. Entries lose the tie between a kind and its data, hence the cast, which checks
 * nothing itself: the record's type does that.
 */
export const everyEvent = Object.entries(happened).map(([kind, data]) => ({ kind, data })) as TarnEvent[];
