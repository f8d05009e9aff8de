/*
 * Starts the execution side on a temporary controller and checks what it takes up at its start,
 * how it serves runs, and how it closes. The tests about a crash first put runs, threads and files
 * into the state they need, and only then call `start`, so that what follows can only come from
 * starting. Others start first and then hand in work. Runs are worked on in the background, so
 * results are mostly awaited with `vi.waitFor`, and a check without it relies on something awaited
 * before.
 */
import { randomUUID } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { Port } from "#platform/types.ts";
import { SCRIPTED_ENGINE } from "#test/conversation.ts";
import { addProject } from "#test/projects.ts";
import type { Script } from "#test/run-side.ts";
import { scriptedModels } from "#test/run-side.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { worksOn } from "#test/temporary-run-side.ts";
import { askAsRun } from "#test/thread-socket.ts";
import { addPullRequest, watchedGithub } from "#test/watched-github.ts";
import type { ExecutionOptions } from "./options.ts";
import { startExecution } from "./start.ts";

/**
 * Gives a controller with one project, and execution that is not started until the test calls
 * `start`. Passing `undefined` for the first parameter keeps the scripted engine.
 */
async function withProject(
  engineDir = SCRIPTED_ENGINE.TARN_LOCAL_ENGINE_DIR,
  more: Pick<ExecutionOptions, "env" | "githubUrl"> = { env: {} },
) {
  const log = vi.fn();
  const controller = await temporaryController({ log });
  const project = await addProject(controller.database, await temporaryFolder());
  // `env` is merged again after the spread, as a test's own `env` would otherwise replace the
  // whole object and lose the Docker path. That path does not exist, so a run that needs a
  // container fails.
  const options: ExecutionOptions = {
    log,
    ...more,
    env: { TARN_DOCKER_BIN: "/nowhere", ...more.env },
    engineDir,
    repoRoot: null,
    capturePlaywrightDir: null,
    models: scriptedModels,
  };
  // The script travels as the prompt's JSON: `startThread([])` sends `[[]]`, and `startThread([{
  // done: "Never." }])` sends `[[{"done":"Never."}]]`.
  const startThread = async (...script: Script) => {
    const intent = { prompt: JSON.stringify(script) };
    const place = "directory";
    const { firstRun } = await controller.startThread({ threadId: randomUUID(), projectId: project.id, place, intent });
    return firstRun;
  };
  return { controller, log, startThread, start: () => startExecution(controller, options) };
}

test.each(["goes well", "fails"])(
  "prompts that a crash left behind run, but none in an archived thread, also when stopping one %s",
  async (how) => {
    const { controller, log, start, startThread } = await withProject();
    const { runs, threads } = controller;
    /** A prompt that a run took into its turn just before it ended. Its model never saw it. */
    const strand = async () => {
      // Nothing is started yet, so no engine takes this run; the test moves it through its states
      // by hand.
      const { id, threadId } = await startThread([]);
      runs.transition(id, "running");
      const intent = { prompt: JSON.stringify([[{ done: "On its own." }]]), queueIntent: "current_work" };
      const { run } = await controller.submitRun({ runId: randomUUID(), threadId, intent });
      // The claim has to come before the first run ends, and has to succeed: otherwise this would
      // be an ordinary queued prompt, not one that got stranded.
      expect(runs.claimCurrentWork(id, run.id, false)).toBe(true);
      runs.transition(id, "done");
      return run;
    };
    const [kept, archived] = [await strand(), await strand()];
    threads.setArchived(archived.threadId, true);
    // Only the first call fails. The prompt in the other thread must still run.
    if (how === "fails") vi.spyOn(controller, "setThreadArchived").mockRejectedValueOnce(new Error("Stuck."));

    start();
    await vi.waitFor(() => expect(runs.get(kept.id).status).toBe("done"));
    // Neither check waits by itself: once the kept prompt is done, the archived one must already
    // be dealt with. Its dispatch key is still null, so it was cancelled without ever being
    // claimed for an engine.
    if (how === "fails") expect(log).toHaveBeenCalledWith("Background execution work failed.", new Error("Stuck."));
    else expect(runs.get(archived.id)).toMatchObject({ status: "cancelled", engineDispatchKey: null });
  },
);

test("pull requests are followed from the start on", async () => {
  const github = await watchedGithub();
  const programs = await temporaryFolder();
  // Stands in for the GitHub program and prints the token that the request below must carry.
  // `PATH` holds only this folder, which is enough because `echo` is built into the shell.
  await writeFile(join(programs, "gh"), "#!/bin/sh\necho made-up\n", { mode: 0o755 });
  const { controller, start, startThread } = await withProject(undefined, {
    env: { PATH: programs },
    githubUrl: github.url,
  });
  const { id, threadId } = await startThread([]);
  // Ended by hand, so that the start finds no prompt to run here.
  controller.runs.transition(id, "cancelled");
  // Only work in a copy leads to pull requests.
  controller.database.sqlite.exec("UPDATE threads SET place = 'sandbox'");
  addPullRequest(controller.delivery, threadId);
  // Set before the start, so the stored pull request can become merged only by asking the server.
  github.pull.state = "MERGED";
  start();
  await vi.waitFor(() => expect(controller.delivery.pullRequests(threadId)).toMatchObject([{ status: "merged" }]));
  expect(github.requests).toMatchObject([{ path: "/graphql", token: "made-up" }]);
});

test("a thread made ahead of its first prompt gets its copy, though a crash came before", async () => {
  const { controller, start } = await withProject();
  const { id: projectId } = controller.projects.list()[0]!;
  const [threadId, archived] = [randomUUID(), randomUUID()];
  // Both threads exist without any run, so no prompt can be what leads to the copy.
  for (const id of [threadId, archived])
    controller.threads.createStarter({ threadId: id, projectId, title: "Shop", kind: "template" });
  controller.threads.setArchived(archived, true);
  start();
  await vi.waitFor(() => expect(controller.workspaces.forThread(threadId)?.status).toBe("prepared"));
  expect(controller.workspaces.forThread(archived)).toBeNull();
});

test("an answered run keeps its edits of local files, and the next one gets what the person changed", async () => {
  const { controller, start } = await withProject();
  const { runs } = controller;
  const { id: projectId, grant } = controller.projects.list()[0]!;
  // The value tells whose file is read later: `theirs` is copied first, `edited` is then written
  // in the copy, and `changed` in the project.
  await writeFile(join(grant.hostPath, ".env"), "KEY=theirs");
  const intent = { prompt: "[]" };
  const { firstRun } = await controller.startThread({ threadId: randomUUID(), projectId, intent });
  const { id, threadId } = firstRun;
  const { hostPath } = await controller.prepareWorkspace(threadId);
  const copied = join(hostPath, ".env");
  await writeFile(copied, "KEY=edited");
  await writeFile(join(grant.hostPath, ".env"), "KEY=changed");
  runs.transition(id, "running");
  // The stored answer makes this a run that goes on rather than one that begins, which is why its
  // copy must not be refreshed from the project.
  runs.saveSuspendCheckpoint(id, { ask: { token: "q" }, answer: "Yes" });

  const { readiness, threadRuns } = start();
  // Docker cannot be found here, so readiness is made to name no obstacle; the kick then has the
  // coordinator look at the thread again.
  vi.spyOn(readiness, "whyNotNow").mockResolvedValue(null);
  threadRuns.coordinator.kick(threadId);
  // Both fail for want of Docker, but only once they have their copy.
  await vi.waitFor(() => expect(runs.get(id).status).toBe("error"));
  expect(await readFile(copied, "utf8")).toBe("KEY=edited");
  const { run } = await controller.submitRun({ runId: randomUUID(), threadId, intent });
  await vi.waitFor(() => expect(runs.get(run.id).status).toBe("error"));
  expect(await readFile(copied, "utf8")).toBe("KEY=changed");
});

test("without the engine's program a run says how to get it", async () => {
  // An empty folder takes the place of the engine's, so the script is never played.
  const { controller, start, startThread } = await withProject(await temporaryFolder());
  start();
  const { id } = await startThread([{ done: "Never." }]);
  const errorMessage = "The local engine is not built. Run `npm run build`, then check again.";
  await vi.waitFor(() => expect(controller.runs.get(id)).toMatchObject({ status: "error", errorMessage }));
});

test("an agent that makes its apps file the project's does not wait for the images", async () => {
  const { controller, start } = await withProject();
  const { agentTools, bus, engine, runtime } = start();
  vi.spyOn(runtime.projectImages, "hasImages").mockResolvedValue(true);
  // This promise never settles. If the promotion waited for the images, the second `promote` would
  // hang and the test would time out.
  const prebuild = vi.spyOn(runtime.projectImages, "prebuild").mockReturnValue(new Promise(() => {}));
  const { environmentConfigs, runs, threads } = controller;
  const { id: projectId } = controller.projects.list()[0]!;
  const intent = { prompt: "Add hats" };
  const { id, threadId } = threads.start({ threadId: randomUUID(), projectId, intent, place: "sandbox" }).firstRun;
  for (const status of ["preparing", "running"] as const) runs.transition(id, status);
  const copy = await controller.prepareWorkspace(threadId);
  environmentConfigs.save(projectId, copy.id, null, "tools: [jq]");

  const { serverUrl, token } = (await agentTools.threadMcp.grant(id))!;
  const promote = async () => {
    const response = await askAsRun(serverUrl, `/api/thread-mcp/environment-config-promote?queryId=${id}`, {
      method: "POST",
      headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
      body: JSON.stringify({ repo: ".", confirmed: true }),
    });
    return (await response.json()) as {
      question: { prompt: string; questions: [{ question: string; options: [{ label: string }] }] };
    };
  };
  // The first call only returns the question. The second, made once that is answered, does the
  // promotion.
  const { question } = await promote();
  await bus.publish(id, { kind: "question.ask", data: { ...question, token: "q" } });
  // The engine has the answer before it tells of it.
  vi.spyOn(engine, "answered").mockReturnValue({ decision: "answer", text: question.questions[0].options[0].label });
  expect(await promote()).toMatchObject({ promoted: true, baseRebuild: [{ action: "building" }] });
  expect(prebuild).toHaveBeenCalledWith(projectId);
});

test("a step of the close that fails is told, and the others are done", async () => {
  const { controller, start, startThread } = await withProject();
  const execution = start();
  await startThread(...worksOn);
  expect(() => execution.prepareBackupShutdown()).toThrow(/^Wait for runs and environment preparation to finish/);

  const port = { post: vi.fn(), start: vi.fn(), close: vi.fn(), onMessage: vi.fn(), onClose: vi.fn() } satisfies Port;
  execution.openStream(port, { kind: "directory" });
  const { coordinator } = execution.threadRuns;
  // Bound before the spy replaces the method; otherwise the mock would call itself without end.
  const close = coordinator.close.bind(coordinator);
  vi.spyOn(coordinator, "close").mockImplementation(async (mode) => {
    await close(mode);
    throw new Error("Stuck.");
  });
  const stop = vi.spyOn(execution.engine, "stop");
  // The real close has finished before the error is thrown. `close` resolves and lists the failure
  // instead of rejecting.
  expect(await controller.close()).toEqual({ failures: [{ name: "execution", reason: new Error("Stuck.") }] });
  expect(stop).toHaveBeenCalled();
  expect(port.close).toHaveBeenCalledOnce();

  expect(() => execution.assertOpen()).toThrow("Tarnwick is closing.");
  execution.openStream(port, { kind: "directory" });
  const closing = { type: "error", kind: "transient", message: "The local controller is closing." };
  expect(port.post).toHaveBeenLastCalledWith(closing);
  // One close came from the shutdown, the second from the stream that was refused after it.
  expect(port.close).toHaveBeenCalledTimes(2);
});
