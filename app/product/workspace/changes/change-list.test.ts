/*
 * Runs useChangeList against a record of file texts, under fake timers and a stubbed document.
 * `follow` builds the service from that record and reads it anew at each call, so an edited text
 * shows only once the composable asks again. Tests edit the record, raise the activity version
 * through `touch` or just let time pass, and compare paths with their added lines. Answers held
 * back by a promise put a reply after a newer list, a stop or a long wait.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import type { WorkspaceChangesReply, WorkspaceFileDiff } from "#ipc/workspace.ts";
import { type ChangesService, useChangeList } from "./change-list.ts";
import { diffEntryForChange } from "./model/diff-file-entry.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", { visibilityState: "visible", addEventListener() {}, removeEventListener() {} });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A workspace whose files are texts that were empty before. */
function follow(files: Record<string, string>) {
  const version = ref(0);
  const active = ref(true);
  const isWorking = ref(false);
  const ignoreWhitespace = ref(false);
  // While this is undefined the service never answers "unchanged", so each reading of the list
  // brings it whole.
  const now = { revision: undefined as string | undefined };
  const list = vi.fn(
    async (_: string, { unless }: { unless?: string | undefined } = {}): Promise<WorkspaceChangesReply> => {
      if (unless && unless === now.revision) return { status: "unchanged" };
      const changed = Object.entries(files).map(([path, { length: size }]) => ({
        path,
        status: "modified" as const,
        size,
      }));
      const counts = { added: 0, modified: changed.length, deleted: 0, total: changed.length };
      // Only a caller that passes `unless` is told the revision. A plain reading gets undefined,
      // so it takes a further look before "unchanged" can be the answer.
      const known = unless === undefined ? undefined : now.revision;
      return { status: "ok", files: changed, counts, truncated: false, unverified: 0, revision: known };
    },
  );
  const diffFile = vi.fn(async (_: string, { path }: { path: string }): Promise<WorkspaceFileDiff> => {
    const newContent = files[path];
    if (newContent === undefined) return { kind: "not-found" };
    // Against a single empty line, the additions equal the number of lines in the text: "1\n2\n"
    // shows as 2.
    return { kind: "text", status: "modified", path, oldContent: "\n", newContent };
  });
  const scope = effectScope();
  const changes = scope.run(() =>
    useChangeList({
      service: { list, diffFile } satisfies ChangesService,
      threadId: "thread",
      differ: async (change, contents, options) => diffEntryForChange(change, contents, options) ?? null,
      ignoreWhitespace,
      activity: { version, changedAt: () => 0, isWorking },
      active,
    }),
  )!;
  // A file whose contents were not read yet counts 0 additions.
  const shown = () => changes.files.value.map(({ path, additions }) => `${path} ${additions}`);
  // One second is enough for a quick list to be read after the version went up; a slow one may
  // make the next reading wait longer.
  const touch = async () => {
    version.value++;
    await vi.advanceTimersByTimeAsync(1_000);
  };
  return { changes, active, isWorking, ignoreWhitespace, list, diffFile, now, shown, touch, scope };
}

test("what is shown stays until what is new was read", async () => {
  const files: Record<string, string> = { "b.ts": "1\n", "a.ts": "1\n2\n" };
  const { changes, diffFile, shown, touch } = follow(files);
  await vi.advanceTimersByTimeAsync(100);
  changes.load("a.ts");
  await vi.advanceTimersByTimeAsync(100);
  // Sorted by path, although the record names b.ts first.
  expect(shown()).toEqual(["a.ts 2", "b.ts 0"]);

  files["a.ts"] = "1\n2\n3\n";
  const answer = Promise.withResolvers<WorkspaceFileDiff>();
  diffFile.mockReturnValueOnce(answer.promise);
  await touch();
  // The new list made the earlier reading of a.ts outdated, so the file has to be asked for again.
  // Its old diff stays at 2 while that answer is held back.
  changes.load("a.ts");
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toEqual(["a.ts 2", "b.ts 0"]);
  answer.resolve({ kind: "text", status: "modified", path: "a.ts", oldContent: "\n", newContent: "1\n2\n3\n" });
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toEqual(["a.ts 3", "b.ts 0"]);

  // b.ts is still unread, so no sum is given. Once it is there, 3 + 1 make 4.
  expect(changes.lines.value.additions).toBe(0);
  changes.loadAll();
  await vi.advanceTimersByTimeAsync(100);
  expect(changes.lines.value.additions).toBe(4);
});

test("white space that is left out stays so when the list is read again right then", async () => {
  const { changes, ignoreWhitespace, diffFile, shown, touch } = follow({ "a.ts": "1\n2\n" });
  // Two lines differ here, the indented "1" and the new "3"; without white space only the "3" is
  // left.
  diffFile.mockResolvedValue({
    kind: "text",
    status: "modified",
    path: "a.ts",
    oldContent: "1\n2\n",
    newContent: "  1\n2\n3\n",
  });
  await vi.advanceTimersByTimeAsync(100);
  changes.load("a.ts");
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toEqual(["a.ts 2"]);
  ignoreWhitespace.value = true;
  // The list is renewed while the comparison started by the switch may still be under way. No file
  // is loaded again, so the 1 can only come from the contents already known.
  await touch();
  expect(shown()).toEqual(["a.ts 1"]);
});

test("an answer about an older list is dropped, and the file read again", async () => {
  const { changes, diffFile, shown, touch } = follow({ "a.ts": "1\n" });
  await vi.advanceTimersByTimeAsync(100);
  const late = Promise.withResolvers<WorkspaceFileDiff>();
  diffFile.mockReturnValueOnce(late.promise);
  changes.load("a.ts");
  // Renewing the list aborts the first reading, but this mock ignores the signal and still answers
  // later. The composable itself has to drop the reply, or "binary" would replace the text.
  await touch();
  changes.load("a.ts");
  await vi.advanceTimersByTimeAsync(100);
  late.resolve({ kind: "binary", status: "modified", path: "a.ts" });
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toEqual(["a.ts 1"]);
});

test("reads ahead only what has changed since", async () => {
  const files: Record<string, string> = { "a.ts": "1\n", "b.ts": "1\n" };
  const { changes, diffFile, shown, touch } = follow(files);
  await vi.advanceTimersByTimeAsync(100);
  changes.loadAll();
  await vi.advanceTimersByTimeAsync(100);
  diffFile.mockClear();
  // The size grows from 2 to 4, and that alone marks b.ts as changed, because `changedAt` is 0 for
  // both files. a.ts keeps its status and size and is not read.
  files["b.ts"] = "1\n2\n";
  await touch();
  expect(diffFile.mock.calls.map(([, { path }]) => path)).toEqual(["b.ts"]);
  expect(shown()).toEqual(["a.ts 1", "b.ts 2"]);
});

test("a file too large to be shown takes no other's place", async () => {
  // 2 ** 25 characters, counted twice for old and new text, make 67,108,864, more than the
  // 50,331,648 bytes that are read ahead. If the log counted, reading would stop before b.ts.
  const { changes, diffFile, shown } = follow({ "a.log": "x".repeat(2 ** 25), "b.ts": "1\n2\n" });
  diffFile.mockResolvedValueOnce({ kind: "too-large", status: "modified", path: "a.log" });
  await vi.advanceTimersByTimeAsync(100);
  changes.loadAll();
  await vi.advanceTimersByTimeAsync(100);
  expect(shown()).toEqual(["a.log 0", "b.ts 2"]);
});

test("rests in proportion to what reading costs, and while nobody looks", async () => {
  const { active, isWorking, list, touch } = follow({ "a.ts": "1\n" });
  await vi.advanceTimersByTimeAsync(100);
  // The standing implementation, so that the delayed call can still give the usual answer.
  const answer = list.getMockImplementation()!;
  /** Reads for two seconds, and hears then that there is more. */
  const readSlowly = async () => {
    const { promise, resolve } = Promise.withResolvers<void>();
    list.mockImplementationOnce(async () => {
      await promise;
      return answer("thread");
    });
    await touch();
    await vi.advanceTimersByTimeAsync(1_000);
    resolve();
    // A change that comes just as the slow reading ends, and so has to wait out the rest that
    // follows it.
    await touch();
    list.mockClear();
  };
  await readSlowly();
  await vi.advanceTimersByTimeAsync(8_000);
  // Exactly one: the waiting change is read, and nothing more follows it within that time.
  expect(list).toHaveBeenCalledTimes(1);

  // Longer while an agent works, and not a moment more once it is done.
  isWorking.value = true;
  await vi.advanceTimersByTimeAsync(10_000);
  await readSlowly();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(list).not.toHaveBeenCalled();
  // The end of the work alone brings the reading forward, with no new change of the version.
  isWorking.value = false;
  await vi.advanceTimersByTimeAsync(100);
  expect(list).toHaveBeenCalledTimes(1);
  list.mockClear();

  active.value = false;
  await nextTick();
  // The version goes up while hidden, and coming back makes up for it with a single reading.
  await touch();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(list).not.toHaveBeenCalled();
  active.value = true;
  await vi.advanceTimersByTimeAsync(100);
  expect(list).toHaveBeenCalledTimes(1);
});

test("reads nothing again that cannot have changed, and nothing at all once it is over", async () => {
  const files: Record<string, string> = { "a.ts": "1\n" };
  const { changes, diffFile, list, now, shown, scope } = follow(files);
  now.revision = "one";
  // Asked for before the list is there; the wish is kept, and the files are read once it arrives.
  changes.loadAll();
  await vi.advanceTimersByTimeAsync(60_000);
  diffFile.mockClear();
  // The text changes but the revision does not, so the looks are answered "unchanged" and no file
  // is read. Only "two" brings a new list, and with it one reading of a.ts.
  files["a.ts"] = "1\n2\n";
  await vi.advanceTimersByTimeAsync(60_000);
  expect([diffFile.mock.calls.length, shown()]).toEqual([0, ["a.ts 1"]]);
  now.revision = "two";
  await vi.advanceTimersByTimeAsync(60_000);
  expect([diffFile.mock.calls.length, shown()]).toEqual([1, ["a.ts 2"]]);

  const answer = Promise.withResolvers<WorkspaceChangesReply>();
  list.mockClear().mockReturnValueOnce(answer.promise);
  await vi.advanceTimersByTimeAsync(10_000);
  // Stops while a list is still on its way. The late answer must not start another round, so the
  // count stays at the one call made before.
  scope.stop();
  answer.resolve({ status: "unchanged" });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(list).toHaveBeenCalledTimes(1);
});

test("a refresh that fails leaves the changes in place", async () => {
  const { changes, list, shown, touch } = follow({ "a.ts": "1\n" });
  await vi.advanceTimersByTimeAsync(100);
  list.mockRejectedValueOnce(new Error("The controller restarts."));
  await touch();
  // The message goes into `refreshError` and the list stays ready. a.ts shows 0 because nothing
  // loaded its contents, not because of the failure.
  expect([changes.refreshError.value, shown()]).toEqual(["The controller restarts.", ["a.ts 0"]]);
  await touch();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(changes.refreshError.value).toBeNull();
});
