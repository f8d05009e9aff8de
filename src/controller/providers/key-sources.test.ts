import { spawnSync } from "node:child_process";
import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { findClaudeKeyVariables } from "./key-sources.ts";
import { readLoginShellVariables } from "./login-shell.ts";

/** A login shell whose start-up files do this before anything is asked of it. */
async function withShell(startUp: string) {
  const home = await temporaryFolder();
  const shell = join(home, "shell");
  await writeFile(shell, `#!/bin/sh\necho started >> "$HOME/starts"\n${startUp}\neval "$2"\n`);
  await chmod(shell, 0o700);
  return { HOME: home, SHELL: shell, SECRET_OF_THE_APP: "1" };
}

test("a login shell tells the variables of its start-up files, and nothing of this process", async () => {
  const source = await withShell(`echo Welcome; sleep 600 & echo $! > "$HOME/left"; export A="1
2" B= C=3`);
  const names = ["A", "B", "C", "SECRET_OF_THE_APP", "MISSING"];
  const [first, second] = await Promise.all([
    readLoginShellVariables(names, source),
    readLoginShellVariables(names, source),
  ]);
  expect(first).toEqual({ A: "1\n2", C: "3" });
  expect(second).toEqual(first);
  expect(await readFile(join(source.HOME, "starts"), "utf8")).toBe("started\n");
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
  const source = await withShell(`sleep 600 & echo $! > "$HOME/left"; yes`);
  expect(await readLoginShellVariables(["PATH"], source)).toEqual({});
  const left = (await readFile(join(source.HOME, "left"), "utf8")).trim();
  const state = () => spawnSync("ps", ["-o", "stat=", "-p", left], { encoding: "utf8" }).stdout;
  await vi.waitFor(() => expect(state()).toMatch(/^(?:Z.*)?\s*$/));
});

test("Claude Code's key is found in the shell, else in its settings; an address is none", async () => {
  const source = await withShell("export ANTHROPIC_BASE_URL=http://127.0.0.1:1");
  expect(await findClaudeKeyVariables(source)).toBeNull();
  await mkdir(join(source.HOME, ".claude"));
  const env = { ANTHROPIC_API_KEY: "made-up", ANTHROPIC_AUTH_TOKEN: "", OTHER: "1" };
  await writeFile(join(source.HOME, ".claude/settings.json"), JSON.stringify({ env }));
  expect(await findClaudeKeyVariables(source)).toEqual({
    variables: { ANTHROPIC_API_KEY: "made-up" },
    from: "settings",
  });
  const withKey = await withShell("export ANTHROPIC_API_KEY=of-the-shell");
  expect(await findClaudeKeyVariables(withKey)).toEqual({
    variables: { ANTHROPIC_API_KEY: "of-the-shell" },
    from: "shell",
  });
});
