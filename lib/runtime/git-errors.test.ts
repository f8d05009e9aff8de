/*
 * Feeds typical git messages to the two judges of a failed command and compares the verdicts.
 */
import { expect, test } from "vitest";
import { classifyGitExit, gitCouldNotPromptForLogin } from "./git-errors.ts";

// Exit code 0 wins over whatever the text says. The sign for a remote's own trouble must stand on
// one line, so "(service unavailable)" below "(hook declined)" doesn't count, while the workflow
// sign may span lines.
test.each([
  [0, "fatal: Authentication failed", "ok"],
  [128, "fatal: Authentication failed for 'https://example.com/'", "auth_failed"],
  [128, "git@example.com: Permission denied (publickey,password).", "auth_failed"],
  [128, "error: The requested URL returned error: 403", "auth_failed"],
  [128, "remote: Repository not found.", "not_found"],
  [128, "error: The requested URL returned error: 502", "network"],
  [1, " ! [remote rejected] main -> main (Internal Server Error)", "network"],
  [1, " ! [remote rejected] main -> main (hook declined)\n(service unavailable)", "nonzero"],
  [1, "refusing to allow an app\nto change a workflow", "workflow_permission"],
  [1, " ! [rejected] main -> main (non-fast-forward)", "non_fast_forward"],
  [null, "Could not resolve host: example.com", "network"],
  [null, "", "nonzero"],
])("exit code %s with %j is %s", (exitCode, text, expected) => {
  expect(classifyGitExit(exitCode, text)).toBe(expected);
});

// "could not read" alone is not enough; a username or password has to follow it.
test.each([
  ["fatal: could not read Username for 'https://example.com': terminal prompts disabled", true],
  ["fatal: credential helper '!x' told us to quit", true],
  ["fatal: could not read from remote repository", false],
])("%j needs a login: %s", (text, expected) => {
  expect(gitCouldNotPromptForLogin(text)).toBe(expected);
});
