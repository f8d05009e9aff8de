/*
 * Sends requests through the run contracts and compares what arrives with what was sent, a refusal
 * or a message in words. Small valid fixtures are spread into each case and changed in one place,
 * so a refusal can be traced to that change. The cases cover submitting, answering, the fields
 * that take no null, and worker controls.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { runs } from "./runs.ts";

const id = "11111111-2222-3333-4444-555555555555";
const submission = { threadId: id, runId: id, intent: { prompt: "Fix the login" } };
/**
 * The size agrees with the data: eight base64 characters with one pad hold 2 × 3 − 1 = 5 bytes.
 */
const file = { filename: "a.txt", mediaType: "text/plain", byteSize: 5, url: "data:text/plain;base64,aGVsbG8=" };
const preview = { clientId: id, activeTabId: "1", tabs: [] };

// Unknown fields fare differently by place: in the intent they refuse the whole request, while in
// run settings and the preview they are dropped and the rest arrives.
test.each([
  ["a prompt alone", {}, submission],
  ["files", { attachments: [file] }, { ...submission, attachments: [file] }],
  ["five files", { attachments: Array(5).fill(file) }, expect.any(Object)],
  ["an empty list of files", { attachments: [] }, refused],
  ["six files", { attachments: Array(6).fill(file) }, refused],
  ["run settings that are cleared", { runSettings: null }, { ...submission, runSettings: null }],
  [
    "run settings with a field of another version",
    { runSettings: { brevity: "terse", colour: "red" } },
    { ...submission, runSettings: { brevity: "terse" } },
  ],
  ["an intent with an unknown field", { intent: { ...submission.intent, colour: "red" } }, refused],
  [
    "a preview with an unknown field",
    { intent: { ...submission.intent, previewContext: { ...preview, colour: "red" } } },
    { ...submission, intent: { ...submission.intent, previewContext: preview } },
  ],
  [
    "a terminal's own variable",
    { intent: { prompt: "Go", shellEnv: { PWD: "/" } } },
    "Tarn sets this variable itself.",
  ],
])("a prompt is submitted with %s", (_case, change, expected) => {
  const request = received(runs["runs.submit"], { ...submission, ...change });
  // This comparison treats a key that holds undefined like an absent one, so the keys are compared
  // separately below.
  expect(request).toEqual(expected);
  // A field that was left out stays out: null, absent and empty say different things.
  if (typeof request === "object") expect(Object.keys(request!)).toEqual(Object.keys({ ...submission, ...change }));
});

const approval = { token: "t", decision: "approve" };
const answer = { token: "t", decision: "answer", text: "" };

// The decision picks the shape: an approval may carry "always" but no text, and an answer must
// carry a text, even an empty one, but no "always".
test.each([
  ["an empty text", answer, { runId: id, answer }],
  [
    "an approval for every later request",
    { ...approval, always: true },
    { runId: id, answer: { ...approval, always: true } },
  ],
  ["an approval with a text", { ...approval, text: "Yes" }, refused],
  ["a text for every later request", { ...answer, always: true }, refused],
  ["an answer to nothing", { ...answer, token: "" }, refused],
])("a run is answered with %s", (_case, given, expected) => {
  expect(received(runs["runs.answer"], { runId: id, answer: given })).toEqual(expected);
});

// The const assertion keeps the names literal, so that they can index the contracts by type.
test.each([
  ["runs.setMode", { threadId: id, mode: null }],
  ["runs.contextualAsk", { threadId: id, runId: id, prompt: "Why?", contextualFollowupOfRunId: null }],
] as const)("%s takes no null", (name, request) => {
  expect(received(runs[name], request)).toEqual(refused);
});

test("a worker's control without its message says what is missing", () => {
  const control = { id, workerId: "w", action: "message" };
  expect(received(runs["runs.workerControl"], { queryId: id, control })).toBe("A message is required");
});
