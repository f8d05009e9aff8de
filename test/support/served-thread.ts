/*
 * Sets up the tool service of threads over a controller, starts a first run and returns what a
 * test needs to call tools as that run's agent. `startRun` brings a run to "running" and `agentOf`
 * gets its grant and builds the request functions. What the service publishes and logs is
 * collected in arrays. The service is started before the first grant is asked for and is closed
 * when the test finishes.
 */
import { randomUUID } from "node:crypto";
import { onTestFinished } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import type { Controller } from "../../src/controller/facade/controller.ts";
import { ThreadHistory } from "../../src/controller/storage/history/thread-history.ts";
import type { Run } from "../../src/controller/storage/runs/run.ts";
import { LocalWorkerControls } from "../../src/controller/storage/worker-controls.ts";
import { createSqliteRunBus } from "../../src/controller/streams/run-bus.ts";
import { PreviewCommands } from "../../src/controller/thread-mcp/preview/preview-commands.ts";
import { ThreadMcpService } from "../../src/controller/thread-mcp/thread-mcp.ts";
import { addProject } from "./projects.ts";
import { temporaryController } from "./temporary-controller.ts";
import { askAsRun } from "./thread-socket.ts";

type Given = Partial<ConstructorParameters<typeof ThreadMcpService>[0]> & {
  controller?: Controller;
  /** A project's folder, of which the thread works on a copy. Without one it works in a folder that is not there. */
  folder?: string;
};

/** The tools of threads over a controller whose one thread has a run at work. */
export async function servedThread({ controller: given, folder, ...options }: Given = {}) {
  // A controller passed in is used as it is, so a test can serve one that it has already prepared.
  const controller = given ?? (await temporaryController());
  const { attachments, database, projects, runs, threads } = controller;
  const published: [string, TarnEvent][] = [];
  const log: string[] = [];
  const service = new ThreadMcpService({
    controller,
    history: new ThreadHistory({ database, attachments, transcript: async () => INITIAL_STATE, log: () => {} }),
    workerControls: new LocalWorkerControls(database),
    previewCommands: new PreviewCommands({ bus: createSqliteRunBus(database), media: controller.runMedia }),
    changed: () => {},
    // Events are kept with their run's id, in the order in which they were published.
    publish: async (runId, event) => published.push([runId, event]),
    scriptsDir: "/app",
    log: (message) => log.push(message),
    ...options,
  });
  service.start();
  onTestFinished(() => service.close());
  // The folder decides two things that belong together: the project here, and in `startRun`
  // whether the run's place is "sandbox" or "directory".
  const project = folder
    ? await addProject(database, folder)
    : projects.upsert({ root: "/shop", source: "folder", remoteHost: null }, { dev: 1n, ino: 1n });
  // Each call starts another thread with an id of its own. The run goes through "preparing" to
  // "running", and the run returned is the one after the last step.
  const startRun = () => {
    const place = folder ? "sandbox" : "directory";
    const start = { threadId: randomUUID(), projectId: project.id, intent: { prompt: "Add hats" }, place } as const;
    const { firstRun } = threads.start(start);
    runs.transition(firstRun.id, "preparing");
    return runs.transition(firstRun.id, "running");
  };
  /** What a run can send: it gets the answer's body, or the status and the sentence of a refusal. */
  const agentOf = async (run: Run) => {
    // The grant is taken as present, so `agentOf` is for runs that can get one, such as those from
    // `startRun`.
    const { serverUrl, token } = (await service.grant(run.id))!;
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    // The run id goes into the query apart from the token, so a test can send one run's token with
    // another run's id and see the answer.
    const send = async (path: string, init: Parameters<typeof askAsRun>[2] = {}, runId = run.id) => {
      const url = new URL(path, "http://localhost");
      url.searchParams.set("queryId", runId);
      // `init` comes last: headers given there replace the token and the content type together,
      // they are not added to them.
      const response = await askAsRun(serverUrl, url, { headers, ...init });
      const body = (await response.json()) as Record<string, unknown>;
      return response.ok ? body : [response.status, body["message"]];
    };
    // A body is sent even when none is given, as an empty JSON object.
    const post = (path: string, body: object = {}) => send(path, { method: "POST", body: JSON.stringify(body) });
    return {
      run,
      serverUrl,
      token,
      send,
      /** Calls the route of a tool. */
      call: (name: string, body?: object) => post(`/api/thread-mcp/${name}`, body),
    };
  };
  return { controller, project, service, startRun, agentOf, published, log, ...(await agentOf(startRun())) };
}
