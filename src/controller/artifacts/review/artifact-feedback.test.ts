/*
 * Runs feedback on a published artifact through a real controller in a temporary folder, from the
 * draft to the run that revises the artifact. reviewed() publishes an artifact with one number
 * question and returns short calls bound to its slug, revision and thread. The tests use these to
 * act as the person, then read back the review, the thread's comments and its runs. Some write to
 * the database directly, to set up states such as a run that was started but not noted.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { publishedArtifact } from "#test/published-artifact.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { Controller } from "../../facade/controller.ts";
import { ArtifactFeedback } from "./artifact-feedback.ts";
import { artifactSubmitBody } from "./requests.ts";

const person = { id: "me", name: "Ada" };
/**
 * The proposed 9 is what an answer is measured against: 12 counts as changed, even when it is sent
 * as confirmed.
 */
const feedback = { fields: [{ id: "size", label: "Size", kind: "number" as const, proposed: 9, unit: "px" }] };

/** An artifact with a question, and what the person can do to it. */
async function reviewed(title?: string) {
  const controller = await temporaryController();
  const { artifactFeedback, comments, runs } = controller;
  const { revision, slug, threadId } = await publishedArtifact(controller, { feedback, ...(title && { title }) });
  // The body goes through the request schema, which fills in the parts that a test leaves out.
  // Each call gets a new submission ID unless one is passed, so to send something twice a test has
  // to reuse the same body.
  const request = (response: object, intent = "revise", submissionId: string = randomUUID()) =>
    artifactSubmitBody.parse({ revisionId: revision, submissionId, response, intent });
  return {
    controller,
    slug,
    threadId,
    request,
    submit: (body: ReturnType<typeof request>) => artifactFeedback.submit(slug, body, person),
    saveDraft: (baseVersion: number, note: string) =>
      artifactFeedback.saveDraft(slug, {
        revisionId: revision,
        baseVersion,
        response: { answers: {}, comments: [], note },
      }),
    review: () => artifactFeedback.review(slug, null, person),
    comments: () => comments.list(threadId).map(({ body }) => body),
    /** Those after the one that published the artifact. */
    runs: () => runs.listForThread(threadId).slice(1),
  };
}

test("of two windows with one draft the later one does not overwrite what the other saved", async () => {
  const { review, saveDraft } = await reviewed();
  // With no draft stored yet, the base version is not compared, so even 7 is accepted and the
  // count starts at 1.
  expect(saveDraft(7, "one")).toEqual({ version: 1 });
  // The stored version is 1 by now, so a window that still builds on 0 is refused.
  expect(() => saveDraft(0, "other")).toThrow(
    expect.objectContaining({ status: 409, message: expect.stringMatching(/^This draft changed in another tab/) }),
  );
  expect(saveDraft(1, "two")).toEqual({ version: 2 });
  expect(review().draft).toMatchObject({ version: 2, response: { note: "two" } });
});

test("feedback that is sent twice makes one comment and one run, which revises the artifact", async () => {
  const { comments, request, review, runs, saveDraft, slug, submit } = await reviewed("Plan [new]");
  saveDraft(0, "Bigger");
  const asked = request({ answers: { size: { state: "confirmed", value: 12 } }, note: "Bigger" });
  const sent = submit(asked);
  expect(sent).toEqual({ id: asked.submissionId, status: "delivered", runId: expect.any(String) });
  // The second call finds the stored submission by its ID and returns the same run instead of
  // making another.
  expect(submit(asked)).toEqual(sent);
  // The same ID with another intent is different feedback, and so a conflict.
  expect(() => submit({ ...asked, intent: "comment" })).toThrow(expect.objectContaining({ status: 409 }));

  const { draft, revision, submissions } = review();
  // The title's square brackets are gone from the link text, where they would interfere with the
  // Markdown link.
  expect(comments()).toEqual([
    `Feedback on [Plan new · v1](/a/${slug}?revision=${revision.id})\n\n- Size: 12 px (changed; previously 9 px).\nBigger\n\nRequested an artifact revision.`,
  ]);
  expect(runs()).toMatchObject([{ id: sent.runId, mode: "planning", intent: { engineId: "codex:gpt-5.5" } }]);
  expect(runs()[0]!.intent.prompt).toContain(`Artifact: /a/${slug}\nReviewed revision: ${revision.id} (v1)\n`);
  // What was answered still holds when more is said.
  expect(draft).toEqual({
    version: 0,
    response: { answers: { size: { state: "changed", value: 12 } }, comments: [], note: "" },
  });
  expect(submissions).toMatchObject([{ id: asked.submissionId, author: "Ada", runStatus: "preparing" }]);
});

test("what a specialist made for the forum is revised where the person sees it, and is asked", async () => {
  const { controller, request, submit, threadId } = await reviewed();
  const { database, threads } = controller;
  // Giving the thread to a specialist takes it out of the list. The comment leaves it out, and the
  // request for a revision brings it in.
  database.sqlite.exec("UPDATE threads SET agent_slug = 'designer'; UPDATE runs SET bot_slug = 'designer'");
  submit(request({ note: "Bigger" }, "comment"));
  expect(threads.list()).toEqual([]);
  submit(request({ note: "Bigger" }));
  expect(threads.list()).toMatchObject([{ id: threadId }]);
});

test("a mere comment starts no run", async () => {
  const { comments, request, runs, submit } = await reviewed();
  const answers = { size: { state: "not-applicable" } };
  // The stored row has a run ID for a mere comment too, but the caller gets null because no such
  // run is started.
  expect(submit(request({ answers }, "comment"))).toMatchObject({ status: "delivered", runId: null });
  expect(comments()[0]).toContain("- Size: Not applicable.\n\nComment only.");
  expect(runs()).toEqual([]);
});

test.each([
  [{ note: " ", answers: { size: { state: "unanswered" } } }, "Add an answer or comment before sending feedback."],
  [{ answers: { size: { state: "changed", value: "big" } } }, "Invalid answer: Size"],
  [{ comments: Array(4).fill({ section: "", text: "x".repeat(8_000) }) }, /^This feedback is too long/],
])("feedback that can't be sent leaves nothing behind: %#", async (response, refusal) => {
  // The third case has 4 comments of 8,000 characters, 32,000 in all, which is over the limit of
  // 26,000 for the summary.
  const { comments, request, submit } = await reviewed();
  expect(() => submit(request(response))).toThrow(refusal);
  expect(comments()).toEqual([]);
});

test("a revision that was asked for while the application closed starts with the next one, once", async () => {
  const { controller, request, submit, threadId } = await reviewed();
  // Closing has begun but is not awaited yet, so the feedback can still be stored while runs are
  // already refused. That is why it stays pending instead of failing.
  const closed = controller.close();
  const { id, status } = submit(request({ note: "Bigger" }));
  expect(status).toBe("pending");
  await closed;

  const next = await Controller.open(controller.database.dataDir);
  try {
    expect(next.artifactFeedback.recoverPending()).toBe(1);
    // Killed after the run was accepted, and before that was noted.
    next.database.sqlite.prepare("UPDATE web_artifact_feedback SET status = 'pending' WHERE id = ?").run(id);
    // The request is taken up again, but it carries the run ID from before, so the accepted run is
    // found and no second one is made.
    expect(next.artifactFeedback.recoverPending()).toBe(1);
    expect(next.artifactFeedback.recoverPending()).toBe(0);
    // One run published the artifact, the other revises it.
    expect(next.runs.listForThread(threadId)).toHaveLength(2);
  } finally {
    await next.close();
  }
});

test("a revision that can't be started says why", async () => {
  const { controller, request, review, slug } = await reviewed();
  const startRun = () => {
    throw new Error("The disk is full.");
  };
  // All but the last three come from the real controller. isClosing has to return false, or the
  // error would leave the request pending instead of failed.
  const options = { ...controller, startRun, isClosing: () => false, changed() {} };
  const feedback = new ArtifactFeedback(options);
  expect(feedback.submit(slug, request({ note: "Bigger" }), person)).toMatchObject({ status: "failed" });
  expect(review().submissions).toMatchObject([{ error: "The disk is full." }]);
});

test("in an archived thread no revision can be asked for, and the feedback stays a draft", async () => {
  const { comments, controller, request, review, saveDraft, submit, threadId } = await reviewed();
  saveDraft(0, "Bigger");
  await controller.setThreadArchived(threadId, true, async () => {});
  // The refusal comes before anything is written, so the draft outlives it and there is no
  // comment.
  expect(() => submit(request({ note: "Bigger" }))).toThrow("This thread is archived. Restore it to continue.");
  expect([comments(), review().draft.response.note]).toEqual([[], "Bigger"]);
});

test("a revision is followed to the run that took its prompt in, and to the one that tries it again", async () => {
  const { controller, request, review, slug, submit } = await reviewed();
  const { database, runs, webArtifacts } = controller;
  const { id, runId } = submit(request({ note: "Bigger" }));
  const begun = runs.get(runId!);
  // Adds a run to the same thread with the intent of the first. `replaces` names the run that the
  // new one tries again.
  const next = (kind: "prompt" | "page-revision", replaces?: string) => {
    const purpose = { kind, ...(replaces && { replaces }) };
    return database.transaction(() => runs.insertAutomation(randomUUID(), begun.threadId, begun.intent, purpose)).run
      .id;
  };
  const atWork = next("prompt");
  // The requested run ends as done with the other run as its parent, which is how a prompt that
  // was taken in by a run at work looks. From here on the submission shows that run's status.
  database.sqlite.prepare("UPDATE runs SET status = 'done', parent_run_id = ? WHERE id = ?").run(atWork, runId);
  database.sqlite.prepare("UPDATE runs SET status = 'error' WHERE id = ?").run(atWork);
  expect(review().submissions).toMatchObject([{ runStatus: "error" }]);
  const again = next("page-revision", atWork);
  database.sqlite.prepare("UPDATE runs SET status = 'running' WHERE id = ?").run(again);
  expect(review().submissions).toMatchObject([{ runStatus: "streaming" }]);
  const files = [{ path: "index.html", content: "2", contentType: "text/html" }];
  // The run that publishes is not the one the submission was stored with. The new version is still
  // credited to the submission, through the chain of runs.
  await webArtifacts.replace({ slug, runId: again, files, feedback: { fields: [] } });
  expect(review().history[0]).toMatchObject({ version: 2, feedback_submission_id: id });
});
