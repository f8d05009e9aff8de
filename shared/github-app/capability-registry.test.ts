import { expect, test } from "vitest";
import { normalizeGithubCapabilities } from "./capability-registry.ts";

const defaults = {
  autoFixFailingCi: true,
  addressReviewComments: true,
  prCommentCommands: false,
  securityAlertFix: false,
};

test.each([
  ["nothing", undefined, {}],
  ["null", null, {}],
  ["a list", [false, false], {}],
  ["a number", 5, {}],
  ["no choices", { autoFixFailingCi: "no", extra: true }, {}],
  [
    "choices",
    { autoFixFailingCi: false, prCommentCommands: true },
    { autoFixFailingCi: false, prCommentCommands: true },
  ],
])("the capabilities with %s stored", (_case, stored, changed) => {
  expect(normalizeGithubCapabilities(stored)).toEqual({ ...defaults, ...changed });
});
