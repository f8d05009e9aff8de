/*
 * Lets a test call engine tools directly, with no model in between. toolRun makes a folder, starts
 * a container over it if asked, opens the place that the parsed payload describes and collects the
 * tools for it. The call that it returns finds a tool by name, runs it through callTool and
 * gathers what it emits in events. All tools of one run share the payload, place, environment and
 * cleanup stack, which a hook disposes of when the test finishes.
 */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import type { z } from "zod";
import { callTool, textOfOutcome } from "#lib/agent-engines/engine/call-tool.ts";
import type { ControllerChannel } from "#lib/agent-engines/engine/controller-channel.ts";
import { openPlace } from "#lib/agent-engines/engine/place-of-run.ts";
import { RunningWork } from "#lib/agent-engines/engine/running-work.ts";
import { toolsFor } from "#lib/agent-engines/engine/tools/tools-for.ts";
import { runPayloadSchema } from "#lib/agent-engines/run-payload.ts";
import { LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { testDocker } from "./docker.ts";
import { has } from "./machine.ts";
import { temporaryFolder } from "./temporary-folder.ts";

const IMAGE = "tarn/ubuntu24-nix:base";
const modules = join(import.meta.dirname, "../../node_modules");
/**
 * Matches the suffix of npm's platform packages: linux-x64 leads to ripgrep-linux-x64 and, with
 * the extra ending on Linux, to cli-linux-x64-gnu.
 */
const machine = `${process.platform}-${process.arch}`;

/** What tools need of the installed packages, without the engine's program around it. */
export const toolEnvironment = {
  PATH: [
    process.env["PATH"],
    join(modules, `@vscode/ripgrep-${machine}/bin`),
    join(modules, `@ast-grep/cli-${machine}${process.platform === "linux" ? "-gnu" : ""}`),
  ].join(":"),
  HOME: process.env["HOME"]!,
  TARN_TREE_SITTER_WASM: join(modules, "@vscode/tree-sitter-wasm/wasm"),
  TARN_CAPTURE_PW_DIR: join(modules, ".."),
};

/** Whether this machine has containers to run tools in. */
export function hasSandboxImage(): boolean {
  // The engine is checked first, so docker is not run on a machine without one. With -q the
  // command prints only image ids, so empty output means that the image is not there.
  return has("a Docker engine") && execFileSync("docker", ["images", "-q", IMAGE]).length > 0;
}

/** A container that works on a copy in the folder, for the running test. */
export function startContainer(folder: string): string {
  const { docker, installationId } = testDocker();
  const label = ["--label", `${LABEL_INSTALLATION}=${installationId}`];
  // The folder is mounted rather than copied in, so a file that a tool writes under /workspace
  // appears in the test's folder too. The container's own command only sleeps, which keeps it up
  // for later work.
  const mount = ["--volume", `${folder}:/workspace`, "--workdir", "/workspace"];
  return docker("run", "--detach", "--init", ...label, ...mount, IMAGE, "sleep", "infinity");
}

type Payload = z.input<typeof runPayloadSchema>;

export type ToolRunStart = {
  place?: "folder" | "container";
  engineId?: string;
  input?: Partial<Payload["input"]>;
  environment?: Record<string, string>;
  channel?: Partial<ControllerChannel>;
};

/** The tools of a run as its model has them, in a new folder. */
export async function toolRun({
  place: kind = "folder",
  engineId = "codex:gpt",
  input,
  environment,
  channel,
}: ToolRunStart = {}) {
  const folder = await temporaryFolder();
  const scratch = await temporaryFolder();
  const ending = new AsyncDisposableStack();
  // The stack is disposed of before the folder goes, so that cleanup put on it still finds its
  // files. The hook of temporaryFolder runs after this one, and its forced removal accepts that
  // the folder is already gone.
  onTestFinished(async () => {
    await ending.disposeAsync();
    // A container writes as root.
    await rm(folder, { recursive: true, force: true });
  });
  // For a container, startContainer runs while this argument is built, so the container is up
  // before openPlace sees the payload. Only a folder run gets workspaceHostPath. The test's input
  // is spread last and can replace any of these fields.
  const payload = runPayloadSchema.parse({
    engineId,
    fork: kind === "folder" ? { local: true } : { container: startContainer(folder) },
    answerPath: "",
    input: {
      queryId: randomUUID(),
      threadId: randomUUID(),
      prompt: "",
      model: "gpt",
      systemPrompt: "",
      mode: "implementing",
      modeSource: "user_picked",
      ...(kind === "folder" && { workspaceHostPath: folder }),
      ...input,
    },
  } satisfies Payload);
  // Later spreads win, so a test can override even the scratch folder or a Docker variable.
  const engine = { ...toolEnvironment, ...pickDocker(), TARN_ENGINE_SCRATCH_DIR: scratch, ...environment };
  const place = await openPlace(payload, engine);
  const run = { payload, place, environment: engine, channel: (channel as ControllerChannel) ?? null, ending };
  const tools = await toolsFor({ ...run, work: new RunningWork(), record() {}, log() {} });
  const events: TarnEvent[] = [];

  return {
    folder,
    scratch,
    place,
    events,
    names: tools.map(({ name }) => name),
    /** What the model reads, or the failure that it is told of. */
    async call(name: string, args: object, signal = new AbortController().signal) {
      const tool = tools.find((offered) => offered.name === name);
      if (!tool) throw new Error(`This run has no ${name}.`);
      const outcome = await callTool(tool, args, { id: "call-1", signal, emit: (event) => void events.push(event) });
      return { ...outcome, text: textOfOutcome(outcome) };
    },
  };
}

/**
 * The tools' environment is built from listed values instead of the whole process.env, so settings
 * such as DOCKER_HOST have to be carried over by prefix.
 */
function pickDocker(): Record<string, string> {
  const entries = Object.entries(process.env).filter(([name]) => name.startsWith("DOCKER_"));
  return Object.fromEntries(entries) as Record<string, string>;
}
