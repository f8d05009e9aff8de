/*
 * Runs the Git writer with real processes, mostly shell scripts started through a Git alias, to
 * see what a command gets and gives back. The tests cover its environment and input, limits on
 * output and time, cancelling, writing to a file, and a Git that can't be found. Each builds its
 * own writer, so options such as a tiny output limit do not reach the others.
 */
import { spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRepository } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { createGitWriter } from "./git-writer.ts";

/** Arguments with which git runs a shell script. */
const script = (text: string) => ["-c", `alias.script=!${text}`, "script"];

async function writerIn(options?: Parameters<typeof createGitWriter>[0]) {
  const cwd = await createRepository(await temporaryFolder(), { a: "1\n" });
  const git = createGitWriter(options);
  return {
    cwd,
    git,
    run: (text: string, signal?: AbortSignal) => git({ argv: script(text), cwd, ...(signal && { signal }) }),
  };
}

test("git and its hooks run as the person, but nobody is asked anything, and no secret is told", async () => {
  const own = {
    JAVA_HOME: "kept",
    GIT_DIR: "/elsewhere",
    SSH_ASKPASS: "window",
    LANGUAGE: "de",
    OPENAI_API_KEY: "secret",
    NPM_TOKEN: "secret",
  };
  const { cwd, git } = await writerIn({ env: { ...process.env, ...own } });
  const call = {
    argv: script(`for name in ${Object.keys(own).join(" ")} GIT_EDITOR GIT_LITERAL_PATHSPECS; do
      printenv $name || echo none; done; cat`),
    cwd,
    env: { GIT_LITERAL_PATHSPECS: "1" },
  };
  // In the order of the names above: GIT_DIR from the person's environment is dropped, while the
  // variable that the call itself sets comes through. The empty end shows that cat got no input.
  const seen = ["kept", "none", "none", "en", "none", "none", ":", "1"];
  expect((await git(call)).stdout.split("\n")).toEqual([...seen, ""]);
  // What the person did not ask for gets by with less.
  const unasked = await git({ ...call, input: "read", unasked: true });
  // An unasked call loses JAVA_HOME as well, and its input reaches cat.
  expect(unasked.stdout.split("\n")).toEqual(["none", ...seen.slice(1), "read"]);
});

test("only the beginning of a long output is kept, unless all is asked for", async () => {
  const { cwd, git } = await writerIn({ outputBytes: 5 });
  const call = { argv: script("seq 100000; seq 3 >&2; exit 3 #"), cwd };
  // The limit holds for each stream by itself: five bytes are "1\n2\n3", so even the short stderr
  // loses its last line break. The exit code is still the script's own.
  expect(await git(call)).toEqual({ exitCode: 3, stdout: "1\n2\n3", stderr: "1\n2\n3", cut: true });
  const whole = await git({ ...call, whole: true });
  // The numbers up to 99,999 take 588,888 bytes with their line breaks, and 100000 takes 7 more.
  expect([whole.stdout.length, whole.cut]).toEqual([588_895, false]);
});

test("a command that takes too long ends with all that it started", async () => {
  const { cwd, run } = await writerIn({ timeoutMs: 200 });
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // The second program leaves the group and keeps the output open.
  const running = run('sleep 9 & echo $!; echo why >&2; perl -MPOSIX -e "setsid(); sleep 3" & touch begun; wait #');
  // Both background programs have been started once this file exists. Moving the clock earlier
  // could stop the script before it has printed anything.
  await expect.poll(() => existsSync(join(cwd, "begun"))).toBe(true);
  await vi.advanceTimersByTimeAsync(200);
  const result = await running;
  expect(result.exitCode).toBeNull();
  // The limit of 200 ms is told in whole seconds, hence 0 s.
  expect(result.stderr).toBe("why\n\nGit did not finish within 0 s and was stopped.");
  expect(() => gitOk(result, "Committing")).toThrow("Committing failed: why");
  const state = () => spawnSync("ps", ["-o", "stat=", "-p", result.stdout.trim()], { encoding: "utf8" }).stdout;
  // The output holds the process id of the first sleep. A killed process may stay as a zombie
  // until it is reaped, so Z counts as ended, just like no line at all.
  await vi.waitFor(() => expect(state()).toMatch(/^Z|^$/));
});

test("a cancelled command fails with the reason", async () => {
  const { run } = await writerIn();
  await expect(run("exit #", AbortSignal.abort(new Error("Closing.")))).rejects.toThrow("Closing.");
  const controller = new AbortController();
  const running = run("sleep 9 #", controller.signal);
  // The reason is no Error here, so the call fails with a general message instead.
  controller.abort("no error");
  await expect(running).rejects.toThrow("The operation was aborted.");
});

test("output goes into a new file, which stays only when the command ends well", async () => {
  const { cwd, git } = await writerIn();
  const path = join(cwd, "out");
  const { hash, size } = await git.toFile({ argv: script("seq 300000 #"), cwd }, path, "Counting");
  const written = await readFile(path);
  // The numbers up to 99,999 take 588,888 bytes and the other 200,001 take 7 each, 1,988,895 in
  // all. The size and hash must match what is on disk.
  expect([size, hash]).toEqual([1_988_895, createHash("sha256").update(written).digest("hex")]);
  expect(written.length).toBe(size);
  // An existing file is refused and keeps its content.
  await expect(git.toFile({ argv: ["status"], cwd }, path, "Looking")).rejects.toThrow("EEXIST");
  expect((await readFile(path)).length).toBe(size);

  // Some output comes before the failure, so a file left half written would be found below.
  const failed = git.toFile({ argv: script("echo some; echo why >&2; exit 1 #"), cwd }, join(cwd, "no"), "Reading");
  await expect(failed).rejects.toThrow("Reading failed: why");
  await expect(readFile(join(cwd, "no"))).rejects.toThrow("ENOENT");
});

test("a missing git is told apart from a missing folder", async () => {
  const folder = await temporaryFolder();
  const git = createGitWriter({ env: { PATH: folder } });
  await writeFile(join(folder, "file"), "");
  await expect(git({ argv: ["status"], cwd: folder })).rejects.toThrow("Install Git to commit and merge");
  // Starting a process gives ENOENT both for a missing program and for a missing working folder.
  // Here both are missing, and the folder is what gets reported.
  await expect(git({ argv: ["status"], cwd: join(folder, "gone") })).rejects.toThrow("ENOENT");
  await expect(git.toFile({ argv: [], cwd: folder }, join(folder, "out"), "X")).rejects.toThrow("Install Git");
});
