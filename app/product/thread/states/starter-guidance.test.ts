/*
 * Gives `starterGuidance` a project on a fresh sandbox and compares the heading, the states of the
 * steps in their order, and the text of the second step, the one about the sandbox.
 */
import { expect, test } from "vitest";
import { starterGuidance } from "./starter-guidance.ts";

test.each([
  [false, false, ["done", "active", "waiting"], "Tarn is setting up the code and launching the app."],
  [true, true, ["done", "done", "active"], "This thread’s own sandbox is up."],
  [true, false, ["done", "done", "done"], "The app is running in this thread’s own sandbox."],
])("with a preview: %s, while the app starts: %s", (hasPreview, appStarting, states, sandbox) => {
  const { steps, heading } = starterGuidance({ kind: "sandbox", projectName: "Shop", hasPreview, appStarting });
  expect(heading).toBe("Starting Shop");
  expect(steps.map(({ state }) => state)).toEqual(states);
  expect(steps[1]!.text).toBe(sandbox);
});
