import { expect, test } from "vitest";
import { buildCommitMessage, ensureCoauthorTrailer, parseCommitMessage } from "./commit-message.ts";

const subject = "fix(cart)!: keep hats";

test.each([
  ["alone", subject, { subject }],
  ["with a reason", `${subject}\n\nThey went\nwith the session.\n`, { subject, body: "They went\nwith the session." }],
  ["after a preamble, in quotes", `Here it is:\n\`${subject}\``, { subject }],
  ["in a fence", `\`\`\`text\n${subject}\n\nWhy\n\`\`\``, { subject, body: "Why" }],
  ["too long", `docs: ${"x".repeat(200)}`, { subject: `docs: ${"x".repeat(114)}` }],
  ["with a capital", "Fix: keep hats", null],
  ["without a blank", "fix:keep hats", null],
  ["with a blank before its scope", "fix (cart): keep hats", null],
])("a model's message %s", (_, answer, message) => {
  expect(parseCommitMessage(answer)).toEqual(message);
});

test("the application is named as a co-author once", () => {
  const text = ensureCoauthorTrailer(buildCommitMessage({ subject: `${subject}\n`, body: " Why \n" }));
  expect(text).toBe(`${subject}\n\nWhy\n\nCo-authored-by: TarnWick <commits@tarnwick.invalid>`);
  expect(ensureCoauthorTrailer(text.toUpperCase())).toBe(text.toUpperCase());
  expect(ensureCoauthorTrailer("")).toBe("Co-authored-by: TarnWick <commits@tarnwick.invalid>");
});
