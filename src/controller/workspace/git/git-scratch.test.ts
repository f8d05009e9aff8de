/*
 * Checks that scratch folders vanish both when their process is killed and when a later cleanup
 * finds them. Each test points TMPDIR at a folder of its own, so the real temporary folder stays
 * untouched. The first runs a separate Node process, since it has to be killed; the second calls
 * the cleanup directly.
 */
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readdirSync } from "node:fs";
import { mkdir, readdir, readFile, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { removeAbandonedScratch } from "./git-scratch.ts";

test("a process that is killed takes its git with it, and the files that it kept for that", async () => {
  const folder = await temporaryFolder();
  const started = join(folder, "started");
  // The shell writes its own id and that of its parent. The rename makes the file appear only once
  // it is complete, and the final # turns whatever git appends into a comment.
  const waiting = `!echo $$ $PPID > ${started}.new; mv ${started}.new ${started}; sleep 600 #`;
  const program = `
    import { readWithGit } from "${import.meta.dirname}/run-git.ts";
    import { throwawayRepository } from "${import.meta.dirname}/throwaway-repository.ts";
    const { path } = await throwawayRepository();
    await readWithGit({ argv: ["-c", ${JSON.stringify(`alias.wait=${waiting}`)}, "wait"], cwd: path });`;
  const child = spawn(process.execPath, ["--input-type=module-typescript", "--eval", program], {
    env: { ...process.env, TMPDIR: folder },
    stdio: "inherit",
  });
  onTestFinished(() => void child.kill("SIGKILL"));
  await expect.poll(() => existsSync(started)).toBe(true);
  const processes = (await readFile(started, "utf8")).trim().split(" ");
  const states = () => spawnSync("ps", ["-o", "stat=", "-p", processes.join(",")], { encoding: "utf8" }).stdout;
  expect([processes.length, states()]).toEqual([2, expect.stringMatching(/^[^Z]+$/)]);
  expect(await readdir(folder)).toContainEqual(expect.stringContaining(`tarnwick-git-${child.pid}-`));

  child.kill("SIGKILL");
  // A killed process stays listed as Z until its parent collects it, so such lines count as ended.
  await expect.poll(() => [states().replace(/Z.*\n/g, ""), readdirSync(folder)]).toEqual(["", ["started"]]);
});

test("what a process left that went down with the machine is removed, whoever has its id by now", async () => {
  const folder = await temporaryFolder();
  vi.stubEnv("TMPDIR", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  // spawnSync returns only after the program has ended, so this id belongs to a finished process.
  const gone = spawnSync("true").pid;
  const names = [
    `tarnwick-git-${gone}-a`,
    `tarn-codex-classifier-${gone}-a`,
    `tarnwick-git-${process.pid}-old`,
    `tarnwick-git-${process.pid}-new`,
    "other",
  ];
  for (const name of names) await mkdir(join(folder, name));
  // This sets the time to 2001, long before this process started, so the folder must go although
  // its id is in use.
  await utimes(join(folder, names[2]!), 1e9, 1e9);
  await writeFile(join(folder, names[0]!, "copy"), "");
  await removeAbandonedScratch();
  expect((await readdir(folder)).sort()).toEqual(["other", `tarnwick-git-${process.pid}-new`]);
});
