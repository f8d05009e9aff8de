/*
 * Follows the search for a Claude Code key through its three outcomes: none, one from the settings
 * file, and one from the shell.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { withShell } from "#test/login-shell.ts";
import { findClaudeKeyVariables } from "./key-sources.ts";

test("Claude Code's key is found in the shell, else in its settings; an address is none", async () => {
  const source = await withShell("export ANTHROPIC_BASE_URL=http://127.0.0.1:1");
  expect(await findClaudeKeyVariables(source)).toBeNull();
  await mkdir(join(source.HOME, ".claude"));
  // The empty token and the unrelated variable must both be gone from the result.
  const env = { ANTHROPIC_API_KEY: "made-up", ANTHROPIC_AUTH_TOKEN: "", OTHER: "1" };
  await writeFile(join(source.HOME, ".claude/settings.json"), JSON.stringify({ env }));
  expect(await findClaudeKeyVariables(source)).toEqual({
    variables: { ANTHROPIC_API_KEY: "made-up" },
    from: "settings",
  });
  // A key in the shell ends the search before the settings are read.
  const withKey = await withShell("export ANTHROPIC_API_KEY=of-the-shell");
  expect(await findClaudeKeyVariables(withKey)).toEqual({
    variables: { ANTHROPIC_API_KEY: "of-the-shell" },
    from: "shell",
  });
});
