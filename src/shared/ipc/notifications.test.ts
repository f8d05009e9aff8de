/*
 * Pins which notification subjects, read requests and stored preferences are accepted. Subjects go
 * through the string helpers first, then through the request schemas that rely on the same kind of
 * subject, and the last test covers stored data, which is treated more loosely than requests.
 */
import { expect, test } from "vitest";
import { threadIdOfSubject, threadSubject, topicIdOfSubject } from "#shared/notifications/subjects.ts";
import { notificationPreferencesSchema, notifications } from "./notifications.ts";

/**
 * Mixes upper and lower case, so a helper that changed the case of an id would fail the
 * comparisons below.
 */
const ID = "0A000000-0000-5000-0000-00000000000b";

test("a subject names its thread or its forum topic as written", () => {
  expect([threadIdOfSubject(threadSubject(ID)), topicIdOfSubject(threadSubject(ID))]).toEqual([ID, null]);
  expect([threadIdOfSubject(`THREAD:${ID}`), topicIdOfSubject(`topic:${ID}`)]).toEqual([ID, ID]);
  // The last two strings hold a full subject plus extra text, so a match on part of the string is
  // not enough.
  expect([null, undefined, "", `thread:${ID} `, `a thread:${ID}`].map(threadIdOfSubject)).toEqual(Array(5).fill(null));
});

const { request } = notifications["notifications.markRead"];

test.each([
  ["some ids", { ids: [ID] }, true],
  ["no ids", { ids: [] }, false],
  ["all", { all: true }, true],
  ["not all", { all: false }, false],
  ["ids and all", { ids: [ID], all: true }, false],
  ["a forum topic", { subject: `topic:${ID}` }, true],
])("marking %s read: %o", (_name, marked, fits) => {
  // The members of the union are strict, which is why ids together with all fits none of them.
  expect(request.safeParse(marked).success).toBe(fits);
});

test("a subject of another kind is refused in its own words", () => {
  const words = ["Not a thread or forum topic subject."];
  const subject = `project:${ID}`;
  // Comparing the whole list shows that the union passes on the subject's own message, not a
  // general one.
  expect(request.safeParse({ subject }).error?.issues.map((issue) => issue.message)).toEqual(words);
  const viewing = notifications["notifications.setViewing"].request.safeParse({ subject, viewing: true });
  expect(viewing.error?.issues.map((issue) => issue.message)).toEqual(words);
});

test("stored preferences may hold fields of other versions", () => {
  // The unknown sound is dropped without an error, and the absent osNotifications is not filled
  // in.
  expect(notificationPreferencesSchema.parse({ stickyPush: false, sound: "ping" })).toEqual({ stickyPush: false });
});
