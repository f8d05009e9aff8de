import { randomUUID } from "node:crypto";
import { chmod, mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../scripts/build.ts";
import { type ModelRequest, type ModelStep, startModelServer } from "../test/support/model-server.ts";
import { connectToPage, type PageConnection } from "../test/support/page-connection.ts";
import { findRealAgent, type RealAgents, realAgentsIn } from "../test/support/real-agents.ts";
import { createRepository } from "../test/support/repository.ts";
import { openApplication } from "../test/support/running-application.ts";
import { storeThreads } from "../test/support/stored-threads.ts";

/** A model on this machine, which answers without a program of its own. */
export const LOCAL_MODEL = "api:custom-openai/scripted";

const FILES = 1_000;
const file = (index: number) => [
  `part-${index % 20}/${index}.ts`,
  `export const size${index} = ${index};\n`.repeat(40),
];

/** Docker's program for threads that need none: the window takes no prompt without it. */
const IDLE_DOCKER = `#!/bin/sh
[ "$1" = --host ] && shift 2
case "$1" in
  context) echo '"unix:///nowhere.sock"' ;;
  info) echo '{"ID":"idle","OSType":"linux","Architecture":"x86_64"}' ;;
  *) exit 1 ;;
esac
`;

export type ScriptedApplication = AsyncDisposable & {
  page: PageConnection;
  /** The address at which the window's browser can be looked into. */
  devTools: string;
  /** Null on a machine that has none. */
  agents: RealAgents | null;
  dataDir: string;
  controllerPid: number;
  /** The folder in which the threads work. */
  project: string;
  /** Does one of the window's operations. */
  invoke<Reply>(operation: string, request: object): Promise<Reply>;
  /** Starts a thread in the project, and gives its id. */
  startThread(intent: { prompt: string; engineId: string }, place?: "directory" | "sandbox"): Promise<string>;
  /** Shows a page of the window, and waits until the script's answer is true there. */
  show(path: string, isReady: string): Promise<void>;
};

/** The built application with a project. Its models and agents answer from the script, and what classifies prompts briefly. */
export async function scriptedApplication(
  script: (request: ModelRequest) => ModelStep | undefined,
  stored: Parameters<typeof storeThreads>[2] = {},
  { files = FILES, dockerProgram }: { files?: number; dockerProgram?: string } = {},
): Promise<ScriptedApplication> {
  await build();
  await using making = new AsyncDisposableStack();
  const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-bench-"));
  making.defer(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));
  const server = making.adopt(
    await startModelServer((request) => (request.path === "/api/chat" ? { text: "{}" } : script(request))),
    (open) => open.close(),
  );
  const [dataDir, bin] = [join(folder, "data"), join(folder, "agents")];
  await mkdir(bin);
  const agents = findRealAgent("claude") && findRealAgent("codex") ? await realAgentsIn(bin, server.url) : null;
  const docker = join(bin, "docker");
  await writeFile(docker, IDLE_DOCKER);
  await chmod(docker, 0o755);
  await storeThreads(dataDir, ["Cloth"], stored);
  const project = join(dataDir, "web-shop");
  await createRepository(project, Object.fromEntries(Array.from({ length: files }, (_, index) => file(index))));

  const application = making.adopt(
    openApplication({
      dataDir,
      socket: join(folder, "desktop"),
      env: {
        HOME: agents?.home ?? folder,
        TARN_CODEX_BIN: agents?.codex ?? "/nowhere",
        TARN_CLAUDE_CODE_BIN: agents?.claude ?? "/nowhere",
        TARN_OLLAMA_BASE_URL: `${server.url}/v1`,
        TARN_DOCKER_BIN: dockerProgram ?? docker,
      },
    }),
    (running) => running.end(),
  );
  const drawn = await application.firstPage();
  await drawn.context().browser()!.close();
  const devTools = await application.desktop<string>({ do: "devtools" });
  const page = making.adopt(await connectToPage(devTools), (open) => open.close());
  const invoke = async <Reply>(operation: string, request: object): Promise<Reply> => {
    const call = `tarnLocal.invoke("${operation}", ${JSON.stringify(request)})`;
    const reply = await page.run<{ ok: boolean; value: Reply }>(call);
    if (!reply.ok) throw new Error(`${operation} failed: ${JSON.stringify(reply)}`);
    return reply.value;
  };
  // Otherwise an agent's program would classify each prompt beside the one that is measured.
  await invoke("provider.status", { check: true });
  await invoke("classifier.select", { engineId: LOCAL_MODEL });

  const [{ projectId }] = await invoke<[{ projectId: string }]>("threads.list", {});

  const open = making.move();
  return {
    page,
    dataDir,
    controllerPid: application.controllerPid()!,
    agents,
    devTools,
    project,
    invoke,
    async startThread(intent, place = "directory") {
      const threadId = randomUUID();
      await invoke("threads.start", { threadId, projectId, place, intent });
      return threadId;
    },
    async show(path, isReady) {
      await page.run(`new Promise((resolve) => {
        location.hash = ${JSON.stringify(path)};
        const look = () => (${isReady}) ? resolve() : setTimeout(look, 50);
        look();
      })`);
    },
    [Symbol.asyncDispose]: () => open.disposeAsync(),
  };
}
