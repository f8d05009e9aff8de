/*
 * Checks the limits and defaults of the schemas that carry preview requests, answers and prompt
 * contexts, and the descriptions that the state check exports as JSON Schema. Accepted and refused
 * samples sit side by side, so a loosened or tightened rule shows up as a flipped result.
 */
import { expect, test } from "vitest";
import { browserStateCheckSchema } from "./browser-check.ts";
import {
  previewBrowserClientResultSchema,
  previewBrowserRequestSchema,
  previewPromptContextSchema,
} from "./preview-browser.ts";

const tab = { id: "1", label: "App", owner: "user", agentAccess: true, active: true, url: "https://app.test/" };

// The tabs are one object repeated: the schema limits their number but doesn't ask for distinct
// ids. The clientId has no valid version digit, which the shared id schema permits.
test("a prompt brings at most eight preview tabs", () => {
  const context = (tabs: number) => ({
    clientId: "0f0e0d0c-0b0a-0908-0706-050403020100",
    activeTabId: "1",
    tabs: Array(tabs).fill(tab),
  });
  expect(previewPromptContextSchema.safeParse(context(8)).success).toBe(true);
  expect(previewPromptContextSchema.safeParse(context(9)).success).toBe(false);
});

// A path starts with exactly one slash, since "//evil.example" would lead to another host. "drag"
// is no kind of the union, so its valid selector doesn't help.
test.each<[accepted: boolean, step: object]>([
  [true, { kind: "type", selector: "#name", value: "" }],
  [true, { kind: "wait", for: "quiet", quiet_ms: 2_000 }],
  [true, { kind: "assert_state", selector: "ref=12", count: 0 }],
  [false, { kind: "click", selector: "" }],
  [true, { kind: "goto", url: "/login?next=/" }],
  [false, { kind: "goto", url: "//evil.example" }],
  [false, { kind: "goto", url: "file:///etc/passwd" }],
  [false, { kind: "assert_state", ms: 20_001 }],
  [false, { kind: "assert", text: "Saved", min_duration_ms: 499 }],
  [false, { kind: "drag", selector: "#name" }],
])("accepted %s: a request with the step %j", (accepted, step) => {
  expect(previewBrowserRequestSchema.safeParse({ steps: [step] }).success).toBe(accepted);
});

// The unknown key is stripped rather than refused, and `ok` is the one field an answer must have.
test("a request and a bare answer fill in their lists", () => {
  expect(previewBrowserRequestSchema.parse({ more: 1 })).toEqual({ steps: [] });
  expect(previewBrowserClientResultSchema.parse({ ok: true })).toMatchObject({ html: "", steps: [], consoleLogs: [] });
});

test("the state check documents itself to the agents", () => {
  expect(browserStateCheckSchema.toJSONSchema()).toMatchObject({
    description: expect.stringMatching(/^Check actual state, not just a label\./),
    properties: {
      min_duration_ms: { description: expect.stringMatching(/reported in narrationWarnings\.$/) },
      for_ms: { description: expect.stringContaining("delayed resets") },
    },
  });
});
