/*
 * Checks how long a token is kept, what a useless CLI answer turns into, and which error messages
 * count as a refused token. The GitHub CLI is a function that records its calls, and the clock is
 * a variable the test moves by hand.
 */
import { expect, test } from "vitest";
import type { GithubCliResult } from "../delivery/github-cli.ts";
import { GithubToken, isUnauthorized } from "./token.ts";

test("GitHub CLI is asked for the token once in five minutes, and when GitHub refused it", async () => {
  const commands: string[] = [];
  let now = 0;
  const gh = async (args: readonly string[]) => {
    commands.push(args.join(" "));
    // The number in the token is the count of calls so far, so each token tells which call
    // produced it.
    return { exitCode: 0, stdout: `made-up-${commands.length}\n`, stderr: "" };
  };
  const token = new GithubToken(gh, () => now);
  const first = { ok: true, token: "made-up-1" };
  // Both calls share one read; a second read would have given made-up-2.
  expect(await Promise.all([token.get(), token.get()])).toEqual([first, first]);
  now = 299_999;
  expect(await token.get()).toEqual(first);
  // The age must be below 300,000 ms, so 299,999 was still served from memory and this is not.
  now = 300_000;
  expect(await token.get()).toMatchObject({ token: "made-up-2" });
  token.invalidate();
  expect(await token.get()).toMatchObject({ token: "made-up-3" });
  expect(new Set(commands)).toEqual(new Set(["auth token --hostname github.com"]));
});

test.each<[string, GithubCliResult, string]>([
  ["not installed", null, "missing"],
  ["signed out", { exitCode: 1, stdout: "", stderr: "no oauth token" }, "signed-out"],
  ["saying something else", { exitCode: 0, stdout: "two words", stderr: "" }, "signed-out"],
])("there is no token with GitHub CLI %s", async (_, answer, state) => {
  expect(await new GithubToken(async () => answer).get()).toMatchObject({ ok: false, state });
});

test.each([
  ["graphql failed (401): ", true],
  ['Get pull request failed (401 Unauthorized): {"message":"Bad credentials"}', true],
  ["Get pull request failed (404 Not Found): 401", false],
])("%s", (message, isRefused) => {
  expect(isUnauthorized(new Error(message))).toBe(isRefused);
});
