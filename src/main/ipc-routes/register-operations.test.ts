/*
 * Checks the path of a window's request from the sender to the reply or failure. The first tests
 * compare lists of names, so that no operation lacks an answer and changing ones are known as
 * such. The next groups call the sender check and the mapping of errors directly, with a table of
 * cases each. The last test goes through the registered handlers, with a scripted worker behind
 * them.
 */
import { describe, expect, test } from "vitest";
import { UnavailableOperation } from "#ipc/envelope.ts";
import { isOperationName, operationNames } from "#ipc/operations.ts";
import type { Sender } from "#platform/types.ts";
import { FakeWindow } from "#test/fake-window.ts";
import { registeredRoutes } from "#test/registered-routes.ts";
import { ScriptedWorker } from "#test/scripted-worker.ts";
import { createControllerApi } from "../controller-api/controller-api.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { SecretStorageRefused } from "../keychain/secret-storage-refused.ts";
import { assertTrusted } from "./assert-trusted.ts";
import { toFailure } from "./failure.ts";
import { MUTATIONS } from "./mutations.ts";
import { RejectedRequest } from "./rejected-request.ts";
import { mainRoutes } from "./routes.ts";

// Duplicates stay in the sorted lists, so a name that both sides answer fails the test just as a
// missing one does.
test("every operation is answered once: by main, or by the controller", () => {
  // The controller API may have members that are no window operation; the filter drops them before
  // the comparison.
  const forwarded = Object.keys(createControllerApi(new ScriptedWorker())).filter(isOperationName);
  const answered = [...Object.keys(mainRoutes), ...forwarded];
  expect(answered.toSorted()).toEqual(operationNames.toSorted());
});

test("the operations that change something say so when they fail", () => {
  const changing = [
    "forum.createTopic",
    "forum.reply",
    "forum.editPost",
    "forum.toggleReaction",
    "forum.setState",
    "forum.setPinned",
    "forum.uploadAttachment",
    "runs.submit",
    "threads.start",
    "projects.choose",
    "mcp.connect",
  ] as const;
  // Filtering for the offenders and expecting an empty list makes a failure print the names that
  // are missing from the set.
  expect(changing.filter((name) => !MUTATIONS.has(name))).toEqual([]);
  const reading = ["threads.list", "terminal.input", "projects.inspect", "app.window.close"] as const;
  expect(reading.filter((name) => MUTATIONS.has(name))).toEqual([]);
});

describe("only the window app's own page is answered", () => {
  const window = new FakeWindow();
  const closed = new FakeWindow();
  // The row for a closed window passes this same object as sender and as app window, so that the
  // `destroyed` flag alone decides.
  closed.destroyed = true;
  const page = "tarn-local://app/index.html";
  const sender: Sender = { window, mainFrame: true, url: page };

  // Each row gives its name, what differs from the good sender, the app window to compare with,
  // and the expected outcome. A fragment after the page's address is accepted, while a query is
  // not.
  test.each<[string, Partial<Sender>, FakeWindow | null, boolean]>([
    ["its page", {}, window, true],
    ["its page at a thread", { url: `${page}#/thread/x` }, window, true],
    ["its page with a query", { url: `${page}?x=1` }, window, false],
    ["another page", { url: "https://example.com/index.html" }, window, false],
    ["a page without an address", { url: "" }, window, false],
    ["a frame in its page", { mainFrame: false }, window, false],
    ["a window that is no app window", {}, null, false],
    ["a window that took another's place", {}, new FakeWindow(), false],
    ["a window that has closed", { window: closed }, closed, false],
  ])("%s", (_name, from, appWindow, trusted) => {
    const check = () => assertTrusted({ ...sender, ...from }, appWindow);
    if (trusted) check();
    else expect(check).toThrow("Untrusted desktop request.");
  });

  // The sender check stands outside the handler's try block, so the call rejects here instead of
  // resolving to { ok: false }.
  test("others get an error and no reply", async () => {
    const { invoke } = registeredRoutes();
    await expect(invoke("app.update.status", {}, { ...sender, mainFrame: false })).rejects.toThrow(
      "Untrusted desktop request.",
    );
  });
});

describe("a failure tells a window what became of its request", () => {
  // The first name is in MUTATIONS and the second is not. The same RejectedRequest therefore
  // carries `acceptance` for the one and lacks it for the other. An UnavailableOperation has none
  // even for a change.
  const [change, read] = ["threads.start", "threads.list"] as const;
  test.each([
    [change, new RejectedRequest("No."), { code: "rejected", message: "No.", acceptance: "rejected" }],
    [read, new RejectedRequest("No."), { code: "rejected", message: "No." }],
    [change, new SecretStorageRefused("No."), { code: "rejected", message: "No.", acceptance: "rejected" }],
    [change, new UnavailableOperation("Not here."), { code: "unavailable", message: "Not here." }],
    [
      change,
      new WorkerRequestError("Busy.", "rejected"),
      { code: "rejected", message: "Busy.", acceptance: "rejected" },
    ],
    [
      change,
      new WorkerRequestError("Stopped.", "unknown"),
      { code: "failed", message: "Stopped.", acceptance: "unknown" },
    ],
    [read, new WorkerRequestError("Late."), { code: "failed", message: "Late." }],
    [change, new Error(""), { code: "failed", message: "The local operation failed.", acceptance: "unknown" }],
    [read, "a text", { code: "failed", message: "The local operation failed." }],
    [read, new Error("x".repeat(5_000)), { code: "failed", message: "x".repeat(4_096) }],
  ])("%s: %s", (name, error, failure) => {
    // Strict equality matters: `toEqual` would let an `acceptance: undefined` pass where the key
    // must be absent.
    expect(toFailure(name, error)).toStrictEqual(failure);
  });
});

test("requests and replies that do not fit the contract are refused", async () => {
  // The scripted reply does not fit the contract, but it comes into play with the second call; the
  // first fails on its id.
  const { invoke, worker } = registeredRoutes({ removeTodo: { removed: "yes" } });
  expect(await invoke("todos.remove", { id: "1" })).toEqual({
    ok: false,
    error: { code: "rejected", message: "The request is not valid.", acceptance: "rejected" },
  });
  // An invalid request is refused before the route runs, so the worker was asked nothing and
  // "rejected" is true.
  expect(worker.asked).toEqual([]);
  // Now the id is valid and the worker is asked. Its reply fails the check when the removal may
  // already have happened, hence "unknown".
  expect(await invoke("todos.remove", { id: "9b2f6a10-0000-4000-8000-00000000000a" })).toMatchObject({
    ok: false,
    error: { code: "failed", acceptance: "unknown" },
  });

  // Here a service of main gives the bad reply, a version of 65 characters. The operation changes
  // nothing, so its failure has no `acceptance`.
  const wrong = registeredRoutes(
    {},
    { updates: { ready: () => ({ ready: true, version: "x".repeat(65) }), restart: () => true } },
  );
  expect(await wrong.invoke("app.update.status", undefined)).toEqual({
    ok: false,
    error: { code: "failed", message: "The local controller sent an unexpected reply." },
  });
});
