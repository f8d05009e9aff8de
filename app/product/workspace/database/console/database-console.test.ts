/*
 * Tests the console's state without a browser or a server. Every query stays open as an entry in
 * asked, and the test answers or fails it by its index, which lets answers arrive late or out of
 * order. The chosen database and the thread are shared refs, set anew before each test. Storage is
 * a stub that lasts for one test, so a second open finds what the first one stored.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, shallowRef } from "vue";
import type { DbConnectionSummary, DbConsoleResult } from "#shared/db-browser/types.ts";
import { OperationFailure } from "../../../shell/base/call-operation.ts";
import { countsRows } from "./counts-rows.ts";
import { useDatabaseConsole } from "./database-console.ts";

const connection = (name: string): DbConnectionSummary => ({
  id: `service:${name}`,
  ref: { source: "service", name },
  kind: "postgres",
  label: name,
  detail: "",
  envVar: null,
  status: "ready",
});
const affected = (committed: boolean): DbConsoleResult => ({ kind: "affected", count: 2, committed, elapsedMs: 1 });
const ROWS: DbConsoleResult = {
  kind: "rows",
  columns: [],
  rows: [],
  hasMore: false,
  truncatedCells: false,
  elapsedMs: 1,
};

type Asked = { text: string; mode: string; answer: (result: DbConsoleResult) => void; fail: (error: Error) => void };
let asked: Asked[];
let scope: ReturnType<typeof effectScope>;
const selected = shallowRef<DbConnectionSummary | null>(null);
const thread = shallowRef("");
const onCommitted = vi.fn();

/**
 * Stops the console before it, so that its watcher no longer reacts to the shared refs. Storage is
 * left alone, which makes this like opening a new window.
 */
function open() {
  scope?.stop();
  scope = effectScope();
  const query = ({ text, mode }: { text: string; mode: string }) =>
    new Promise<never>((resolve, reject) => {
      asked.push({ text, mode, answer: (result) => resolve({ status: "ok", result } as never), fail: reject });
    });
  return scope.run(() =>
    useDatabaseConsole({ threadId: thread, service: { dbBrowser: { query } }, connection: selected, onCommitted }),
  )!;
}
/**
 * Runs after the promise callbacks that are already queued, so the loader has dealt with an answer
 * by the time a test looks.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  asked = [];
  onCommitted.mockClear();
  selected.value = connection("db");
  thread.value = "one";
});
afterEach(() => {
  scope.stop();
  vi.unstubAllGlobals();
});

test("a write is done once it is confirmed, and is the one that was tried", async () => {
  const session = open();
  // The blanks stay in the editor, but the statement is sent without them.
  session.setText(" delete from a ");
  session.run();
  asked[0]!.answer(affected(false));
  await settled();
  expect(session.pendingWrite.value).toEqual(affected(false));

  session.commitPendingWrite();
  // While the write is being done, neither typing nor cancelling has an effect: the text stays and
  // committing remains true.
  session.setText("delete from b");
  session.cancelPendingWrite();
  expect([session.text.value, session.committing.value]).toEqual([" delete from a ", true]);
  asked[1]!.answer(affected(true));
  await settled();
  expect(asked.map(({ text, mode }) => [text, mode])).toEqual([
    ["delete from a", "dryRun"],
    ["delete from a", "run"],
  ]);
  expect(session.committedWrite.value).toEqual(affected(true));
  // Once, although two answers came: the one to the try must not report a write.
  expect(onCommitted).toHaveBeenCalledOnce();
});

test("a write that is no longer in the editor can't be confirmed", async () => {
  const session = open();
  session.setText("delete from a");
  session.run();
  asked[0]!.answer(affected(false));
  await settled();
  session.setText("delete from ab");
  expect([session.pendingWrite.value, session.state.value.status]).toEqual([null, "idle"]);

  // Here the text changes before the answer comes. The answer is then dropped, so there is nothing
  // to confirm and the number of queries stays at 2.
  session.run();
  session.setText("delete from abc");
  asked[1]!.answer(affected(false));
  await settled();
  session.commitPendingWrite();
  expect([session.pendingWrite.value, asked.length]).toEqual([null, 2]);
});

test("a write whose answer got lost may have been done; one that was refused was not", async () => {
  const session = open();
  const failure = (acceptance: "rejected" | "unknown") =>
    new OperationFailure({ code: "failed", message: "Gone.", acceptance });
  session.setText("delete from a");
  session.run();
  asked[0]!.answer(affected(false));
  // A failed commit keeps the pending write, so the second round can confirm it again. Sending
  // resets mayHaveRun, so the true of the first round doesn't carry over into the second.
  for (const [acceptance, mayHaveRun] of [["unknown", true] as const, ["rejected", false] as const]) {
    await settled();
    session.commitPendingWrite();
    asked.at(-1)!.fail(failure(acceptance));
    await settled();
    expect(session.state.value).toEqual({ status: "error", message: "Gone." });
    expect([session.mayHaveRun.value, session.pendingWrite.value !== null]).toEqual([mayHaveRun, true]);
  }
});

test("only the latest answer counts, and none after the database was changed", async () => {
  const session = open();
  for (const text of ["one", "two"]) {
    session.setText(text);
    session.run();
  }
  // The second query is answered first, and the late failure of the first must not replace its
  // result.
  asked[1]!.answer(ROWS);
  await settled();
  asked[0]!.fail(new Error("Late."));
  await settled();
  expect([session.state.value.status, session.ranText.value]).toEqual(["ok", "two"]);

  session.run();
  // Another database drops the open query and shows its own history, which is empty. The text
  // stays, as only a change of thread clears it.
  selected.value = connection("other");
  asked[2]!.answer(ROWS);
  await settled();
  expect([session.result.value, session.text.value, session.history.value]).toEqual([null, "two", []]);
});

test("the last twenty statements of a database outlive the window", () => {
  const session = open();
  // Runs 0 to 21, which is two more than are kept. Running 20 again moves it to the front and adds
  // no second copy, so the list reads 20, 21, 19 and so on down to 2. No answer is needed, as a
  // statement is stored when it is run.
  for (let count = 0; count < 22; count++) {
    session.setText(`select ${count}`);
    session.run();
  }
  session.setText("select 20");
  session.run();
  const { value } = open().history;
  expect([value.length, value[0], value[1], value.at(-1)]).toEqual([20, "select 20", "select 21", "select 2"]);
  // The same database has a separate history in each thread.
  thread.value = "two";
  expect(open().history.value).toEqual([]);
});

test("what is blank or too long is not run", () => {
  const session = open();
  // The second text is 20,001 characters with its blank. The length is taken before trimming, so
  // it is too long, while exactly 20,000 may run.
  for (const text of ["  \n", `${"x".repeat(20_000)} `]) {
    session.setText(text);
    session.run();
    expect(session.canRun.value).toBe(false);
  }
  expect(asked).toEqual([]);
  session.setText("x".repeat(20_000));
  expect(session.canRun.value).toBe(true);
});

test("an SQL engine's count is trusted for the writes that it counts", () => {
  // Comments are removed before the first word is looked at. So a leading comment doesn't hide
  // DELETE, and "delete" within one doesn't make a drop count.
  const counted = ["-- all\nDELETE from a", "/* with */ with x as (select 1) update a set b = 1"];
  const uncounted = ["truncate a", "-- delete\ndrop table a", "/**/".repeat(4_000)];
  expect([...counted, ...uncounted].filter((text) => countsRows("postgres", text))).toEqual(counted);
  // For an engine without SQL the statement isn't looked at.
  expect(countsRows("redis", "FLUSHALL")).toBe(true);
});
