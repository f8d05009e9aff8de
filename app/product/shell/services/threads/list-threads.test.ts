/*
 * Checks listThreads, which searches, filters and pages thread records, and toThreadSummary, which
 * derives the fields that those filters read. Records come from thread(), whose number goes into
 * both the id and the title, so numbers() can read from the titles which threads came back and in
 * what order. Every query goes through ask(), which fills in defaults and passes the fixed NOW, so
 * no date range depends on the real clock.
 */
import { describe, expect, test } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import { listThreads, type ThreadListQuery } from "./list-threads.ts";
import { toThreadSummary } from "./to-thread-summary.ts";

const RUN = "3f2504e0-4f89-41d3-9a0c-0305e82c33a1";
/**
 * Differs from RUN in the last digit alone; it lets a case prove that the attention points to the
 * run that asked and not to the latest one.
 */
const EARLIER_RUN = "3f2504e0-4f89-41d3-9a0c-0305e82c33a2";
const NOW = new Date("2026-03-10T12:00:00Z");

/**
 * Pads to the twelve digits of an id's last group: idOf(10) ends in 000000000010.
 */
const idOf = (number: number) => `3f2504e0-4f89-41d3-9a0c-${String(number).padStart(12, "0")}`;

/**
 * The given fields are spread last and so replace the defaults. Optional flags such as isPinned
 * stay absent unless a test sets them.
 */
function thread(number: number, fields: Partial<LocalThreadSummary> = {}): LocalThreadSummary {
  return {
    id: idOf(number),
    projectId: idOf(0),
    projectName: "App",
    projectSlug: "app",
    title: `Thread ${number}`,
    modeSetting: null,
    createdAt: NOW.toISOString(),
    updatedAt: NOW.toISOString(),
    archivedAt: null,
    latestRun: null,
    ...fields,
  };
}

type Run = NonNullable<LocalThreadSummary["latestRun"]>;
/**
 * Ends as a run without error or request; its prompt holds the word "door", which the search test
 * relies on.
 */
const run = (status: Run["status"], fields: Partial<Run> = {}): Run => ({
  id: RUN,
  status,
  prompt: "Fix the door",
  error: null,
  ...fields,
});

describe("a thread stands where its latest run does", () => {
  // Each row gives a name, the latest run and the part of the summary that must follow from it.
  // The failed run shows that an error outranks a reply it asks for: the attention stays null.
  test.each<[string, Run | null, object]>([
    ["no run", null, { boardState: "conversation", attention: null, latestStatus: null }],
    ["a preparing run", run("preparing"), { boardState: "working", attention: null, latestStatus: "preparing" }],
    ["a running run", run("running"), { boardState: "working", attention: null, latestStatus: "streaming" }],
    [
      "a finished run that asks for a reply",
      run("done", { attention: "reply", attentionSummary: "Choose a colour" }),
      {
        boardState: "waiting-on-you",
        boardExplanation: { reason: "Waiting on you: Choose a colour", nextStep: null },
        attention: { kind: "response", runId: RUN, need: "reply" },
      },
    ],
    [
      "a failed run, whatever it would ask",
      run("error", { attention: "reply", error: "Gone." }),
      { boardState: "problematic", attention: null, latestError: "Gone." },
    ],
    [
      "a question of the run before a queued one",
      run("queued", { pendingAsk: "question", pendingAskRunId: EARLIER_RUN }),
      { boardState: "waiting-on-you", attention: { kind: "question", runId: EARLIER_RUN } },
    ],
  ])("%s", (_name, latestRun, expected) => {
    // Compares just the keys that a row names, so rows can leave out whatever does not matter to
    // them.
    expect(toThreadSummary(thread(1, { latestRun }))).toMatchObject(expected);
  });
});

test("a thread tells what it left uncommitted, and how its repositories stand", () => {
  const repo = {
    commitCount: 2,
    filesChanged: 3,
    additions: 9,
    deletions: 1,
    mergedToProject: false,
    hasNewerCommits: false,
    pullRequest: null,
  };
  const pullRequest = { status: "open", number: 7, url: "https://github.com/ada/shop/pull/7" } as const;
  // The first repository was merged without a pull request, the second has an open one with newer
  // commits. Two commits and nine additions each make 4 and 18. The newer commits count for the
  // pull request alone, so projectMerge still says false.
  const delivered = [
    { ...repo, mergedToProject: true },
    { ...repo, pullRequest, hasNewerCommits: true },
  ];
  expect(toThreadSummary(thread(1, { isUncommitted: true }))).toMatchObject({ boardState: "uncommitted" });
  expect(toThreadSummary(thread(1, { delivered }))).toMatchObject({
    boardState: "pr-needs-update",
    commitCount: 4,
    additions: 18,
    prNumber: 7,
    prNeedsUpdate: true,
    projectMerge: { hasNewerCommits: false },
  });
});

const ask = (records: LocalThreadSummary[], query: Partial<ThreadListQuery>) =>
  listThreads(records, { search: "", showArchived: false, limit: 20, ...query }, NOW);
/**
 * Takes the number from a title such as "Thread 12", so it works only for records that keep the
 * default title.
 */
const numbers = (records: LocalThreadSummary[], query: Partial<ThreadListQuery>) =>
  ask(records, query).threads.map(({ title }) => Number(title.split(" ")[1]));

test("a search looks into titles, project names and latest prompts", () => {
  const records = [thread(1, { projectName: "Doors" }), thread(2, { latestRun: run("done") }), thread(3)];
  // The search is trimmed and lowered to "door": thread 1 matches by its project "Doors", thread 2
  // by its prompt "Fix the door". Thread 3 has no run and thus no prompt to match.
  expect(numbers(records, { search: " DOOR " })).toEqual([1, 2]);
  expect(numbers(records, { search: "thread 3" })).toEqual([3]);
});

test("a thread's id finds it behind every filter", () => {
  // Fails each filter of the query below: it is archived, years old, not starred and has no run at
  // work.
  const archived = thread(10, { archivedAt: NOW.toISOString(), updatedAt: "2020-01-01T00:00:00Z" });
  const query = { boardState: "working", hostFilters: { dateRange: "today", starredOnly: true } } as const;
  expect(numbers([thread(1), archived], { ...query, search: archived.id.toUpperCase() })).toEqual([10]);
  // Found by a word of its title instead of its id, the archived thread is subject to the filters
  // again and drops out.
  expect(numbers([thread(1), archived], { search: "thread" })).toEqual([1]);
});

test("what is pinned, at work or waits for the person is listed beyond the newest", () => {
  const records = [
    thread(1),
    thread(2, { latestRun: run("done") }),
    thread(3, { latestRun: run("running", { pendingAsk: "question" }) }),
    thread(4),
    thread(5, { isPinned: true }),
    thread(6, { isPinned: true, archivedAt: NOW.toISOString() }),
    thread(7, { latestRun: run("queued") }),
    thread(8, { latestRun: run("done", { attention: "reply" }) }),
    thread(9, { latestRun: run("error") }),
  ];
  expect(numbers(records, { limit: 2, page: {} })).toEqual([1, 2]);
  // Threads 1 and 2 fill the page. Thread 3 is also collected as the extra one that tells of a
  // next page, but the slice cuts it off there, so it appears once. Thread 4 has no run, 6 is
  // pinned but archived, and the run of 9 has ended with nothing asked.
  expect(numbers(records, { limit: 2, page: {}, keepsCurrent: true })).toEqual([1, 2, 3, 5, 7, 8]);
});

test("filters hold together, and pinned threads may pass the date range", () => {
  const old = { updatedAt: "2025-01-01T00:00:00Z" };
  const records = [
    thread(1, { isStarred: true }),
    thread(2, { ...old, isStarred: true, isPinned: true }),
    thread(3, { ...old, isStarred: true }),
    thread(4, { projectId: idOf(9), isStarred: true }),
    thread(5),
  ];
  const hostFilters = { projectId: idOf(0), starredOnly: true, dateRange: "14d" } as const;
  // Threads 2 and 3 are too old, 4 belongs to another project and 5 is not starred.
  expect(numbers(records, { hostFilters })).toEqual([1]);
  // The exception lifts the date range for thread 2 because it is pinned; thread 3 is as old but
  // not pinned.
  expect(numbers(records, { hostFilters: { ...hostFilters, includePinnedOutsideDateRange: true } })).toEqual([1, 2]);
  // What a route carries may be of any form; a malformed filter filters nothing.
  const malformed = { projectId: "", starredOnly: "yes", dateRange: 14 } as never;
  expect(numbers(records, { hostFilters: malformed })).toHaveLength(5);
});

// A cursor counts the places already passed, so "20" begins at Thread 21. With "until" at 30
// nothing is collected beyond it, and the next cursor is null although five threads remain. "2.5"
// is no whole number and counts as 0. Without a page the cursor is undefined, not null.
test.each<[ThreadListQuery["page"], number[], string | null | undefined]>([
  [undefined, [1, 20], undefined],
  [{}, [1, 20], "20"],
  [{ cursor: "20" }, [21, 35], null],
  [{ cursor: "20", until: "30" }, [21, 30], null],
  [{ cursor: "0", until: "30" }, [1, 20], "20"],
  [{ cursor: "2.5" }, [1, 20], "20"],
])("the page %o of 35 threads goes from the first to the last of %o", (page, [first, last], nextCursor) => {
  const records = Array.from({ length: 35 }, (_, index) => thread(index + 1));
  const { threads, nextCursor: next } = ask(records, { page });
  expect([threads.at(0)?.title, threads.at(-1)?.title]).toEqual([`Thread ${first}`, `Thread ${last}`]);
  expect(next).toBe(nextCursor);
});
