/*
 * Posts comments that mention a model to `LocalConsultations` and checks the reply that is stored
 * below each of them. `commentedThread` sets up a thread with a first run, a scripted engine and a
 * stubbed `prepare` that records what the model would be given. Tests send through `comment` and
 * read back through `reply`, polling where the answer may still be under way. The last test also
 * closes the consultations and builds a second instance over the same database, as a restart
 * would.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import type { LocalThreadComment } from "#ipc/comments.ts";
import { localThreadCommentSchema } from "#ipc/comments.ts";
import { addProject } from "#test/projects.ts";
import { scriptedModels } from "#test/run-side.ts";
import type { EngineStep } from "#test/scripted-engine.ts";
import { scriptedEngines } from "#test/scripted-engine.ts";
import { stageEngineFor } from "#test/stage-engine.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { working } from "#test/temporary-run-side.ts";
import { withStoredScreenshot } from "../../storage/comments/comment-screenshots.ts";
import { createSqliteRunBus } from "../../streams/run-bus.ts";
import type { AskingCommentInput } from "./consultations.ts";
import { CONSULTATION_LABEL, LocalConsultations } from "./consultations.ts";

const engineId = "api:openai/gpt-5.2";
const gpt = { engineId, handle: "gpt-5-2" };

/** A thread in which models answer comments as their steps say. */
async function commentedThread(steps: EngineStep[]) {
  const controller = await temporaryController();
  const { database, runs } = controller;
  const bus = createSqliteRunBus(database);
  const { host: engine } = await scriptedEngines();
  const folder = await temporaryFolder();
  const project = await addProject(database, folder);
  const threadId = randomUUID();
  const start = { threadId, projectId: project.id, place: "directory", intent: { prompt: "Sell hats" } };
  const { firstRun } = await controller.startThread(start);
  const prompts: string[] = [];
  const files: unknown[] = [];
  const tools: (readonly string[] | undefined)[] = [];
  const releaseThreadMcp = vi.fn();
  const log = vi.fn();
  // A function rather than one instance, so that a test can build another over the same database,
  // bus and engine. Each instance is closed when the test finishes.
  const build = () => {
    const consultations = new LocalConsultations({
      controller,
      runs,
      bus,
      stages: stageEngineFor({ label: CONSULTATION_LABEL, database, runs, bus, engine, log }),
      places: {
        ensure: async () => ({ place: "directory", path: folder, cwd: folder, shellAccess: "workspace" }),
        target: async (place) => ({ target: place as never }),
      },
      models: {
        ...scriptedModels,
        async prepare({ attachments, intent, threadMcp }) {
          // The three lists grow in the same call, so one index means the same consultation in
          // each of them: `files[1]` came with `prompts[1]`.
          files.push(attachments);
          prompts.push(intent.prompt);
          tools.push(threadMcp?.tools);
          // The steps come from the setup and not from the prompt, so all consultations of a test
          // play the same script.
          return { payload: { engineId, steps }, model: "gpt", mode: "asking", workers: [] };
        },
      },
      appsOf: async () => null,
      assertEngine() {},
      background: { track: () => {} },
      // Two tools are granted here so that a test can see one of them withheld: the recap tool
      // must be gone by the time `prepare` is called.
      threadMcp: async () => ({
        serverUrl: "http://127.0.0.1:1",
        token: "made-up",
        scriptsDir: "/none",
        tools: ["history_search", "save_thread_recap"],
      }),
      releaseThreadMcp,
      sandboxIdle() {},
      installationId: database.installationId,
      log,
    });
    onTestFinished(() => consultations.close());
    return consultations;
  };
  const consultations = build();
  // Each call is a new submission unless `more`, spread last, brings its own `submissionId`.
  // Reusing one is how a repeated post is played.
  const comment = (body: string, more: Partial<AskingCommentInput> = {}) =>
    consultations.comment({ threadId, submissionId: randomUUID(), authorName: "Ada", body, ...more });
  // Looks up the reply by the comment that asked, and passes it through the IPC schema, so a
  // stored reply of the wrong shape fails the test as well. The result is a pair of status and
  // text.
  const reply = (asked: LocalThreadComment) => {
    const found = controller.consultationReplies.consultationFor(threadId, asked.id)!;
    const { modelConsultation } = localThreadCommentSchema.parse(found).metadata;
    return [(modelConsultation as { status: string }).status, found.body];
  };
  return {
    controller,
    consultations,
    build,
    comment,
    reply,
    prompts,
    files,
    tools,
    releaseThreadMcp,
    firstRun,
    threadId,
  };
}

test("a model that a comment mentions answers below it, once", async () => {
  const thread = await commentedThread([working, { done: " Use wool. " }]);
  const { comment, firstRun, prompts, releaseThreadMcp, reply, tools } = thread;
  const quoted = { kind: "message", capturedAt: "2026-03-01T12:00:00Z", runId: firstRun.id, role: "prompt" } as const;
  // The offsets count into the first prompt, "Sell hats": "hats" begins at 5, and 9 is the
  // position just after its last letter.
  const location = { ...quoted, selectedText: "hats", startOffset: 5, endOffset: 9 };
  const submission = { submissionId: randomUUID(), mentionedModel: gpt, location };
  const first = await comment("@gpt-5-2 which?", submission);
  expect(first.consultation).toMatchObject({ authorName: "gpt-5.2", metadata: { parentCommentId: first.comment.id } });
  const again = await comment("@gpt-5-2 which?", submission);
  // The repeated submission gets the stored comment and consultation back instead of new ones. The
  // single prompt counted below shows that the model was not asked a second time either.
  expect([again.created, again.consultation!.id]).toEqual([false, first.consultation!.id]);
  await vi.waitFor(() => expect(reply(first.comment)).toEqual(["answered", "Use wool."]));
  // It may read the thread, and change nothing of it.
  expect(tools).toEqual([["history_search"]]);
  // The access is released under the consultation's id, which is therefore also the id of its run.
  expect(releaseThreadMcp).toHaveBeenCalledExactlyOnceWith(first.consultation!.id);
  expect(prompts).toHaveLength(1);
  expect(prompts[0]).toContain(`passage of the prompt of turn 1 (run ${firstRun.id}; that turn was still running`);
  expect(prompts[0]).toContain("\n> hats\n\nComment to answer:\n@gpt-5-2 which?");

  // The parent is now the model's own reply. The prompt must still go back to the comment that
  // opened the chain, and show the model its earlier answer as its own.
  const followup = await comment("@gpt-5-2 why?", { parentCommentId: first.consultation!.id, mentionedModel: gpt });
  await vi.waitFor(() => expect(reply(followup.comment)[0]).toBe("answered"));
  expect(prompts[1]).toContain("Comment chain started with:\n@gpt-5-2 which?");
  expect(prompts[1]).toContain("Earlier replies:\n- You answered: Use wool.\n");
});

test("a consultant is told which code or element a comment is about, and sees its picture", async () => {
  const { comment, controller, prompts, files, reply, threadId } = await commentedThread([{ done: "Wool." }]);
  const capturedAt = "2026-03-01T12:00:00Z";
  const ask = async (location: AskingCommentInput["location"]) => {
    const asked = await comment("@gpt-5-2 why?", { mentionedModel: gpt, location });
    // Waiting for each answer before the next question keeps the order of `prompts` and `files`
    // fixed.
    await vi.waitFor(() => expect(reply(asked.comment)[0]).toBe("answered"));
  };
  const code = { kind: "code", capturedAt, repoId: threadId, revision: "", file: "shop.js" } as const;
  await ask({ ...code, selectedText: "sell(hat)", nearbyText: "if (paid)\nsell(hat)" });
  expect(prompts[0]).toContain(
    "this code of shop.js:\n> sell(hat)\n\nThe lines around it:\n> if (paid)\n> sell(hat)\n\nComment",
  );
  const screenshot = "data:image/jpeg;base64,/9gA";
  const element = { kind: "preview", capturedAt, url: "http://localhost:3000/cart", selector: "#buy" } as const;
  // The picture is stored first, and the comment carries the location that comes back. The model
  // must still receive the same data URL as an attachment, while the code comment before it brings
  // an empty list.
  await ask(await withStoredScreenshot(controller.database, threadId, { ...element, text: "Buy", screenshot }));
  expect(prompts[1]).toContain("page http://localhost:3000/cart with the selector #buy and this text:\n> Buy\n");
  expect(files).toEqual([[], [expect.objectContaining({ mediaType: "image/jpeg", url: screenshot })]]);
});

test("who cannot be asked is refused, and nothing is stored", async () => {
  const { comment, controller, threadId } = await commentedThread([]);
  // "Hello" names nobody, so the first and third mentions do not match their text. The second has
  // the same text but gets another message, so an unknown engine is noticed before the missing
  // handle.
  const refused = [
    [{ mentionedModel: gpt }, "Choose the model again before posting this comment."],
    [{ mentionedModel: { ...gpt, engineId: "nobody" } }, "That model is no longer available. Choose another model."],
    [{ mentionedBot: { slug: "writer" } }, "Choose the specialist again before posting this comment."],
  ] as const;
  for (const [mention, message] of refused) await expect(comment("Hello", mention)).rejects.toThrow(message);
  await expect(comment("@writer hello", { mentionedBot: { slug: "writer" } })).rejects.toThrow("Send a prompt first.");
  // Archiving comes last because it holds for the rest of the test. The earlier refusals are thus
  // seen on an open thread.
  controller.threads.setArchived(threadId, true);
  await expect(comment("@gpt-5-2 why?", { mentionedModel: gpt })).rejects.toThrow("This thread is archived.");
  expect(controller.comments.list(threadId)).toEqual([]);
});

// Blank words count as no answer, so a run that reports done still ends as an error. The first two
// cases share a general text, while the last two pass on the engine's own message.
test.each([
  ["says nothing", [{ done: " " }], "error", "This model could not answer the comment. Mention it again to retry."],
  ["leaves without a word", [], "error", "This model could not answer the comment. Mention it again to retry."],
  ["fails", [{ fail: "Too many questions." }], "error", "Too many questions."],
  ["gives up", [{ giveUp: "No credit." }], "error", "No credit."],
] as [string, EngineStep[], string, string][])("a model that %s leaves a reason", async (_, steps, status, body) => {
  const { comment, controller, reply } = await commentedThread(steps);
  const asked = await comment("@gpt-5-2 which?", { mentionedModel: gpt });
  await vi.waitFor(() => expect(reply(asked.comment)).toEqual([status, body]));
  // This needs a wait of its own: `AsideRuns` reports an end just before it stores it, so the
  // reply can be final while the run is not.
  await vi.waitFor(() => expect(controller.runs.get(asked.consultation!.id).status).toBe(status));
});

test("a stop, a quit and a crash each end a reply", async () => {
  const { build, comment, consultations, controller, reply } = await commentedThread([working, { hang: true }]);
  const ask = async () => {
    const { comment: asked, consultation } = await comment("@gpt-5-2 which?", { mentionedModel: gpt });
    // Both stops below are meant to hit an answer under way, so each question waits until its run
    // is running. The `hang` step keeps it from finishing by itself.
    await vi.waitFor(() => expect(controller.runs.get(consultation!.id).status).toBe("running"));
    return { asked, id: consultation!.id };
  };
  const [stopped, quit] = [await ask(), await ask()];
  // Only the first answer is stopped. The second has to stay live until `close`, which leaves a
  // different status and text.
  await consultations.asides.cancel(stopped.id);
  await vi.waitFor(() => expect(reply(stopped.asked)).toEqual(["cancelled", "This model consultation was cancelled."]));
  await consultations.close();
  const interrupted = ["error", "Tarnwick closed before the model answered. Mention it again to retry."];
  // No polling here: `close` waits for the answers it interrupts, so the reply must be final once
  // it returns.
  expect(reply(quit.asked)).toEqual(interrupted);
  // A comment made after closing is still accepted, but its reply fails at once, with a text that
  // differs from that of an interrupted answer.
  const late = await comment("@gpt-5-2 which?", { mentionedModel: gpt });
  expect(reply(late.comment)).toEqual(["error", "Tarnwick is closing. Mention the model again after it restarts."]);

  // As a crash leaves it: the reply waits for a run that has ended, or that never was.
  const lost = await comment("Which?");
  // No run is ever stored under this id. The reply is inserted directly, so no instance holds a
  // live answer that could end it.
  const id = randomUUID();
  const { threadId } = lost.comment;
  const consultation = { runId: id, threadId, triggerCommentId: lost.comment.id, parentCommentId: lost.comment.id };
  controller.consultationReplies.insertConsultation({ ...consultation, engineId, handle: "gpt", label: "GPT" });
  // A fresh instance knows nothing of the lost reply but what the database holds, and `recover`
  // must end it with the same text as a quit.
  await build().recover();
  expect(reply(lost.comment)).toEqual(interrupted);
});
