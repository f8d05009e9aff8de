import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { buildLocalHistory } from "#lib/agent-runs/history/build-history.ts";
import { stagedFile } from "#test/runs.ts";
import { temporaryThreads } from "#test/threads.ts";
import { insertAttachmentRows, RunAttachments } from "../../storage/attachments.ts";
import { ThreadComments } from "../../storage/comments/thread-comments.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { loadLocalHistory } from "./load-history.ts";

async function threadToRead() {
  const { database, runs, set, start } = await temporaryThreads();
  const log = vi.fn();
  const deps = {
    database,
    runs,
    bus: createSqliteRunBus(database),
    attachments: new RunAttachments(database, log),
    log,
  };
  const { thread, firstRun } = start();
  const threadId = thread.id;
  return {
    database,
    log,
    threadId,
    firstRun,
    set,
    /** What the next run is told. */
    async history() {
      const { prior, historyContext: context } = (await loadLocalHistory(deps, { threadId }))!;
      return buildLocalHistory(prior, { context, visionCapable: false });
    },
  };
}

test("an earlier prompt whose file is lost is read without it", async () => {
  const { database, firstRun, history, log, set } = await threadToRead();
  insertAttachmentRows(database, firstRun.id, [stagedFile("text/plain")]);
  set(firstRun, "done");
  expect(await history()).toMatchObject([{ role: "user", text: "Go" }]);
  expect(log).toHaveBeenCalledWith(expect.stringContaining("they are left out"), expect.any(Error));
});

test("a prompt that was stopped before anything came of it is no open request", async () => {
  const { firstRun, history, set } = await threadToRead();
  set(firstRun, "cancelled");
  const undone = "(Stopped or never started; do nothing for it unless asked again.)";
  expect((await history()).map(({ role, text }) => [role, text])).toEqual([
    ["user", "Go"],
    ["assistant", undone],
  ]);
});

test("the next run reads what the person noted on its thread's wireframes, and what was answered", async () => {
  const { database, history, log, threadId } = await threadToRead();
  expect(await history()).toEqual([]);

  const wireframeId = randomUUID();
  database.sqlite
    .prepare("INSERT INTO wireframe_shares (id, thread_id, source, content_hash, created_at) VALUES (?, ?, '', '', '')")
    .run(wireframeId, threadId);
  const comments = new ThreadComments(database);
  const note = (body: string, place: object) =>
    comments.create({ threadId, submissionId: randomUUID(), body, authorName: "Ann", ...place }).comment;
  const spot = { wireframeId, viewportWidth: 800, viewportHeight: 600, capturedAt: "2026-03-01T12:00:00Z" };
  const pin = (x: number, element = {}) => ({ location: { kind: "wireframe", x, y: 0.5, ...spot, ...element } });
  const first = note("Make it red", pin(0.125, { selector: "#buy", text: 'Buy "now"' }));
  const second = note("x".repeat(3_000), pin(1));
  const reply = note("Dark red", { parentCommentId: first.id });
  note("Elsewhere", {});
  expect(await history()).toEqual([
    {
      role: "user",
      source: "wireframe-annotations",
      text: [
        "Wireframe annotations currently attached to this thread:",
        `- Ann (${first.occurredAt}), at 13% from the left; 50% from the top; element #buy; visible text "Buy \\"now\\"": Make it red`,
        `  - Reply from Ann (${reply.occurredAt}): Dark red`,
        `- Ann (${second.occurredAt}), at 100% from the left; 50% from the top: ${"x".repeat(2_000)}`,
      ].join("\n"),
    },
  ]);
  expect(log).not.toHaveBeenCalled();
});
