/*
 * Parses sample requests, replies and stored preferences with the schemas behind the `app`
 * operations, and reads the policy text for visual replies. No operation is carried out: a case
 * passes or fails on the schema or the string alone. Length limits are tested in pairs, the
 * longest text that fits and one character more.
 */
import { expect, test } from "vitest";
import { visualReplyFrameContentSecurityPolicy } from "#shared/transcript/sandboxed-frames.ts";
import { app, conversationPreferencesSchema, DEFAULT_PREFERENCES } from "./app.ts";

test.each([
  ["app.controller.retry", { now: true }, false],
  ["app.openExternal", { url: "x".repeat(2_048) }, true],
  ["app.openExternal", { url: "x".repeat(2_049) }, false],
  ["app.preferences.patch", {}, true],
  ["app.preferences.patch", { showDiffs: false, defaultModeSetting: null }, true],
  ["app.preferences.patch", { fontSize: 12 }, false],
  ["app.sandboxedFrame", { kind: "wireframe", document: "x".repeat(2_000_000) }, true],
  ["app.sandboxedFrame", { kind: "wireframe", document: "x".repeat(2_000_001) }, false],
  ["app.sandboxedFrame", { kind: "artifact", document: "x" }, false],
] as const)("%s %.60o", (name, request, fits) => {
  expect(app[name].request.safeParse(request).success).toBe(fits);
});

test("preferences keep a model selection and drop what it does not name", () => {
  // `engineId` is extra on an automatic selection. Parsing succeeds and leaves it out, whereas an
  // unknown preference such as `fontSize` is refused.
  const stored = { ...DEFAULT_PREFERENCES, defaultModelSelection: { kind: "auto", engineId: "codex:a" } };
  expect(conversationPreferencesSchema.parse(stored).defaultModelSelection).toEqual({ kind: "auto" });
  // Stored preferences must name every field; only the patch schema makes them optional.
  expect(conversationPreferencesSchema.safeParse({ showThinking: true }).success).toBe(false);
});

test("a sandboxed document is served on the app scheme only", () => {
  const { reply } = app["app.sandboxedFrame"];
  // `0a` 32 times makes the 64 hex digits that the URL pattern wants before its end, so a further
  // `/x` no longer matches.
  const path = `app/api/sandboxed-frames/visual-reply/${"0a".repeat(32)}`;
  const fits = (url: string) => reply.safeParse({ url }).success;
  expect([fits(`tarn-local://${path}`), fits(`https://${path}`), fits(`tarn-local://${path}/x`)]).toEqual([
    true,
    false,
    false,
  ]);
});

test("a visual reply runs its own scripts in a sandbox, connects nowhere and stays in the window's frames", () => {
  const policy = visualReplyFrameContentSecurityPolicy("tarn-local://app").split("; ");
  // The first and last directives are compared by position, so reordering the policy fails here
  // even if its content stays the same.
  expect(policy[0]).toBe("sandbox allow-scripts");
  expect(policy).toContain("connect-src 'none'");
  expect(policy.at(-1)).toBe("frame-ancestors tarn-local://app");
});
