/*
 * Tests the inbox on two levels. The first two tests call useInbox with mocked service functions
 * and read its refs directly, so they can make a single call fail and see what the state keeps.
 * The last one drives the built page in Chromium over a scripted bridge, where replaced answers
 * and stream items stand for changes on the controller's side.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { LocalInbox, LocalNotification } from "#ipc/notifications.ts";
import { toast } from "#kit/toast.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { useInbox } from "./inbox-state.ts";

const item = (id: string, readAt: string | null = null): LocalNotification => ({
  id,
  title: "Tarn has a question",
  body: "",
  subject: null,
  anchor: null,
  threadTitle: null,
  createdAt: "2026-01-01T00:00:00.000Z",
  readAt,
});

afterEach(() => void vi.restoreAllMocks());

/**
 * useInbox starts its first load as soon as it is called, so this waits for loading to turn false;
 * before that a test would see the empty starting list. The mocked service is handed back so that
 * a test can change the next answer.
 */
async function open(inbox: LocalInbox) {
  const service = { list: vi.fn(async () => inbox), markRead: vi.fn(async () => 1), open: vi.fn(async () => {}) };
  const page = useInbox(service);
  await vi.waitFor(() => expect(page.loading.value).toBe(false));
  return { ...page, service };
}

// The unread count starts at 0 although entry 1 has no readAt, so opening it would take the count
// to -1 if the state did not stop at 0.
test("an entry is read when it is opened, whatever becomes of the mark", async () => {
  const { inbox, open: openItem, service } = await open({ items: [item("1"), item("2", "then")], unreadCount: 0 });
  service.markRead.mockRejectedValue(new Error("Away."));
  await openItem(inbox.value.items[0]!);
  // The list is read again here because opening the first entry replaced the inbox value. Entry 2
  // has a readAt already, so it is opened without a mark: one markRead call against two open
  // calls.
  await openItem(inbox.value.items[1]!);
  expect([inbox.value.unreadCount, inbox.value.items[0]!.readAt]).toEqual([0, expect.any(String)]);
  expect([service.markRead.mock.calls, service.open.mock.calls.length]).toEqual([[[{ ids: ["1"] }]], 2]);
});

test("a failed load keeps what is shown, and a failed mark of all says so", async () => {
  const { inbox, failure, load, follow, markAll, service } = await open({ items: [item("1")], unreadCount: 1 });
  // Only the next call fails. The load after it gets the usual answer again, which clears the
  // failure.
  service.list.mockRejectedValueOnce(new Error("Away."));
  await load();
  expect([failure.value, inbox.value.items.length]).toEqual([new Error("Away."), 1]);
  await load();
  expect(failure.value).toBeNull();
  service.list.mockRejectedValueOnce(new Error("Away."));
  // follow loads with asked set to false. One item is shown and no failure stands, so the error is
  // dropped, whereas the same error from load above was kept.
  await follow();
  expect(failure.value).toBeNull();

  const told = vi.spyOn(toast, "error").mockReturnValue("");
  // The rejected mark skips the reload that would follow it and ends in the catch of markAll,
  // which raises the toast instead of throwing.
  service.markRead.mockRejectedValueOnce(new Error(""));
  await markAll();
  expect(told.mock.lastCall).toEqual(["Could not mark notifications read."]);
});

describeWith("Chromium", "the notifications page", () => {
  const app = builtPage("index.html");

  test("says why it is empty, lists what comes while it is open, and agrees with the bell", async () => {
    const items = [item("3f2504e0-4f89-41d3-9a0c-0305e82c3301")];
    // The answers are functions that read items when they are called, so a later unshift changes
    // the unread count without a new script.
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "projects.list": () => [],
      "threads.list": () => [],
      "notifications.list": () => fail("failed", "The disk is full."),
      "notifications.unreadCount": () => ({ count: items.length }),
    });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate(() => (location.hash = "/notifications"));
    await page.getByText("The disk is full.").waitFor();
    bridge.answers["notifications.list"] = () => ({ items, unreadCount: items.length });
    await page.getByRole("button", { name: "Try again" }).click();
    await page.getByText("1 unread.").waitFor();
    // The item has to be in the list before the stream speaks, since the page asks for the list
    // again in response.
    items.unshift({ ...item("3f2504e0-4f89-41d3-9a0c-0305e82c3302"), title: "Export orders finished" });
    bridge.stream("directory").item({ at: 1, kind: "change" });
    await page.getByRole("main").getByText("Export orders finished").waitFor();
    await page.getByText("2 unread.").waitFor();
    await page.getByRole("link", { name: "Notifications, 2 unread" }).waitFor();

    // Adding 10 to the index gives 10 to 49, always two digits, so each id keeps the length of a
    // UUID. With the two earlier items that makes 42.
    const many = Array.from({ length: 40 }, (_, index) => item(`3f2504e0-4f89-41d3-9a0c-0305e82c34${index + 10}`));
    items.unshift(...many);
    bridge.stream("directory").item({ at: 2, kind: "change" });
    await page.getByText("42 unread.").waitFor();
    // The list scrolls, not the window.
    expect(await page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0);
  });
});
