/*
 * Checks which reviewer feedback and failing checks lead to a follow-up, and when comments may
 * start one with the person away. The first three tests go through one helper that calls
 * decideFollowUp with a fixed clock and fixed marks, so each case varies just the feedback, the
 * pull request or the capabilities. The last test pipes made-up runs, newest first, through
 * summarizeCommentStreak into decideCommentWake. No state is shared beyond constant fixtures,
 * which are spread into new objects.
 */
import { expect, test } from "vitest";
import { decideCommentWake, summarizeCommentStreak } from "./comment-wakes.ts";
import type { Feedback, PullRequestDetail } from "./feedback.ts";
import { decideFollowUp } from "./follow-up-decision.ts";

const now = Date.parse("2027-01-01T12:00:00Z");
const head = "a".repeat(40);
const member = { login: "grace", isBot: false, association: "MEMBER" };
const viewer = { login: "Ada", isBot: false, association: "OWNER" };
/**
 * Sits just past each limit that decide sets: id 8 is above the comment mark 7, and an age of
 * exactly 90,000 ms is no longer below the debounce.
 */
const comment: Feedback = {
  kind: "comment",
  id: 8,
  author: member,
  body: "Rename it.",
  url: null,
  at: now - 90_000,
  reviewState: null,
  rootCommentId: 8,
  isSettled: false,
  place: null,
};
const review: Feedback = { ...comment, kind: "review", id: 6, reviewState: "changes_requested", rootCommentId: null };
/**
 * With the association NONE, a bot can be trusted for nothing but being a bot.
 */
const bot = { ...member, isBot: true, association: "NONE" };

function decide(feedback: Feedback[], more: Partial<PullRequestDetail> = {}, isOn = true) {
  // The cast lets the fixture leave out fields that the decision does not read. The login is in
  // lower case while the viewer fixture has "Ada", so matching must ignore case.
  const detail = { headSha: head, isFailing: false, viewerLogin: "ada", feedback, ...more } as PullRequestDetail;
  return decideFollowUp({
    detail,
    marks: { reviewMark: 5, commentMark: 7, handledUntil: now - 100_000, ciHandledSha: null },
    posted: new Set(["review_comment:9"]),
    capabilities: { autoFixFailingCi: isOn, addressReviewComments: isOn },
    now,
  });
}

test.each<[string, Feedback, "addressed" | "held" | "waited for" | "passed over"]>([
  ["a comment", comment, "addressed"],
  ["a comment that was handled", { ...comment, id: 7, at: now - 100_000 }, "passed over"],
  ["one that was begun before that and sent after it", { ...comment, id: 7 }, "addressed"],
  ["a comment without words", { ...comment, body: " \n" }, "passed over"],
  ["a comment of just now", { ...comment, at: now - 89_999 }, "waited for"],
  ["a contributor's comment", { ...comment, author: { ...member, association: "CONTRIBUTOR" } }, "held"],
  ["a bot's comment", { ...comment, author: bot }, "addressed"],
  ["a bot's thanks", { ...comment, author: bot, rootCommentId: 1, isSettled: true }, "passed over"],
  ["a person's reply in a settled thread", { ...comment, rootCommentId: 1, isSettled: true }, "addressed"],
  ["what an agent is known to have posted", { ...comment, id: 9 }, "passed over"],
  [
    "what says that an agent posted it",
    { ...comment, author: viewer, body: "Done.<!-- tarn-local -->" },
    "passed over",
  ],
  ["the same from somebody else", { ...comment, body: "Done.<!-- tarn-local -->" }, "addressed"],
  ["the person's comment", { ...comment, author: viewer }, "addressed"],
  ["a review that asks for changes", review, "addressed"],
  ["an approval", { ...review, reviewState: "approved" }, "passed over"],
])("%s is %s", (_, item, expected) => {
  const { address, held, marks, waitingForQuiet } = decide([item]);
  // Waiting has to be tested first, because the decision empties both lists while it waits.
  const outcome = waitingForQuiet ? "waited for" : address[0] ? "addressed" : held[0] ? "held" : "passed over";
  expect(outcome).toBe(expected);
  // Marks stay put during the wait so that the comment is found again. Otherwise they move on even
  // for what was passed over: the approval with id 6 raises the review mark from 5 to 6.
  expect(marks).toMatchObject(
    waitingForQuiet
      ? { reviewMark: 5, commentMark: 7 }
      : { reviewMark: item.kind === "review" ? 6 : 5, commentMark: item.kind === "review" ? 7 : item.id },
  );
});

test("a bot's answer is held where an outsider had asked in the same thread", () => {
  // Id 1 is below the mark and time 0 is before handledUntil, so this comment is not news itself
  // and serves purely as context for the answer.
  const outsider: Feedback = { ...comment, id: 1, rootCommentId: 1, at: 0, author: { ...member, association: "NONE" } };
  const answer: Feedback = { ...comment, rootCommentId: 1, author: bot };
  expect(decide([outsider, answer])).toMatchObject({ address: [], held: [answer] });
  expect(decide([outsider, { ...answer, author: member }])).toMatchObject({ address: [{}], held: [] });
  // Elsewhere, or later, nobody had told it what to say.
  const first = { ...outsider, author: member };
  // Id 2 is the root of another thread, and id 10 comes after the answer's id 8, so neither counts
  // as written before it.
  for (const other of [
    { ...outsider, id: 2, rootCommentId: 2 },
    { ...outsider, id: 10 },
  ])
    expect(decide([first, answer, other]).address).toContainEqual(answer);
  // The beginning of a long thread is not known.
  expect(decide([{ ...first, id: 2 }, answer])).toMatchObject({ address: [], held: [answer] });
});

test("what happens while the person wants no follow-ups is passed over for good", () => {
  expect(decide([comment, review], { isFailing: true })).toMatchObject({ failingSha: head, address: [{}, {}] });
  // The marks advance although nothing is returned, so switching the capabilities on later does
  // not bring up this feedback or this failing commit again.
  expect(decide([comment, review], { isFailing: true }, false)).toEqual({
    failingSha: null,
    address: [],
    held: [],
    waitingForQuiet: false,
    marks: { reviewMark: 6, commentMark: 8, handledUntil: now - 90_000, ciHandledSha: head },
  });
});

test("comments start ten follow-ups while the person is away, and more only when something else is new", () => {
  const run = (wake: object = { commentOnly: true, headSha: head }, more: object = {}) => ({
    id: "run",
    promptOrigin: "automation" as const,
    replaces: null,
    githubContext: { trigger: "review_feedback", repoFullName: "o/r", prNumber: 1, installationId: 0, wake },
    ...more,
  });
  const state = { headSha: head, isOwnHead: true, conflicts: false, isFailing: false };
  const wake = (runs: ReturnType<typeof run>[], more: Partial<typeof state> = {}) =>
    decideCommentWake(summarizeCommentStreak(runs), { ...state, ...more });
  const ten = Array.from({ length: 10 }, () => run());
  const commentOnly = { wake: { commentOnly: true, headSha: head }, changes: [] };

  // Nine in a row are below the cap of ten, so one more may start.
  expect(wake(ten.slice(1))).toEqual(commentOnly);
  expect(wake(ten)).toBeNull();
  // One that was begun again counts once.
  expect(wake([run({}, { id: "again", replaces: "run" }), ...ten.slice(1)])).toEqual(commentOnly);
  // The manual run ends the scan at once and leaves a count of 0. No last commit is known then,
  // and isOwnHead keeps the head from passing for a foreign push.
  expect(wake([run({}, { promptOrigin: "manual", githubContext: null }), ...ten])).toEqual(commentOnly);
  expect(wake([run({ commentOnly: false, headSha: head }), ...ten])).toEqual(commentOnly);
  // Other work that the application started says nothing of reviewers.
  expect(wake([run({}, { githubContext: null }), ...ten])).toBeNull();
  // A foreign push is decided before the cap is looked at, so a full streak does not stop it.
  expect(wake(ten, { headSha: "b", isOwnHead: false })).toMatchObject({ changes: ["foreign_push"] });
  expect(wake(ten, { headSha: "b" })).toBeNull();
  expect(wake(ten, { conflicts: true, isFailing: true })).toEqual({
    wake: { commentOnly: false, headSha: head, conflict: true, failingHeadSha: head },
    changes: ["merge_conflict", "check_failure"],
  });
  // As the oldest run it leaves the count at ten, but conflicts and failing commits are gathered
  // from the whole list, so neither is new.
  const seen = run({ commentOnly: false, headSha: head, conflict: true, failingHeadSha: head });
  expect(wake([...ten, seen], { conflicts: true, isFailing: true })).toBeNull();
});
