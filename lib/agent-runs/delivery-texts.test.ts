import { expect, test } from "vitest";
import { commitIdentityEnv, resolveCommitIdentityFromUser } from "../auth/commit-identity.ts";
import { derivePromptSlug, slugifyPromptForBranch } from "./branch-name.ts";
import { buildPrConflictResolutionPrompt } from "./conflict-resolution-prompt.ts";
import { type MergePorts, mergeWithRecovery } from "./merge-recovery.ts";
import { fallbackPrMetadata } from "./pr-body.ts";
import { parseGithubFullName, withoutCredentials } from "./pr-stage/github-full-name.ts";

test.each([
  ["Fix the login page!", "fix-the-login-page"],
  ["Füge naïve Prüfung hinzu, bitte jetzt", "fu-ge-nai-ve-pru"],
  ["…?! 猫", "thread"],
  ["internationalisation of every administration page", "internationalisation-of-every"],
  ["x".repeat(40), "x".repeat(32)],
])("%s names a branch %s", (prompt, slug) => {
  expect(derivePromptSlug(prompt)).toBe(slug);
  expect(slugifyPromptForBranch(prompt).replace(/[0-9a-f]{4}$/, "")).toBe(`tarn/${slug}-`);
});

test.each([
  [{ git_commit_name: "Ada\r\nL.", git_commit_email: " ada@example.com ", name: "A" }, "Ada L.", "settings"],
  [{ git_commit_name: "Ada", git_commit_email: "\n", name: "A", email: "a@example.com" }, "A", "profile"],
  [{ git_commit_name: "Ada", name: null }, "TarnWick", "fallback"],
])("commits are made in a whole name: %j", (user, name, source) => {
  const identity = resolveCommitIdentityFromUser(user);
  expect(identity).toMatchObject({ name, source });
  expect(commitIdentityEnv(identity)).toMatchObject({ GIT_AUTHOR_NAME: name, GIT_COMMITTER_EMAIL: identity.email });
});

test("what git said of a conflict is quoted line by line", () => {
  const prompt = buildPrConflictResolutionPrompt("\nCONFLICT in $& a.ts\n\nAutomatic merge failed\n", "project");
  expect(prompt).toContain("### Git output\n\n> CONFLICT in $& a.ts\n> \n> Automatic merge failed\n\n## Resolution");
});

type Outcome = "merged" | "behind";
const ports = (outcomes: Outcome[], more: Partial<MergePorts<Outcome, string>> = {}): MergePorts<Outcome, string> => ({
  merge: async () => outcomes.shift()!,
  isBehind: (outcome) => outcome === "behind",
  target: () => "main",
  updateFromBase: async () => ({ status: "updated", value: "tip" }),
  ...more,
});
const conflict = { updateFromBase: async () => ({ status: "conflict", message: "In a.ts." }) as const };

test.each<[string, MergePorts<Outcome, string>, object]>([
  ["lands at once", ports(["merged"]), { status: "landed" }],
  ["lands after an update", ports(["behind", "merged"]), { status: "landed", outcome: "merged" }],
  ["moves again", ports(["behind", "behind"]), { message: expect.stringContaining("main moved again") }],
  ["conflicts by itself", ports(["behind"], conflict), { message: "Updating from base hit conflicts. In a.ts." }],
  [
    "conflicts when asked for",
    ports(["behind"], { ...conflict, resolveConflict: async () => "run" }),
    { status: "resolving", resolutionRunId: "run" },
  ],
  [
    "cannot be updated",
    ports(["behind"], { updateFromBase: async () => ({ status: "failed", message: "Offline." }) }),
    { status: "update-failed", message: "Could not update from base automatically. Offline." },
  ],
])("a merge that %s", async (_, merge, result) => {
  expect(await mergeWithRecovery(merge)).toMatchObject(result);
});

const commits = [{ shortSha: "a1b2c3d", message: "\nfeat: add a login\n\nWhy" }];
test.each([
  ["\n  Add a login?!\nSoon.", [], "Add a login"],
  ["???", [], "???"],
  ["Make it look like [Image 1: login.png]", commits, "feat: add a login"],
  ["See attached pasted context: a.txt", [], "Tarn changes"],
  ["word ".repeat(20), [], `${"word ".repeat(14).trim()}…`],
  ["x".repeat(100), [], `${"x".repeat(71)}…`],
])("a pull request for %j has a title that others understand", (prompt, commits, title) => {
  expect(fallbackPrMetadata(prompt, commits).title).toBe(title);
});

test.each([
  ["https://ada:secret@github.com/Ada/app.git", "Ada/app"],
  ["git@GitHub.com:ada/app.js.git/", "ada/app.js"],
  ["ssh://git@github.com/ada/app", "ada/app"],
  ["https://github.com/ada/app/tree", null],
  ["https://github.com.example.com/ada/app", null],
  ["https://example.com/github.com/ada/app", null],
  ["ada/app", null],
  ["", null],
])("%s is %s on GitHub", (url, fullName) => {
  expect(parseGithubFullName(url)).toBe(fullName);
  expect(withoutCredentials(`fatal: ${url}`)).not.toContain("secret");
});
