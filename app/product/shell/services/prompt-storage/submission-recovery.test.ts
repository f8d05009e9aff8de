/*
 * Drives the start of a new thread through reloads, lost answers and refusals, with maps in place
 * of the browser's database and the controller. Each test calls `device()` for fresh maps and
 * opens pages on them; a page gets its own effect scope, and its own records unless the test hands
 * some over. `storage.begin` saves the submission, then either `materializePendingNewThread` or
 * the restoring that a page does on opening brings the thread. The checks compare what was shown,
 * what is still on disk and how often `start` was called.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { toast } from "#kit/toast.ts";
import type { StartResult } from "../threads/thread-starts.ts";
import { PromptStorageError } from "./prompt-database.ts";
import { createPromptRecords, type PromptRecords, usePromptStorage } from "./prompt-storage.ts";
import type { SavedSubmission } from "./saved-submission.ts";
import { useSubmissionRecovery } from "./submission-recovery.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const runId = "3f2504e0-4f89-41d3-9a0c-0305e82c3302";
/**
 * With `creationAttempted` false, recovery goes straight to `start`; tests that need an earlier
 * attempt override it.
 */
const submission: SavedSubmission = {
  threadId,
  projectId: "3f2504e0-4f89-41d3-9a0c-0305e82c3303",
  prompt: { text: "Go", attachments: [] },
  modelSelection: { kind: "auto" },
  modeSetting: "auto",
  runSettings: null,
  creationAttempted: false,
};
const started: StartResult = { ok: true, threadId, runId };
const refused: StartResult = { ok: false, error: { kind: "rejected", message: "No model." } };
/**
 * A network failure leaves open whether the thread exists, so recovery has to try `load` before it
 * reports this message.
 */
const unknown: StartResult = { ok: false, error: { kind: "network", message: "Lost." } };
const notFound: StartResult = { ok: false, error: { kind: "not-found", message: "This thread was not started." } };

type KeptFile = { filename: string; byteSize: number };
/**
 * The defaults match the prompt of `submission`, so such a run counts as begun with it.
 */
const startedRun = (status: string, prompt = "Go", attachments: KeptFile[] = []) => ({ status, prompt, attachments });

beforeEach(() => {
  vi.spyOn(console, "debug").mockImplementation(() => {});
  // Recovery waits for frames before it restores and after it shows a thread. As timeouts these
  // waits end without a browser, and they obey fake timers too.
  vi.stubGlobal("requestAnimationFrame", (callback: () => void) => setTimeout(callback));
  // Vitest runs the returned function after each test.
  return () => vi.unstubAllGlobals();
});

/** What the browser and the controller keep while windows come and go. */
function device() {
  const disk = new Map<string, unknown>();
  // Runs by thread id. A thread that is missing here was never started: `findStart` answers
  // `notFound` and `load` throws.
  const known = new Map<string, ReturnType<typeof startedRun>[]>();
  const threads = {
    start: vi.fn(async (): Promise<StartResult> => {
      // The run is there before the answer, since recovery loads the thread as soon as the start
      // resolves.
      known.set(threadId, [startedRun("running")]);
      return started;
    }),
    findStart: vi.fn(async (): Promise<StartResult> => (known.has(threadId) ? started : notFound)),
  };
  // A spy, so that a test can make a single read fail or return a broken record.
  const database = {
    read: vi.fn(async (key: string) => disk.get(key)),
    // The clone keeps later changes to the page's object from reaching what was saved.
    write: async (key: string, value: unknown) => void disk.set(key, structuredClone(value)),
    remove: async (key: string) => void disk.delete(key),
  };

  /** A page of a window that knows nothing but its records. */
  function open({ scope = "me", records = createPromptRecords() }: { scope?: string; records?: PromptRecords } = {}) {
    // Gathers the run statuses of every showing in order, so a repeated showing is visible as a
    // repeated entry.
    const shown: string[] = [];
    const current = ref<string | null>(threadId);
    const scopeKey = () => scope;
    // The scope stands for the page's lifetime: stopping it ends the watcher and makes recovery
    // drop whatever answers come later.
    const page = effectScope();
    const storage = usePromptStorage({ scopeKey, threadId: () => current.value, records, database });
    // Opening is enough to begin restoring, because recovery watches the thread and scope at once.
    const recovery = page.run(() =>
      useSubmissionRecovery({
        threadId: () => current.value,
        scopeKey,
        records,
        storage,
        threads,
        // Throwing for an unknown thread makes recovery fall back to the error of the start
        // itself.
        async load() {
          const runs = known.get(threadId);
          if (!runs) throw new Error("There is no such thread.");
          return { runs };
        },
        showConversation: ({ runs }) => {
          // What is shown must still be saved: only now can it go.
          if (shown.length === 0) expect(disk.size).toBe(1);
          shown.push(...runs.map(({ status }) => status));
        },
      }),
    )!;
    return { ...recovery, storage, shown, current, records, close: () => page.stop() };
  }
  return { disk, known, threads, database, open };
}

test("a submission is saved, started, shown, and only then forgotten", async () => {
  const { disk, threads, open } = device();
  const page = open();
  await page.storage.begin(submission);
  expect(page.isPendingNewThread.value).toBe(true);
  await page.materializePendingNewThread();
  expect(page.shown).toEqual(["running"]);
  expect(threads.start).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ threadId, prompt: submission.prompt }),
  );
  // `settlingNewThread` is false again because the promise resolves only after the thread was
  // shown, the record cleared and two frames passed.
  expect([disk.size, page.materializedThreadId.value, page.settlingNewThread.value]).toEqual([0, threadId, false]);
});

test("after a reload amid the start, the thread is shown without a second one", async () => {
  const { threads, known, open } = device();
  const before = open();
  await before.storage.begin(submission);
  threads.start.mockImplementation(async () => {
    known.set(threadId, [startedRun("running")]);
    // The controller has the run, but the answer never comes, as when a reload cuts it off.
    return new Promise(() => {});
  });
  void before.materializePendingNewThread();
  await expect.poll(() => known.size).toBe(1);
  before.close();

  // Fresh records know of no start under way, so the page relies on the saved `creationAttempted`:
  // it asks `findStart` and loads the thread.
  const after = open();
  await expect.poll(() => after.shown).toEqual(["running"]);
  expect(threads.start).toHaveBeenCalledOnce();
});

test("an interrupted start is told and tried again when the person says so", async () => {
  const { disk, threads, open } = device();
  // Saved as attempted while `known` stays empty: `findStart` will say not-found, which becomes
  // the interrupted message instead of a new start.
  await open().storage.begin({ ...submission, creationAttempted: true });
  const page = open();
  await expect.poll(() => page.newThreadStartError.value).toMatch(/^Submission interrupted\. Your prompt/);
  expect([threads.start.mock.calls.length, disk.size]).toEqual([0, 1]);
  // Called without the recovering flag, it skips `findStart` and sends the start, even though the
  // record says that one was attempted.
  await page.materializePendingNewThread();
  expect(page.shown).toEqual(["running"]);
});

test("a page that opens while the start is under way waits for it", async () => {
  const { threads, open } = device();
  const first = open();
  await first.storage.begin(submission);
  const answer = Promise.withResolvers<StartResult>();
  threads.start.mockReturnValue(answer.promise);
  void first.materializePendingNewThread();
  await expect.poll(() => threads.start.mock.calls.length).toBe(1);
  first.close();

  // The same records hold the promise of the start under way, so this page takes its answer from
  // there and `start` is not called again.
  const second = open({ records: first.records });
  answer.resolve(refused);
  await expect.poll(() => second.newThreadStartError.value).toBe("No model.");
  expect(threads.start).toHaveBeenCalledOnce();
});

// Each row holds the submitted text, the prompt that the thread has, and the error expected. "Go"
// against "Other" gives the message, yet the thread is shown and the record removed all the same.
test.each([
  ["shows the thread that was started all the same", "Go", "Go", null],
  ["knows a command that ends with a blank", "/deep-test ", "/deep-test ", null],
  [
    "tells of a prompt that the thread did not begin with",
    "Go",
    "Other",
    expect.stringMatching(/^This thread began with/),
  ],
])("after a lost answer the page %s", async (_, text, prompt, error) => {
  const { disk, known, threads, open } = device();
  threads.start.mockImplementation(async () => {
    known.set(threadId, [startedRun("running", prompt)]);
    return unknown;
  });
  const page = open();
  await page.storage.begin({ ...submission, prompt: { text, attachments: [] } });
  await page.materializePendingNewThread();
  expect([page.shown, page.newThreadStartError.value, disk.size]).toEqual([["running"], error, 0]);
});

// Each row gives the note and the picture that the run kept. Null drops the picture, leaving one
// file against two submitted, which is a mismatch by count.
test.each([
  ["the same files", ["note.txt", 1], ["shot.png", 5], null],
  ["another file", ["other.txt", 1], ["shot.png", 5], expect.any(String)],
  ["a file that was changed since", ["note.txt", 2], ["shot.png", 5], expect.any(String)],
  ["one file less", ["note.txt", 1], null, expect.any(String)],
])("a thread that began with %s is told apart", async (_, note, shot, error) => {
  const { known, threads, open } = device();
  const kept = [note, shot].flatMap((file) => (file ? { filename: String(file[0]), byteSize: Number(file[1]) } : []));
  threads.start.mockImplementation(async () => {
    known.set(threadId, [startedRun("running", "Go", kept)]);
    return unknown;
  });
  const page = open();
  // The picture has 9 bytes here and 5 in the rows: sizes of images are not compared, so the first
  // row matches. For the note they are, so 2 against 1 is another file.
  const attachments = [
    { filename: "note.txt", mediaType: "text/plain", byteSize: 1, url: "data:text/plain;base64,YQ==" },
    { filename: "shot.png", mediaType: "image/png", byteSize: 9, url: "data:image/png;base64,YQ==" },
  ];
  await page.storage.begin({ ...submission, prompt: { text: "Go", attachments } });
  await page.materializePendingNewThread();
  expect([page.shown, page.newThreadStartError.value]).toEqual([["running"], error]);
});

test("a start that the controller took before it went is found once it is back", async () => {
  const { known, threads, open } = device();
  threads.start.mockResolvedValue(unknown);
  const page = open();
  await page.storage.begin(submission);
  await page.materializePendingNewThread();
  // Neither the start nor `load` finds a thread, so the error stays, and the saved record with it.
  expect([page.shown, page.newThreadStartError.value]).toEqual([[], "Lost."]);
  known.set(threadId, [startedRun("running")]);
  // It acts because an error is set and the record is marked as attempted; it then goes through
  // `findStart`, not `start`.
  await page.findLostStart();
  expect([page.shown, page.newThreadStartError.value]).toEqual([["running"], null]);
  expect(threads.start).toHaveBeenCalledOnce();
});

test("a thread that is being prepared is read until it works", async () => {
  vi.useFakeTimers();
  // Real timers come back even when a check fails, so later tests are not left waiting.
  onTestFinished(() => void vi.useRealTimers());
  const { known, threads, open } = device();
  threads.start.mockImplementation(async () => {
    known.set(threadId, [startedRun("preparing")]);
    return started;
  });
  const page = open();
  await page.storage.begin(submission);
  void page.materializePendingNewThread();
  // The first showing comes at once and the poll of 500 ms adds one more; the next would fall
  // after 1,000 ms.
  await vi.advanceTimersByTimeAsync(600);
  expect(page.shown).toEqual(["preparing", "preparing"]);
  known.set(threadId, [startedRun("running")]);
  // Time for many polls passes, yet "running" appears once, because polling ends with the first
  // conversation that has no preparing run.
  await vi.advanceTimersByTimeAsync(5_000);
  expect(page.shown).toEqual(["preparing", "preparing", "running"]);
});

test("prompts of another scope stay where they are, and what can't be read is told", async () => {
  const { database, open } = device();
  await open().storage.begin(submission);
  // The scope is part of the record key, so this page looks under another key on the same disk.
  const stranger = open({ scope: "someone" });
  await nextTick();
  await expect.poll(() => stranger.isPendingNewThread.value).toBe(false);

  const warning = vi.spyOn(toast, "warning").mockReturnValue("");
  const error = vi.spyOn(toast, "error").mockReturnValue("");
  // A `PromptStorageError` is told as a warning with its own message; other failures become the
  // error toast checked below.
  database.read.mockRejectedValueOnce(new PromptStorageError("timeout", "readonly"));
  open();
  await expect.poll(() => warning.mock.calls.length).toBe(1);
  // A thread id alone is not a whole submission, so restoring must fail on it.
  database.read.mockResolvedValueOnce({ threadId });
  open();
  await expect.poll(() => error.mock.lastCall?.[0]).toMatch(/^The saved submission could not be read/);
});
