/*
 * Runs `Notifications` against a temporary database and a clock that stands still until a test
 * moves it. `tell` records alerts and `shown` reads the inbox back as titles with their read
 * state, so most tests are a list of alerts and the list expected from them. Reading through
 * `list` also clears out old notifications, which the test of their retention relies on.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { localInboxSchema } from "#ipc/notifications.ts";
import { forumTopicSubject, threadSubject } from "#shared/notifications/subjects.ts";
import { temporaryThreads } from "#test/threads.ts";
import type { InboxAlert } from "./notifications.ts";
import { Notifications } from "./notifications.ts";

const DAY_MS = 24 * 60 * 60 * 1_000;
/**
 * No thread with this id is ever created, so its notifications have no thread title.
 */
const subject = threadSubject(randomUUID());

/** An inbox at a time that the test sets. */
async function inbox() {
  const stores = await temporaryThreads();
  const clock = { now: Date.parse("2026-01-01T00:00:00Z") };
  const notifications = new Notifications(stores.database, () => clock.now);
  return {
    ...stores,
    clock,
    notifications,
    // Each alert gets an event key of its own unless the test names one, so it is never taken for
    // a repeat by accident.
    tell: (title: string, alert: Partial<InboxAlert> = {}) =>
      notifications.recordAlert({ eventKey: randomUUID(), title, body: "", ...alert }),
    /** The titles, the newest first, each with whether it is read. */
    shown: () => notifications.list().items.map(({ title, readAt }) => [title, readAt !== null]),
  };
}

test("an event is told once, or never when it was settled", async () => {
  const { notifications, shown, tell } = await inbox();
  notifications.settle("run:1");
  expect(notifications.decided("run:1")).toBe(true);
  expect(notifications.decided("run:2")).toBe(false);
  expect(tell("Done", { eventKey: "run:1" })).toEqual({ recorded: false, viewing: false });
  expect(tell("Done", { eventKey: "run:2" })).toEqual({ recorded: true, viewing: false });
  // The key is already decided, so the new title is dropped and the inbox goes on showing `Done`.
  expect(tell("Changed", { eventKey: "run:2" }).recorded).toBe(false);
  expect(shown()).toEqual([["Done", false]]);
});

// The clock doesn't move here: order comes from each write being stamped at least 1 ms after the
// last. In the third case, `3` reads `1`, then `4` reads `3`. As `3` is read by then, `5` can't
// replace it despite the shared tag, and so becomes a row of its own and reads `4`.
test.each<[string, [string, Partial<InboxAlert>][], [string, boolean][]]>([
  [
    "alerts of the same moment keep their order",
    [
      ["1", {}],
      ["2", {}],
      ["3", {}],
    ],
    [
      ["3", false],
      ["2", false],
      ["1", false],
    ],
  ],
  [
    "a tag's unread notification is replaced",
    [
      ["1", { tag: "t" }],
      ["2", {}],
      ["3", { tag: "t" }],
    ],
    [
      ["3", false],
      ["2", false],
    ],
  ],
  [
    "a newer notification reads the older ones of its subject, but no mention",
    [
      ["1", { subject }],
      ["2", { subject, kind: "mention" }],
      ["3", { subject, tag: "t" }],
      ["4", { subject }],
      ["5", { subject, tag: "t" }],
    ],
    [
      ["5", false],
      ["4", true],
      ["3", true],
      ["2", false],
      ["1", true],
    ],
  ],
  [
    "a replaced notification reads the others of its subject",
    [
      ["1", { subject, tag: "t" }],
      ["2", { tag: "u" }],
      ["3", { subject, tag: "t" }],
    ],
    [
      ["3", false],
      ["2", false],
    ],
  ],
  [
    "a mention reads nothing, and stays as it was when it comes again",
    [
      ["1", { subject }],
      ["2", { subject, tag: "t", kind: "mention" }],
      ["3", { subject, tag: "t", kind: "mention" }],
    ],
    [
      ["2", false],
      ["1", false],
    ],
  ],
  [
    "a mention takes the place of a notification",
    [
      ["1", { tag: "t" }],
      ["2", { tag: "t", kind: "mention" }],
    ],
    [["2", false]],
  ],
])("%s", async (_name, alerts, expected) => {
  const { shown, tell } = await inbox();
  // `recorded` speaks of the event, not of a row: a repeated mention is recorded too, though it
  // leaves the inbox as it was.
  for (const [title, alert] of alerts) expect(tell(title, alert).recorded).toBe(true);
  expect(shown()).toEqual(expected);
});

test("what the person looks at is read, except a mention", async () => {
  const { clock, notifications, shown, tell } = await inbox();
  tell("Before", { subject });
  tell("Name", { subject, kind: "mention" });
  // One, not two: looking at the subject reads `Before` but leaves the mention.
  expect(notifications.setViewing(subject, true)).toBe(1);
  // The last millisecond in which the view counts; at 30,000 ms exactly it has lapsed.
  clock.now += 29_999;
  expect(tell("Seen", { subject })).toEqual({ recorded: true, viewing: true });
  // The alert is in view, yet being a mention it is still stored unread.
  expect(tell("Name again", { subject, kind: "mention" }).viewing).toBe(true);
  clock.now += 1;
  expect(notifications.isViewing(subject)).toBe(false);
  expect(tell("Later", { subject }).viewing).toBe(false);
  expect(shown()).toEqual([
    ["Later", false],
    ["Name again", false],
    ["Seen", true],
    ["Name", false],
    ["Before", true],
  ]);

  notifications.setViewing(subject, true);
  expect(notifications.setViewing(subject, false)).toBe(0);
  expect(notifications.isViewing(subject)).toBe(false);
});

test("notifications are marked read by subject, by id or all", async () => {
  const { notifications, tell } = await inbox();
  tell("Topic", { subject: forumTopicSubject(randomUUID()) });
  tell("Name", { subject, kind: "mention" });
  tell("Done", { subject });
  // Only `Done` counts, since `Topic` has another subject and `Name` is a mention.
  expect(notifications.markRead({ subject })).toBe(1);
  const ids = notifications.list().items.map(({ id }) => id);
  // An empty list of ids reads nothing; it doesn't stand for all.
  expect(notifications.markRead({ ids: [] })).toBe(0);
  // The newest two are `Done`, which is read already, and `Name`, which an id does reach although
  // it is a mention. `Topic` is left for the last call.
  expect(notifications.markRead({ ids: ids.slice(0, 2) })).toBe(1);
  expect(notifications.unreadCount()).toBe(1);
  expect(notifications.markRead({ all: true })).toBe(1);
});

test("a read notification goes after 30 days; mentions and unread ones stay", async () => {
  const { clock, notifications, shown, tell } = await inbox();
  tell("Read");
  tell("Name", { kind: "mention" });
  notifications.markRead({ all: true });
  tell("Unread");
  // `Read` was written at the clock's start, so the limit now falls exactly on it, and only what
  // is older goes. One millisecond more removes it.
  clock.now += 30 * DAY_MS;
  expect(shown()).toHaveLength(3);
  clock.now += 1;
  expect(shown()).toEqual([
    ["Unread", false],
    ["Name", true],
  ]);
});

test("a page of 200 fits its reply, whatever was stored", async () => {
  const { notifications, start, sqlite, tell } = await inbox();
  const { id } = start({ title: "Login" }).thread;
  const long = { subject: threadSubject(id), body: "b".repeat(10_001), anchor: "a b" };
  // Each alert reads the one before it on the same subject, so of these 200 only the last is
  // unread. With `Gone` and `Odd` that makes 3, counted over all 202 rows and not just the page.
  for (let count = 0; count < 200; count++) tell("😀".repeat(1_001), long);
  tell("Gone", { subject });
  tell("Odd", { subject: "run:1" });

  // Parsing throws if a text is over its limit, so this line alone checks all 200 items.
  const { items, unreadCount } = localInboxSchema.parse(notifications.list(200));
  expect([items.length, unreadCount]).toEqual([200, 3]);
  // `run:1` is no valid subject and `a b` no valid anchor, so both come out as null. The title is
  // cut to 1,000 whole emoji, none of them split.
  expect(items.slice(0, 3)).toMatchObject([
    { title: "Odd", subject: null, threadTitle: null },
    { title: "Gone", subject, threadTitle: null },
    { title: "😀".repeat(1_000), anchor: null, threadTitle: "Login" },
  ]);
  // A thread's title is read afresh with each list, so it has to be cut there as well.
  sqlite.prepare("UPDATE threads SET title = ?").run("t".repeat(501));
  localInboxSchema.parse(notifications.list());
});
