/*
 * Checks explainRunFailure with a table of errors and, for overload, with one error under
 * different engine ids. The expectations name just the fields that a row is about, so other fields
 * of an explanation can change without breaking it.
 */
import { expect, test } from "vitest";
import { budgetRefusal } from "#shared/product/api-budget.ts";
import { explainRunFailure } from "./explain-run-failure.ts";

/**
 * Has to equal the message for LOCAL_INTERRUPTED word for word: one row feeds it in as the error's
 * own text and expects no detail, because the text would add nothing.
 */
const QUIT = "Tarnwick quit before this run finished. Your prompt is kept. Retry to run it again.";

// The row with toString guards the lookup by code: a plain property read would find the method
// that objects inherit and take it for an explanation.
test.each([
  [
    { code: "", message: " " },
    { title: "Run failed", message: "The run stopped with an error.", code: null },
  ],
  [
    { code: "MASTRA_ERROR", message: "Error: no route" },
    { message: "no route", code: "MODEL_STREAM_ERROR" },
  ],
  [
    { code: "LOCAL_INTERRUPTED", message: QUIT },
    { message: QUIT, detail: null, actions: ["retry"] },
  ],
  [
    { code: "LOCAL_INTERRUPTED", message: "Quit." },
    { message: QUIT, detail: "Quit." },
  ],
  [
    { code: "LOCAL_INTERRUPTED", message: "Tarnwick closed before this run started. Retry to run it." },
    { title: "The run never started", message: expect.stringContaining("nothing was changed"), actions: ["retry"] },
  ],
  [
    { code: "NEW_PROJECT_CLASSIFIER_FALLBACK", message: "" },
    { detail: null, actions: [] },
  ],
  [
    {
      code: "LOCAL_RUN_FAILED",
      message: budgetRefusal("the daily API budget of $20.00 has been reached", "to continue"),
    },
    {
      message: expect.stringMatching(/^The daily API budget of \$20\.00 has been reached\./),
      actions: ["budgets", "retry", "change-model"],
    },
  ],
  [
    { code: null, message: "This project came back from a backup. Use Locate folder in Settings → Projects." },
    { title: "Run failed", actions: ["locate-folder", "retry"] },
  ],
  [
    { code: "toString", message: "Odd" },
    { title: "Run failed", message: "Odd" },
  ],
])("%j", (error, explanation) => {
  expect(explainRunFailure(error)).toMatchObject(explanation);
});

test("an overloaded provider is named, and its own words are the detail", () => {
  // The word Overloaded in the answer makes the match. The type overloaded_error doesn't, since an
  // underscore leaves no word boundary.
  const message = 'API Error: 529 {"type":"error","error":{"type":"overloaded_error","message":"Overloaded"}}';
  const told = (engineId: string) => explainRunFailure({ code: "CLAUDE_CODE_API_ERROR", message }, engineId);
  expect(told("claude-code:opus")).toMatchObject({
    title: "Anthropic is temporarily overloaded",
    detail: "Overloaded",
    message: expect.stringMatching(/^Anthropic’s model service .* or switch to a different Anthropic model\.$/),
  });
  // An empty engine id counts as none, so the provider stays unnamed.
  expect(told("").title).toBe("The model provider is temporarily overloaded");
});
