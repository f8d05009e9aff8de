/*
 * Puts a shell script called gh at the front of PATH, so the status comes from a real process
 * whose output and exit code each row sets. The status asks for the login first, and asks for the
 * held token only when that fails without an HTTP 401.
 */
import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { createGithubCli, githubCliStatus } from "./github-cli.ts";

// The offline and the refused row both hold a token for `auth`; the 401 alone turns unreachable
// into signed-out.
test.each([
  ["signed in", 'test "$*" = "api user --jq .login" && echo ada', { state: "ready", login: "ada", message: null }],
  ["asked with the key of a model at hand", 'echo "ada$OPENAI_API_KEY"', { state: "ready", login: "ada" }],
  ["signed out", "echo 'To get started, run gh auth login' >&2; exit 4", { state: "signed-out", login: null }],
  [
    "offline",
    '[ "$1" = auth ] && echo made-up || { echo "error connecting to api.github.com" >&2; exit 1; }',
    { state: "unreachable" },
  ],
  [
    "refused by GitHub",
    '[ "$1" = auth ] && echo old || { echo "gh: Bad credentials (HTTP 401)" >&2; exit 1; }',
    { state: "signed-out" },
  ],
  ["without an answer", "exit 0", { state: "signed-out" }],
])("GitHub CLI that is %s", async (_, script, status) => {
  const folder = await temporaryFolder();
  await writeFile(join(folder, "gh"), `#!/bin/sh\n${script}\n`);
  await chmod(join(folder, "gh"), 0o755);
  // Had the key been passed on, the second row would answer adamade-up.
  const gh = createGithubCli({ env: { PATH: `${folder}:/usr/bin:/bin`, OPENAI_API_KEY: "made-up" } });
  expect(await githubCliStatus(gh)).toMatchObject(status);
});

test("a machine without GitHub CLI hears what to install", async () => {
  const { state, message } = await githubCliStatus(async () => null);
  expect([state, message]).toEqual(["missing", expect.stringContaining("Install GitHub CLI")]);
});
