/*
 * Checks how a run's family, tools and attendance settle the question channel, how its mode
 * settles the read-only shell flag, and that an unknown tool name stops the derivation.
 */
import { expect, test } from "vitest";
import { deriveLocalSurface } from "./run-surface.ts";

test.each([
  ["codex", [], true, "request_user_input"],
  ["codex", [], false, "unattended"],
  ["claude-code", ["AskUser"], true, "AskUser"],
  ["api", ["AskUser"], false, "unattended"],
  ["api", ["Read"], true, "unattended"],
] as const)(
  "a run of %s with the tools %j that is interactive: %s asks through %s",
  (family, tools, attended, channel) => {
    expect(deriveLocalSurface(family, "implementing", tools, [], attended).questionChannel).toBe(channel);
  },
);

test("a shell is a read-only one where the run may change nothing", () => {
  expect(deriveLocalSurface("api", "asking", ["Bash"]).readOnlyShell).toBe(true);
  expect(deriveLocalSurface("api", "implementing", ["Bash"]).readOnlyShell).toBe(false);
});

test("an agent's tools carry the names of the catalog", () => {
  // `Read` passes and is absent from the message, which lists the unknown names in the order
  // given. The "api" family would not throw here.
  expect(() => deriveLocalSurface("codex", "asking", ["Read", "workspace_read", "x"])).toThrow(
    "codex catalogs use canonical desktop tool names; unknown: workspace_read, x",
  );
});
