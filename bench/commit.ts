/*
 * Times the commit of a thread's changes against plain git on the same edits. Each side has its
 * own copy of one repository, and byTurns lets them alternate. Before its clock starts, a side
 * appends a line to the same 2,000 paths in its copy, so the edits themselves are not counted.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync } from "node:fs";
import { cp, mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { commitThreadChanges } from "../src/controller/delivery/commit.ts";
import { createGitWriter } from "../src/controller/delivery/git-writer.ts";
import { openScratch } from "../src/controller/delivery/scratch-checkout.ts";
import { copyChanges } from "../src/controller/workspace/files/changes.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";
import { copy, withRepository } from "./workspace-copy.ts";

const CHANGED = 2_000;
const ROUNDS = 7;
const identity = { name: "Ada", email: "ada@example.com" };

export const commit: Benchmark = {
  name: "committing 2,000 changed files of a thread in a repository of 20,000, against git add and git commit of the same",
  limit: 2,
  run: () =>
    withRepository(async (root, paths) => {
      const folder = dirname(root);
      // The floor commits here and not in root, which the measured side is given as its
      // repository, so the history of one does not grow with the commits of the other.
      const bare = join(folder, "bare");
      await cp(root, bare, { recursive: true, preserveTimestamps: true });
      const workspace = join(folder, "workspace");
      await mkdir(workspace);
      const checkpoint = await copy(root, workspace);
      const copyRoot = join(workspace, "files");
      const scratchRoot = await openScratch(folder);
      const git = createGitWriter();

      const changed = paths.slice(0, CHANGED);
      // Both sides share the counter. In round 0 the floor appends "// 1" and the measured side
      // "// 2"; in round 1, which starts with the measured side, they get 4 and 3.
      let edits = 0;
      const edit = (files: string) => {
        edits++;
        for (const path of changed) appendFileSync(join(files, path), `// ${edits}\n`);
      };
      // Null for the first commit, then the sha of the one before, while the checkpoint passed
      // stays the same.
      let tip: string | null = null;
      return byTurns(ROUNDS, {
        floor: () => {
          edit(bare);
          const run = (...argv: string[]) => execFileSync("git", ["-C", bare, ...argv]);
          return timeOf(() => {
            // The name and address come with the command, so the commit does not depend on the git
            // settings of the machine.
            run("add", "--all");
            run("-c", "user.name=Ada", "-c", "user.email=ada@example.com", "commit", "--message=Next");
          });
        },
        measured: async () => {
          edit(copyRoot);
          // Finding the changed files is timed too, as git add has to find them for the floor.
          return timeOf(async () => {
            const { files } = await copyChanges(copyRoot, checkpoint);
            const result = await commitThreadChanges({
              git,
              repoRoot: root,
              copyRoot,
              checkpoint,
              changed: files.map(({ path }) => path),
              committed: {},
              branch: { name: "tarn/bench", tip },
              identity,
              scratchRoot,
              message: async () => null,
              fallbackSubject: "",
              given: { subject: "Next" },
            });
            // A commit that failed or left files out would otherwise count as a quick one.
            if (result.status !== "committed" || result.files.length !== CHANGED)
              throw new Error("The files were not committed.");
            tip = result.sha;
          });
        },
      });
    }),
};
