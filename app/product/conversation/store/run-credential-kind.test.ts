/*
 * Runs a table of engines, credentials and authors through the function, always as the viewer
 * "me".
 */
import { expect, test } from "vitest";
import { runCredentialKind } from "./run-credential-kind.ts";

const viewer = { userId: "me", name: null, email: null, avatarUrl: null };
const chatgpt = { credentialKind: "oauth-chatgpt", credentialScope: "user" } as const;

// An org credential counts even without an author, while hosted and user-scoped access needs the
// viewer to be the author.
test.each([
  ["claude-code:hosted/sonnet", {}, { kind: "hosted" }],
  ["claude-code:hosted/sonnet", { author: null }, { kind: "passive" }],
  ["claude-code:sonnet", {}, { kind: "passive" }],
  ["codex:gpt", chatgpt, { kind: "oauth", scope: "user" }],
  ["codex:gpt", { ...chatgpt, author: { ...viewer, userId: "other" } }, { kind: "passive" }],
  ["codex:gpt", { ...chatgpt, credentialScope: "org", author: null }, { kind: "oauth", scope: "org" }],
  ["codex:gpt", { credentialKind: "desktop-local" }, { kind: "passive" }],
  ["", {}, null],
] as const)("%s with %o", (engineId, run, kind) => {
  // The row is spread last and overrides these defaults, so an empty row is the viewer's own run.
  const plain = { credentialKind: null, credentialScope: null, author: viewer };
  expect(runCredentialKind({ engineId, ...plain, ...run }, "me")).toEqual(kind);
});
