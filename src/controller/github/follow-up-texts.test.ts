/*
 * Checks how review text is shortened for agents and how new activity joins a follow-up that
 * waits. The folding test feeds one result back in as the next input, so it also covers what
 * repeated folding must not duplicate.
 */
import { expect, test } from "vitest";
import type { DigestItem } from "./activity-digest.ts";
import { foldActivity } from "./fold-activity.ts";
import { digestExcerpt, trimReviewBody } from "./review-text.ts";

const fold = (summary: string, inside = "x") => `<details open><summary><b>${summary}</b></summary>${inside}</details>`;

// The rows cover blank lines and trailing rules, Windows line ends, tool sections that go even
// when nested in one that stays, and unbalanced tags, which leave the body as it was.
test.each([
  ["Good.\n\n\n\nNow rename it.\n\n---\n---\n", "Good.\n\nNow rename it."],
  ["Good.\r\nNow rename it.\r\n", "Good.\nNow rename it."],
  [`Rename it.${fold("🤖 Prompt for AI agents", fold("More"))}`, "Rename it."],
  [`A${fold("Why", `B${fold("Learnings")}C`)}D`, `A${fold("Why", "BC")}D`],
  [`A</details>B<details>C${fold("Commits")}`, `A</details>B<details>C${fold("Commits")}`],
  ["Rename it.<!-- tarn-local -->\n[🪄 Fix it](https://x.example) on this PR", "Rename it."],
  [` ${fold("Review info")} `, fold("Review info")],
])("of a review's words %j agents read %j", (body, said) => {
  expect(trimReviewBody(body)).toBe(said);
});

test("an excerpt is one short line", () => {
  expect(digestExcerpt("<b>Rename</b>\n  it.")).toBe("Rename it.");
  // A hundred words of input end as forty and an ellipsis: 39 × 5 + 5 = 200 characters.
  expect(digestExcerpt("word ".repeat(100))).toMatch(/^(?:word ){39}word…$/);
});

const context = { trigger: "ci_failure", repoFullName: "o/r", prNumber: 1, installationId: 0 };
const key = { repoFullName: "o/r", number: 2 };
const item: DigestItem = {
  kind: "review_comment",
  id: "7",
  key,
  author: "ada",
  excerpt: "No.",
  url: "https://x/(a b)",
};
/**
 * Names the same comment as `item`, on pull request 2, while `context` is about pull request 1.
 * The folded context must therefore move to 2.
 */
const reviewTargets = [{ repoFullName: "o/r", prNumber: 2, commentId: 7 }];

test("what joins a waiting follow-up is in its prompt, or starts a run of its own", () => {
  const add = (prompt: string, githubContext: object = context) =>
    foldActivity({ prompt, githubContext }, { items: [item], reviewTargets });
  const folded = add("Fix it.\n")!;
  expect(folded.prompt).toMatch(/^Fix it\.\n\n---\n\n## More GitHub activity\n\n.*## Review feedback/s);
  // The space and parentheses are percent-encoded, or the first ")" in the address would end the
  // Markdown link.
  expect(folded.prompt).toContain(
    '- Review comment 7 on `o/r` #2 by @ada: "No." ([open](https://x/%28a%20b%29))\n[END',
  );
  // The run answers this comment unless it names another, so pull request and comment belong together.
  expect(folded.githubContext).toMatchObject({
    trigger: "review_feedback",
    ...reviewTargets[0],
    targets: reviewTargets,
    digestCount: 1,
  });
  // Folding the same item again counts it in the digest, but adds neither a second target nor a
  // second set of instructions.
  const again = add(folded.prompt, folded.githubContext as object)!;
  expect(again.githubContext).toMatchObject({ targets: reviewTargets, digestCount: 2 });
  expect(again.prompt.match(/## Review feedback/g)).toHaveLength(1);

  // Near the size limit only a one-line summary still fits. With 90 characters less room not even
  // that does, and null makes the caller start a separate run.
  expect(add("x".repeat(31_900))?.prompt).toMatch(/## More GitHub activity\n\n- 1 more: review comment 7$/);
  expect(add("x".repeat(31_990))).toBeNull();
  expect(add("Discuss it.", { ...context, trigger: "review_feedback", resolutionAllowed: false })).toBeNull();
  expect(add("Go on.", { events: [] })).toBeNull();
});
