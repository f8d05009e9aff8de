import { afterEach, expect, test, vi } from "vitest";
import type { LocalInbox, LocalNotification } from "#ipc/notifications.ts";
import { toast } from "#kit/toast.ts";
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

async function open(inbox: LocalInbox) {
  const service = { list: vi.fn(async () => inbox), markRead: vi.fn(async () => 1), open: vi.fn(async () => {}) };
  const page = useInbox(service);
  await vi.waitFor(() => expect(page.loading.value).toBe(false));
  return { ...page, service };
}

test("an entry is read when it is opened, whatever becomes of the mark", async () => {
  const { inbox, open: openItem, service } = await open({ items: [item("1"), item("2", "then")], unreadCount: 0 });
  service.markRead.mockRejectedValue(new Error("Away."));
  await openItem(inbox.value.items[0]!);
  await openItem(inbox.value.items[1]!);
  expect([inbox.value.unreadCount, inbox.value.items[0]!.readAt]).toEqual([0, expect.any(String)]);
  expect([service.markRead.mock.calls, service.open.mock.calls.length]).toEqual([[[{ ids: ["1"] }]], 2]);
});

test("a failed load keeps what is shown, and a failed mark of all says so", async () => {
  const { inbox, failed, load, markAll, service } = await open({ items: [item("1")], unreadCount: 1 });
  service.list.mockRejectedValueOnce(new Error("Away."));
  await load();
  expect([failed.value, inbox.value.items.length]).toEqual([true, 1]);
  await load();
  expect(failed.value).toBe(false);

  const told = vi.spyOn(toast, "error").mockReturnValue("");
  service.markRead.mockRejectedValueOnce(new Error(""));
  await markAll();
  expect(told.mock.lastCall).toEqual(["Could not mark notifications read."]);
});
