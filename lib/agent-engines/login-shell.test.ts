/*
 * Runs the login-shell functions against start-up scripts that each test supplies, and checks
 * which variables come through, which stay out, and which processes survive. The code under test
 * keeps one answer for a minute, keyed by the shell's path alone, so a test sees its own script
 * only when its shell's path differs from the one asked last.
 */
import { spawnSync } from "node:child_process";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { withShell } from "#test/login-shell.ts";
import { completeEnvironment, personPath, readLoginShellVariables } from "./login-shell.ts";

test("a login shell tells the variables of its start-up files, and nothing of this process", async () => {
  // The background sleep keeps the shell's output open, so reading has to stop at the closing mark
  // and not at the end of the stream.
  const source = await withShell(`echo Welcome; sleep 600 & echo $! > "$HOME/left"; export A="1
2" B= C=3`);
  const names = ["A", "B", "C", "SECRET_OF_THE_APP", "MISSING"];
  const [first, second] = await Promise.all([
    readLoginShellVariables(names, source),
    readLoginShellVariables(names, source),
  ]);
  // The line break in A survives because entries are separated by NUL. B is left out because an
  // entry needs at least one character after its "=".
  expect(first).toEqual({ A: "1\n2", C: "3" });
  expect(second).toEqual(first);
  // The first call stores its promise before it waits, so the second one shares it and the shell
  // starts once.
  expect(await readFile(join(source.HOME, "starts"), "utf8")).toBe("started\n");
  // Once the closing mark has come, only the shell is killed and not its group. This ends the
  // leftover sleep, and would throw if it were already gone.
  process.kill(Number(await readFile(join(source.HOME, "left"), "utf8")));
});

test.each([
  ["ends before it answers", "exit 1"],
  ["is none", null],
])("a shell that %s has no variables", async (_what, startUp) => {
  const source = startUp ? await withShell(startUp) : { SHELL: "/no/such/shell" };
  expect(await readLoginShellVariables(["PATH"], source)).toEqual({});
});

test("what holds up a shell's start ends with it", async () => {
  // `yes` never stops printing, so reading breaks off past 4 MiB without a mark, and the whole
  // process group is ended, the sleep included.
  const source = await withShell(`sleep 600 & echo $! > "$HOME/left"; yes`);
  expect(await readLoginShellVariables(["PATH"], source)).toEqual({});
  const left = (await readFile(join(source.HOME, "left"), "utf8")).trim();
  const state = () => spawnSync("ps", ["-o", "stat=", "-p", left], { encoding: "utf8" }).stdout;
  // A killed process either is gone, which leaves the output empty, or shows as Z until its parent
  // collects it.
  await vi.waitFor(() => expect(state()).toMatch(/^(?:Z.*)?\s*$/));
});

test("programs are looked for where the person's terminals find them, unless a terminal started the application", async () => {
  const shell = await withShell("export PATH=/home/me/.nvm/bin:node_modules/.bin:/usr/bin");
  const found = async (PATH: string) => {
    const env = { ...shell, PATH };
    await completeEnvironment(env);
    return env.PATH;
  };
  // Only system folders in PATH count as a start from the Dock, so the shell's path replaces them,
  // without its relative entry.
  expect(await found("/usr/bin:/bin:/usr/sbin:/sbin")).toBe("/home/me/.nvm/bin:/usr/bin");
  // One folder beyond the system's is enough to keep the own path; just "." is dropped.
  expect(await found("/opt/homebrew/bin:.:/usr/bin:/bin")).toBe("/opt/homebrew/bin:/usr/bin:/bin");
});

test("an application from the Dock finds the way out of the network and the agents' sign-ins, as a terminal does", async () => {
  const shell = await withShell("export HTTPS_PROXY=http://proxy:1 CODEX_HOME=/codex NO_PROXY=a SECRET=1");
  const env: NodeJS.ProcessEnv = { ...shell, NO_PROXY: "b", PATH: "/usr/bin:/bin" };
  await completeEnvironment(env);
  // The application's own NO_PROXY wins over the shell's "a", because variables already set are
  // laid on top.
  expect(env).toMatchObject({ HTTPS_PROXY: "http://proxy:1", CODEX_HOME: "/codex", NO_PROXY: "b" });
  expect(env).not.toHaveProperty("SECRET");
});

test("without a shell that answers, the own search path counts", async () => {
  expect(await personPath({ SHELL: "/no/such/shell", PATH: "/usr/bin::/bin:/usr/bin" })).toEqual(["/usr/bin", "/bin"]);
});
