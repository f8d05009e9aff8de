/*
 * Checks what the next run is told of its thread, from stored rows up to finished messages. Each
 * test fills a temporary database with runs, comments or artifacts, then reads them through
 * loadLocalHistory and buildLocalHistory together, so that the expectations are on the text and
 * not on the rows. Order matters throughout: the loader leaves out runs that have not ended, so a
 * test moves a run to "done" or "cancelled" before it expects that run's prompt.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import type { RunIntent } from "#ipc/runs.ts";
import { buildLocalHistory } from "#lib/agent-runs/history/build-history.ts";
import { publishedArtifact } from "#test/published-artifact.ts";
import { stagedFile } from "#test/runs.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryThreads } from "#test/threads.ts";
import { insertAttachmentRows, RunAttachments } from "../../storage/attachments.ts";
import { ThreadComments } from "../../storage/comments/thread-comments.ts";
import { RunArtifacts } from "../../storage/run-artifacts.ts";
import { askedOfRun } from "../../storage/runs/asked-by-person.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import { loadLocalHistory } from "./load-history.ts";

async function threadToRead() {
  const { database, runs, set, start, submit } = await temporaryThreads();
  const log = vi.fn();
  // The log is a spy because the loader reports most failed reads there and goes on with a
  // fallback. Without it a part that could not be read would look the same as a part that was
  // empty.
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
    runs,
    set,
    submit: (prompt: string, more: Partial<RunIntent> = {}) => submit(threadId, { prompt, ...more }),
    /** A prompt that the application writes. */
    goalTurn: (prompt: string) =>
      database.transaction(() => runs.insertAutomation(randomUUID(), threadId, { prompt }, { kind: "goal-turn" })).run,
    /** What the next run is told. */
    async history() {
      // The result is null only when fewer runs are left than `minReplay` asks for. None is given
      // here, so the limit is 0 and even an empty thread yields a history.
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
  // The failed read ends in earlierAttachments, which logs the error and returns an empty list.
  // The prompt itself does not depend on its files and stays.
  expect(log).toHaveBeenCalledWith(expect.stringContaining("they are left out"), expect.any(Error));
});

test("a prompt that was stopped before anything came of it is no open request", async () => {
  const { firstRun, history, set } = await threadToRead();
  // A cancelled run counts as ended, so it is kept, but with `cutShort` set, as its status is not
  // "done". Nothing was answered, so the history puts a fixed note in the assistant's place.
  // Without that note "Go" would read as a request still to be met.
  set(firstRun, "cancelled");
  const undone = "(Stopped or never started; do nothing for it unless asked again.)";
  expect((await history()).map(({ role, text }) => [role, text])).toEqual([
    ["user", "Go"],
    ["assistant", undone],
  ]);
});

test("what the person forbade stays in sight over many turns of a goal, also when they told a run at work", async () => {
  const { database, firstRun, goalTurn, history, runs, set, submit } = await threadToRead();
  set(firstRun, "running");
  const told = submit("Never touch the public API", { queueIntent: "current_work" });
  // Status and parent are written straight into the row, which makes the second prompt a finished
  // child of the run at work. It then counts as something that the first run was told, as the last
  // expectation of this test shows.
  database.sqlite.prepare("UPDATE runs SET status = 'done', parent_run_id = ? WHERE id = ?").run(firstRun.id, told.id);
  set(firstRun, "done");
  // It was taken back before anybody worked on it.
  set(submit("Always ask me in French"), "cancelled");
  // Each of these prompts holds the word "always", as a standing wish of a person might, but the
  // application wrote them. Seventy turns also stay below the loader's cap of 200 runs, so the
  // first run is still among those fetched.
  for (let turn = 0; turn < 70; turn++) set(goalTurn("Go on, and always make sure that it works"), "done");
  // Only the lines that begin with a dash are compared, whatever else the message says. The wish
  // for French is missing because its run was cancelled, and the goal turns are missing because no
  // person asked for them.
  const pinned = (await history()).find(({ source }) => source === "thread-history-pinned");
  expect(pinned?.text.match(/^- .*/gm)).toEqual([
    `- (earliest excerpt) Go [runId=${firstRun.id}, entryKey=prompt:0]`,
    `- Never touch the public API [runId=${told.id}, entryKey=prompt:0]`,
  ]);
  // For a single run the same words come back as one text: its own prompt first, then what it was
  // told while at work, with an empty line between.
  expect(askedOfRun(database, runs.get(firstRun.id))).toBe("Go\n\nNever touch the public API");
});

test("what a review found is told after the work that it read, unless its fix tells it all", async () => {
  const { database, firstRun, history, runs, set, threadId } = await threadToRead();
  set(firstRun, "done");
  const task = { prompt: "Look", engineId: "codex:gpt", model: "gpt", botSlug: "code_reviewer" };
  // The review is a stage below the first run. Its own prompt, "Look", appears in none of the
  // expected histories; only what it found does.
  const review = runs.insertStage({ id: randomUUID(), threadId, parentRunId: firstRun.id, status: "running", ...task });
  set(review, "done");
  const artifacts = new RunArtifacts(database);
  artifacts.upsert(review.id, "code_review.result", { status: "findings", text: "### F1: Off by one  [MAJOR]" });
  const texts = async () => (await history()).map(({ text }) => text);
  expect(await texts()).toEqual(["Go", expect.stringContaining("F1: Off by one")]);
  // This fix lists finding 0, and the message stays although the result holds just one finding. A
  // list, even a complete one, does not count as a fix of everything.
  artifacts.upsert(review.id, "code_review.fix", { runId: "f", findings: [0] });
  expect(await texts()).toHaveLength(2);
  // The same key is written again, now without a list. That stands for a fix of the whole review,
  // so its findings are no longer told.
  artifacts.upsert(review.id, "code_review.fix", { runId: "f" });
  expect(await texts()).toEqual(["Go"]);
});

test("the next run reads what the person noted on its thread's wireframes, and what was answered", async () => {
  const { database, history, log, threadId } = await threadToRead();
  // The first run has not ended and nobody has noted anything yet, so there is nothing to tell.
  // Whatever the later expectation finds therefore comes from the notes alone.
  expect(await history()).toEqual([]);

  const wireframeId = randomUUID();
  database.sqlite
    .prepare("INSERT INTO wireframe_shares (id, thread_id, source, content_hash, created_at) VALUES (?, ?, '', '', '')")
    .run(wireframeId, threadId);
  const comments = new ThreadComments(database);
  const note = (body: string, place: object) =>
    comments.create({ threadId, submissionId: randomUUID(), body, authorName: "Ann", ...place }).comment;
  const spot = { wireframeId, viewportWidth: 800, viewportHeight: 600, capturedAt: "2026-03-01T12:00:00Z" };
  // Positions are fractions of the viewport and are told as rounded percentages: 0.125 is 12.5%
  // and becomes 13%, 0.5 becomes 50% and 1 becomes 100%. The element is optional, and without one
  // the line ends after the position.
  const pin = (x: number, element = {}) => ({ location: { kind: "wireframe", x, y: 0.5, ...spot, ...element } });
  const first = note("Make it red", pin(0.125, { selector: "#buy", text: 'Buy "now"' }));
  // Of these 3,000 characters the history keeps the first 2,000, with no mark where the text was
  // cut.
  const second = note("x".repeat(3_000), pin(1));
  // The reply is written after the second note but is told directly below the first, indented,
  // since replies follow their parent and not the time.
  const reply = note("Dark red", { parentCommentId: first.id });
  // This comment has no location and no parent, so it belongs to no wireframe and must not show up
  // below.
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

test("the next run reads what the person said to a page without asking for its revision, and so do those after it", async () => {
  const controller = await temporaryController();
  const { artifactFeedback, attachments, database, runs } = controller;
  const fields = [{ id: "hour", label: "The last hour", kind: "text" as const, proposed: "14:00" }];
  // The page proposes 14:00 for its field and the answer changes it to 12:45. The feedback names
  // both values, so that a reader can see what the person departed from.
  const { revision: revisionId, slug, threadId } = await publishedArtifact(controller, { feedback: { fields } });
  const answers = { hour: { state: "changed" as const, value: "12:45" } };
  const say = (intent: "comment" | "revise", note = "") => {
    const response = { answers, comments: [], note };
    artifactFeedback.submit(slug, { revisionId, submissionId: randomUUID(), intent, response }, { id: "", name: "" });
  };
  // A run that was just inserted has not ended. Its id serves as `beforeRunId`, which also takes
  // it out of its own history.
  const build = () => database.transaction(() => runs.insert(randomUUID(), threadId, { prompt: "Build it" })).run.id;
  const deps = { database, runs, attachments, bus: createSqliteRunBus(database), log: vi.fn() };
  const told = async (beforeRunId: string) => {
    const { prior, historyContext: context } = (await loadLocalHistory(deps, { threadId, beforeRunId }))!;
    return buildLocalHistory(prior, { context, visionCapable: false }).map(({ text }) => text);
  };

  say("comment");
  const said = expect.stringContaining("- The last hour: 12:45 (changed; previously 14:00).");
  const first = build();
  expect(await told(first)).toEqual(["Plan it", said]);
  for (const status of ["running", "done"] as const) runs.transition(first, status);
  // This one is a prompt of its own.
  say("revise", "Wider");
  // The first build has ended by now, so its prompt follows, and the feedback keeps its place
  // before it. The submission with "Wider" adds no message of feedback here.
  expect(await told(build())).toEqual(["Plan it", said, "Build it"]);
});
