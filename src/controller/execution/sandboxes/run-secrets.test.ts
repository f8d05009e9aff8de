/*
 * Drives runs that ask for a secret through the controller's requests, from the pending question
 * to the stored ciphertext. A scripted run writes its question and hangs, and the test then plays
 * the person: it opens the form, tries a plain answer, saves, and reads back what was stored. A
 * second run asks for an app that the project's apps file lacks.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Conversation, startScriptedController } from "#test/conversation.ts";
import type { Script } from "#test/run-side.ts";

/**
 * The hang keeps the run alive with its question pending. The token is the app's own name, so
 * later requests name the question by "web" or "gone".
 */
const ask = (app: string): Script => {
  const data = { token: app, prompt: "Which key?", sandboxSecret: { app, name: "API_KEY" } };
  return [[{ write: { kind: "question.ask", data } }, { hang: true }]];
};
const NOT_PENDING = "This secret request is no longer pending. Refresh the thread.";

test("a run that asks for a secret gets a receipt, and the person's value stays sealed", async () => {
  const { controller, dataDir, projectId } = await startScriptedController();
  writeFileSync(join(dataDir, "../project/apps.yml"), "apps: {web: {secrets: [API_KEY]}}");
  const conversation = new Conversation(controller);
  const runId = await conversation.start(projectId, ask("web"));
  await expect.poll(() => conversation.events(runId).at(-1)?.kind).toBe("question.ask");

  const question = { runId, token: "web" };
  expect(await controller.request("sandboxSecretContext", question)).toEqual({
    projectRepoCount: 1,
    repos: [{ repoId: ".", displayName: "project" }],
    canSaveForProject: true,
  });
  const typed = { token: "web", decision: "answer", text: "hunter2" };
  // The refused answer leaves the question pending, or the save below would fail.
  await expect(controller.request("answerRun", { runId, answer: typed })).rejects.toThrow("Use the secure secret form");
  const form = { ...question, scope: "project", ciphertext: "c2VhbGVk" };
  const { answer } = await controller.request<{ answer: string }>("saveRunSandboxSecret", form);
  expect(answer).toMatch(/^API_KEY saved to the web sandbox environment\. It is saved for this project/);
  // The first save answered the question, so the same form finds nothing pending.
  await expect(controller.request("saveRunSandboxSecret", form)).rejects.toThrow(NOT_PENDING);
  const saved = { scope: "project", repo: ".", app: "web", name: "API_KEY" };
  const sealed = (secret?: object) =>
    controller.request("getSandboxSecretCiphertexts", { projectId, threadId: null, ...(secret && { secret }) });
  expect(await sealed()).toEqual([{ ...saved, ciphertext: "c2VhbGVk" }]);
  expect(await sealed(saved)).toHaveLength(1);
  // The app is part of what must match: null does not stand for any app.
  expect(await sealed({ ...saved, app: null })).toEqual([]);

  const other = new Conversation(controller);
  // Still pending, yet refused, since apps.yml declares only web.
  const lost = { runId: await other.start(projectId, ask("gone")), token: "gone" };
  await expect.poll(() => other.events(lost.runId).at(-1)?.kind).toBe("question.ask");
  await expect(controller.request("sandboxSecretContext", lost)).rejects.toThrow(
    "The requested app is no longer configured in this sandbox.",
  );
});
