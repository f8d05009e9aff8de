import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join, relative } from "node:path";
import { excerptOf } from "#lib/desktop-agent/stderr-excerpt.ts";
import { stillRuns } from "#lib/runtime/still-runs.ts";
import { commandOf, readCommandOf } from "#shared/sandbox/command-label.ts";
import type { WorkerSnapshot } from "#shared/worker-management/worker-snapshot.ts";
import { commandEnvironment } from "../../command-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import type { CommandEnd, Place } from "../place.ts";
import { openPlace, resultsFolder } from "../place-of-run.ts";
import { runProcess } from "../place-process.ts";
import type { ToolRun } from "../tool-run.ts";
import { shellWords } from "../tools/shell-words.ts";
import { PlaceWithin } from "./place-within.ts";
import { APPLY_SCRIPT, CUT_SCRIPT, TAKE_OVER_SCRIPT } from "./work-tree-scripts.ts";

const MOST_FILES = 100;
const NO_REPOSITORY = 3;
const OWNER_FILE = /^.*\/([^/]+)\.git\/owner-(\d+@\d+)$/gm;

export type Integration = NonNullable<WorkerSnapshot["integration"]>;

/** A checkout of the workspace as it was when it was cut, for one worker that changes files. */
export type WorkTree = {
  place: Place;
  payload: RunPayload;
  /** Ends it, and applies what was changed to the workspace or only saves it. */
  finish(wanted: "apply" | "save"): Promise<Integration>;
};

type Site = {
  tree: string;
  patch: string;
  run(script: string, args: readonly string[]): Promise<CommandEnd>;
  place(): Promise<Place>;
  payload: RunPayload;
  remove(): Promise<unknown>;
};

/** Cuts a work tree, or gives null where there is no repository to cut it from. */
export async function cutWorkTree(run: ToolRun, payload: RunPayload): Promise<WorkTree | null> {
  const open = run.place.kind === "container" ? inContainer : besideFolder;
  const site = await open(run, payload, randomUUID());
  const { folder } = run.place;
  const owner = commandOf(process.pid, Date.now());
  const cut = await site.run(CUT_SCRIPT, [folder, site.tree, owner]);
  if (cut.exitCode !== 0) {
    await site.remove();
    if (cut.exitCode === NO_REPOSITORY) return null;
    throw new Error(`The workspace could not be checked out for a sub-agent: ${reasonOf(cut)}`);
  }
  // The next worker's checkout tries again.
  await saveAbandoned(textOf(cut.stdout), owner, folder, (id) => open(run, payload, id)).catch(() => {});
  return {
    place: await site.place(),
    payload: site.payload,
    async finish(wanted) {
      const end = await site.run(APPLY_SCRIPT, [folder, site.tree, site.patch, wanted]);
      // What could not even be saved stays where it is.
      if (end.exitCode !== 0) throw new Error(`What the sub-agent changed is in ${site.tree}: ${reasonOf(end)}`);
      await site.remove();
      const [outcome, ...files] = textOf(end.stdout).split("\0").slice(0, -1) as [Integration["outcome"], ...string[]];
      const isSaved = outcome === "conflict" || outcome === "not-applied";
      return {
        outcome,
        files: files.slice(0, MOST_FILES),
        fileCount: files.length,
        ...(isSaved && { patchPath: site.patch }),
      };
    },
  };
}

/** Removes the work trees whose engines are gone, once what was changed there is saved. */
async function saveAbandoned(
  ownerFiles: string,
  owner: string,
  folder: string,
  open: (id: string) => Site | Promise<Site>,
): Promise<void> {
  for (const [file, id, of] of ownerFiles.matchAll(OWNER_FILE)) {
    const { pid, since } = readCommandOf(of!)!;
    if (await stillRuns(pid, since)) continue;
    const site = await open(id!);
    const { exitCode } = await site.run(TAKE_OVER_SCRIPT, [folder, site.tree, site.patch, "save", file, owner]);
    if (exitCode === 0) await site.remove();
  }
}

/** In the thread's own copy, where nobody minds a folder more. */
function inContainer({ place }: ToolRun, payload: RunPayload, id: string): Site {
  const tree = join(place.folder, ".tarn/worktrees", id);
  return {
    tree,
    patch: join(place.folder, ".tarn/patches", `${id}.patch`),
    // With an input, it ends by itself also when this engine dies: what it has begun to write is then whole.
    run: (script, args) => place.run(shellWords("sh", "-c", script, "sh", ...args), { stdin: "" }),
    place: async () => new PlaceWithin(place, tree),
    payload,
    remove: () => place.run(shellWords("rm", "-rf", ...partsOf(tree))),
  };
}

/** Outside the person's folder, and of their repository it only reads. */
async function besideFolder({ place, environment }: ToolRun, payload: RunPayload, id: string): Promise<Site> {
  const { input } = payload;
  const results = await resultsFolder(environment, input.threadId);
  const tree = join(results, "worktrees", id);
  const variables = Object.entries(commandEnvironment(environment, input.env));
  const env = Object.fromEntries(variables.filter(([name]) => !name.startsWith("GIT_")));
  const start = relative(place.folder, place.startFolder);
  const inTree: RunPayload = {
    ...payload,
    input: { ...input, workspaceHostPath: tree, workspaceContainerCwd: tree, workspaceStartDir: join(tree, start) },
  };
  return {
    tree,
    patch: join(results, `${id}.patch`),
    run: (script, args) =>
      runProcess(
        { program: "/bin/sh", args: ["-c", script, "sh", ...args], env, stop: (child) => void child.kill() },
        {},
      ),
    place: () => openPlace(inTree, environment),
    payload: inTree,
    async remove() {
      for (const path of partsOf(tree)) await rm(path, { recursive: true, force: true });
    },
  };
}

/** The first marks a whole work tree, so that nobody saves what is left of it when its removal is cut off. */
const partsOf = (tree: string) => [`${tree}.git/gitdir`, tree, `${tree}.git`];
const textOf = (bytes: Uint8Array) => Buffer.from(bytes).toString();
const reasonOf = ({ stderr }: CommandEnd) => excerptOf(textOf(stderr)) ?? "Git ended early.";
