import { mkdir, readdir, realpath, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Environment } from "../account-environment.ts";
import { commandEnvironment } from "../command-environment.ts";
import { toolProgramsDir } from "../host-tools.ts";
import type { RunPayload } from "../run-payload.ts";
import { TEMPORARY_SESSIONS } from "./agents/session-folder.ts";
import type { Place } from "./place.ts";
import { ContainerPlace, type ContainerPlaceOptions } from "./place-container.ts";
import { FolderPlace } from "./place-folder.ts";

/** How long a thread may come back to the long results of its tools. */
const KEEP_RESULTS_MS = 7 * 24 * 60 * 60 * 1_000;

/** Opens the place where the tools of a run work. */
export async function openPlace(
  { fork, input }: RunPayload,
  engine: Environment,
  revive?: ContainerPlaceOptions["revive"],
): Promise<Place> {
  if ("container" in fork)
    return new ContainerPlace({ container: fork.container, environment: commandEnvironment(engine), revive });
  if (!input.workspaceHostPath) throw new Error("This run has no folder to work in.");
  const environment = commandEnvironment(engine, input.env);
  // Last, so that they stand in for missing programs only.
  const path = [environment["PATH"], toolProgramsDir(engine)].filter(Boolean).join(":");
  const socket = input.localChannel?.serverUrl;
  return new FolderPlace({
    folder: input.workspaceHostPath,
    startFolder: input.workspaceStartDir,
    environment: { ...environment, PATH: path },
    access: input.hostShellAccess,
    readable: [await resultsFolder(engine, input.threadId)],
    // macOS shows the variables of other programs, in which the tokens of their runs stand.
    hidden: [...sessionFolders(engine), ...(socket ? [dirname(fileURLToPath(socket))] : [])],
  });
}

/** Where the agents of all runs find the way to their tools, which may write in other projects. */
function sessionFolders(engine: Environment): string[] {
  const named = [engine["TARN_CLAUDE_SESSIONS_DIR"], engine["TARN_CODEX_SESSIONS_DIR"]];
  return [TEMPORARY_SESSIONS, ...named.filter((folder) => folder !== undefined)];
}

/** Where the long results of a thread's tools lie when it works in the person's folder, which is not to hold them. */
export async function resultsFolder(engine: Environment, threadId: string): Promise<string> {
  const all = engine["TARN_ENGINE_SCRATCH_DIR"] ?? join(tmpdir(), "tarn-results");
  const folder = join(all, threadId);
  // Before, since the thread's own may be among them.
  await removeOldResults(all).catch(() => {}); // The next run tries again.
  await mkdir(folder, { recursive: true, mode: 0o700 });
  return realpath(folder);
}

async function removeOldResults(all: string): Promise<void> {
  for (const name of await readdir(all)) {
    const { mtimeMs } = await stat(join(all, name));
    if (Date.now() - mtimeMs > KEEP_RESULTS_MS) await rm(join(all, name), { recursive: true, force: true });
  }
}
