/*
 * Holds three benchmarks of copying a repository: a first copy against cp with hashing, a copy
 * that has an earlier one as its base against a first copy, and preparing an unchanged source
 * again against git status. Each runs in a fresh repository from withRepository, with one commit
 * and nothing changed since. What they write goes into folders beside the repository, so it never
 * turns up there as untracked files. All the copies are made by createCheckpoint, directly or
 * through PrebuiltSources.
 */
import { execFileSync } from "node:child_process";
import { hash } from "node:crypto";
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { mkdir, mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { CheckpointOptions } from "../src/controller/workspace/copies/checkpoint.ts";
import { createCheckpoint } from "../src/controller/workspace/copies/checkpoint.ts";
import { PrebuiltSources } from "../src/controller/workspace/copies/prebuilt-sources.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";

const FILES = 20_000;
const ROUNDS = 7;

export const workspaceCopy: Benchmark = {
  name: "copying a repository of 20,000 files, against cp and one hashing of them",
  limit: 2,
  run: () =>
    withRepository(async (root, paths) =>
      byTurns(ROUNDS, {
        floor: () =>
          timeIn(dirname(root), (folder) => {
            // Only src is copied, without Git's own folder. The hashes are thrown away, since just
            // the cost of reading and hashing each file once is wanted.
            execFileSync("cp", ["-a", join(root, "src"), folder]);
            for (const path of paths) hash("sha256", readFileSync(join(root, path)));
          }),
        measured: () => timeIn(dirname(root), (folder) => copy(root, folder)),
      }),
    ),
};

export const workspaceCopyAgain: Benchmark = {
  name: "copying a repository of 20,000 files from its prebuilt source, against copying it the first time",
  limit: 1,
  run: () =>
    withRepository(async (root) => {
      const prebuilt = join(dirname(root), "prebuilt");
      await mkdir(prebuilt);
      // Made once and outside the timing. The checkpoint and the files path describe the same copy
      // and have to stay together.
      const base = { checkpoint: await copy(root, prebuilt), filesPath: join(prebuilt, "files") };
      return byTurns(ROUNDS, {
        floor: () => timeIn(dirname(root), (folder) => copy(root, folder)),
        // Differs from the floor in nothing but the base.
        measured: () => timeIn(dirname(root), (folder) => copy(root, folder, { base })),
      });
    }),
};

export const unchangedSource: Benchmark = {
  name: "preparing the source of an unchanged repository of 20,000 files again, against git status",
  limit: 5,
  run: () =>
    withRepository(async (root) => {
      const sources = new PrebuiltSources(join(dirname(root), "prebuilt"));
      const prepare = () =>
        sources.prepare("app", (filesPath, base) =>
          createCheckpoint(root, filesPath, undefined, {
            includeUntracked: true,
            preferCommit: true,
            base,
            unlessSame: true,
          }),
        );
      // The first call finds no earlier source and has to make one. It stays untimed, so that the
      // rounds measure only the repeated case.
      await prepare();
      return byTurns(ROUNDS, {
        floor: () => timeOf(() => execFileSync("git", ["-C", root, "status", "--porcelain"])),
        measured: () => timeOf(prepare),
      });
    }),
};

/**
 * The folder must exist and must not hold "files" yet, or mkdir fails. The caller's options come
 * last and so win over includeUntracked.
 */
export async function copy(root: string, folder: string, options: Partial<CheckpointOptions> = {}) {
  const filesPath = join(folder, "files");
  await mkdir(filesPath);
  return createCheckpoint(root, filesPath, undefined, { includeUntracked: true, ...options });
}

/** How long a copy into a folder of its own takes. */
async function timeIn(parent: string, work: (folder: string) => unknown): Promise<number> {
  // Each round gets a new folder, and both making and removing it stay outside the time. The
  // parent must exist already.
  const folder = await mkdtemp(join(parent, "round-"));
  try {
    return await timeOf(() => work(folder));
  } finally {
    await rm(folder, { recursive: true });
  }
}

/** Runs the action with a repository of source files, most of them small, and removes all that lies beside it. */
export async function withRepository<Result>(
  action: (root: string, paths: string[]) => Promise<Result>,
  count = FILES,
): Promise<Result> {
  const folder = await mkdtemp(join(await realpath(tmpdir()), "tarnwick-bench-"));
  try {
    const root = join(folder, "app");
    // With 20,000 files each of the 1,000 folders gets 20: index 1234 becomes
    // src/part-234/file-1234.ts.
    const paths = Array.from({ length: count }, (_, index) => `src/part-${index % 1_000}/file-${index}.ts`);
    for (const [index, path] of paths.entries()) {
      const full = join(root, path);
      mkdirSync(dirname(full), { recursive: true });
      // The index in the first line makes each file's content its own, so Git stores no two as one
      // object. The sizes vary but are the same in each run, from 20 to 519 lines after the first:
      // index 0 gives 20, index 1 gives 20 + 419 = 439.
      writeFileSync(full, `// ${index}\n${"export const value = 1;\n".repeat(20 + ((index * 7_919) % 500))}`);
      // Files as old as the index would be read by every look at the repository.
      utimesSync(full, 1e9, 1e9);
    }
    const git = (...argv: string[]) => execFileSync("git", ["-C", root, ...argv]);
    git("init", "--quiet");
    // So many new objects make Git tidy up beside the measuring.
    git("config", "gc.auto", "0");
    git("add", "--all");
    // The name and address are passed for this one command, so the commit also works on a machine
    // where Git has none set.
    git("-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--quiet", "--message=First");
    return await action(root, paths);
  } finally {
    // Takes the repository and also whatever the action left beside it, such as the prebuilt
    // sources, even when the action fails.
    await rm(folder, { recursive: true });
  }
}
