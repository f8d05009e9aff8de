/*
 * Checks which availabilities a classifier status may carry; the loading state must bring its
 * message, because the schema applies `required()` to it.
 */
import { expect, test } from "vitest";
import { classifierStatusSchema } from "./classifier.ts";

/**
 * No selection and no options are valid, so availability alone decides each case.
 */
const status = { selection: null, options: [] };

test.each([
  ["ready", { state: "ready" }, true],
  ["loading, with what it waits for", { state: "loading", message: "Checking the classifier model…" }, true],
  ["loading without a word", { state: "loading" }, false],
  [
    "unavailable, with what may help",
    { state: "unavailable", reason: "offline", message: "", recovery: "start" },
    true,
  ],
])("the classifier's model is %s", (_case, availability, fits) => {
  expect(classifierStatusSchema.safeParse({ ...status, availability }).success).toBe(fits);
});
