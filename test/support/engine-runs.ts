/*
 * Runs the bundled engine program under a real engine host against a scripted model server, and
 * lets a test follow what it tells. The engine is bundled once and shared, while the host and
 * folders are made for each call of engineRuns. Starting a run sets its environment, fills up a
 * payload and returns a reader bound to that run and generation. A paused run goes on by starting
 * the same run id with a higher generation and the resume input made from its checkpoint.
 */
import { randomUUID } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { z } from "zod";
import { providerAccountEnvironment } from "#lib/agent-engines/account-environment.ts";
import type { runPayloadSchema } from "#lib/agent-engines/run-payload.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { TarnEvent, TarnEventData, TarnEventKind } from "#shared/events/tarn-event.ts";
import { bundleEngine } from "../../scripts/bundle-engine.ts";
import { resumeInput } from "../../src/controller/execution/coordinator/resume.ts";
import type { SuspendCheckpoint } from "../../src/controller/storage/runs/engine-progress.ts";
import type { ModelServer } from "./model-server.ts";
import { readFrames, scriptedEngines } from "./scripted-engine.ts";
import { temporaryFolder } from "./temporary-folder.ts";

/**
 * The schema's input side, so fields that the schema fills in by default may be left out.
 */
type Payload = z.input<typeof runPayloadSchema>;

export type EngineRunStart = {
  input?: Partial<Payload["input"]>;
  payload?: Partial<Omit<Payload, "input">>;
  environment?: Record<string, string>;
  /** Goes on with a run that paused. */
  runId?: string;
  generation?: number;
  /** The run's tools wait for it. */
  holdTools?: Promise<unknown>;
};

/**
 * Holds the promise and not the folder, so callers that come while the build still runs share it.
 * A failed build is kept as well, and later callers get the same rejection.
 */
let built: Promise<string> | undefined;

/** The folder of the engine program, built for the tests of one file. */
export function builtEngine(): Promise<string> {
  built ??= (async () => {
    const folder = await mkdtemp(join(tmpdir(), "tarnwick-engine-"));
    // Exit listeners can only do synchronous work, hence rmSync. It is registered before bundling,
    // so the folder also goes when the bundling fails.
    process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
    await bundleEngine(folder);
    return folder;
  })();
  return built;
}

/** The real engine program under the real host, for the running test. Its runs work in a folder of their own. */
export async function engineRuns(model: ModelServer) {
  const { host, runsDir } = await scriptedEngines({ engineDir: await builtEngine() });
  const folder = await temporaryFolder();
  const localAiFile = join(await temporaryFolder(), "local-ai.json");
  await writeFile(localAiFile, JSON.stringify({ baseUrl: `${model.url}/v1` }));

  return {
    host,
    folder,
    /** Starts a run, on the scripted model unless the payload says otherwise. */
    async start({ input, payload, environment, runId = randomUUID(), generation = 1, holdTools }: EngineRunStart = {}) {
      // The environment is set before the start, under the same run id. What the test passes comes
      // last and wins over the account's variables, the path and the local model file.
      host.setRunEnvironment(runId, {
        ...providerAccountEnvironment("api", process.env),
        PATH: process.env["PATH"] ?? "",
        TARN_DESKTOP_LOCAL_AI_FILE: localAiFile,
        ...environment,
      });
      // The payload replaces whole top-level fields, but input is merged field by field after it.
      // Passing only a prompt, for instance, keeps the scripted model and the workspace folder.
      const whole: Omit<Payload, "answerPath"> = {
        engineId: `${LOCAL_MODEL_ENGINE_PREFIX}scripted`,
        fork: { local: true },
        suspendOnAsk: true,
        modelRow: { provider: "custom-openai", modelId: "scripted", contextWindow: 131_072 },
        credential: { kind: "desktop-local", provider: "custom-openai", label: "Ollama" },
        ...payload,
        input: {
          queryId: runId,
          threadId: randomUUID(),
          prompt: "Do it.",
          model: "scripted",
          mode: "implementing",
          modeSource: "user_picked",
          systemPrompt: "You are a test.",
          workspaceContainerCwd: folder,
          workspaceHostPath: folder,
          ...input,
        },
      };
      await host.start(runId, generation, `${runId}-${generation}`, whole, holdTools);
      return new EngineRunReader(host, runId, generation, join(runsDir, runId, "stderr.log"));
    },
  };
}

/** With what the next engine of a run goes on after its pause. */
export function resumeAfter(pause: Record<string, unknown>, answer: string): Payload["input"]["resume"] {
  // The pause is the frame that carries a checkpoint, such as the last one that a paused run's
  // end() gives.
  return resumeInput({ ...(pause["checkpoint"] as SuspendCheckpoint), answer });
}

type Host = Awaited<ReturnType<typeof scriptedEngines>>["host"];

/** What a run of the engine program told. */
class EngineRunReader {
  readonly #host: Host;
  readonly runId: string;
  readonly #generation: number;
  readonly #stderrPath: string;
  /**
   * Sequence number up to which next() has consumed events; 0 before the first.
   */
  #read = 0;

  constructor(host: Host, runId: string, generation: number, stderrPath: string) {
    this.#host = host;
    this.runId = runId;
    this.#generation = generation;
    this.#stderrPath = stderrPath;
  }

  /** Waits for the next event of the kind, and gives its data. */
  async next<Kind extends TarnEventKind>(kind: Kind): Promise<TarnEventData<Kind>> {
    for (;;) {
      const { events, done, tail } = await this.#host.read(this.runId, this.#generation, this.#read);
      const found = events.find(({ data }) => data["kind"] === kind);
      // Reading stops at the match, so what follows it is left for the next call. With events 4, 5
      // and 6 and a match at 5, the position becomes 5 and 6 is still to come. Events passed on
      // the way, here 4, are not found by later calls.
      this.#read = found?.seq ?? events.at(-1)?.seq ?? this.#read;
      if (found) return (found.data as { data: TarnEventData<Kind> }).data;
      // An ended run can still have unread events, so it counts as over only once the position has
      // reached the tail.
      if (done && this.#read === tail) throw new Error(`The engine ended without ${kind}.`);
      // Waits only after an empty read, and at most a second before it looks again.
      if (events.length === 0) await this.#host.waitForChange(this.runId, 1_000);
    }
  }

  answer(token: string, text: string): Promise<void> {
    return this.#host.answer(this.runId, this.#generation, token, { decision: "answer", text });
  }

  signal(token: string): Promise<void> {
    return this.#host.answer(this.runId, this.#generation, token, { decision: "approve" });
  }

  async cancel(): Promise<void> {
    await this.#host.cancel(this.runId, this.#generation);
  }

  /** Waits for the end, and gives everything that was told until then. */
  async end() {
    // Does not use the position of next(), so events which that consumed are not cut off here.
    // Frames with a kind become events; the others, such as a pause with its checkpoint, become
    // markers.
    const pages = await readFrames(this.#host, this.runId, { generation: this.#generation });
    await this.#host.ack(this.runId, this.#generation, pages.length);
    const frames = pages.map(({ data }) => data);
    return {
      events: frames.filter((frame) => "kind" in frame) as unknown as TarnEvent[],
      last: frames.at(-1)!,
      markers: frames.filter((frame) => !("kind" in frame)),
      log: readFileSync(this.#stderrPath, "utf8"),
    };
  }
}
