/*
 * Exercises the inbox service with a scripted bridge and spies in place of navigation. It checks
 * where a notification leads, which requests marking as read sends, and how the unread count
 * behaves when it is refreshed or can't be read. The path resolver is the real one, so the
 * expected links are in their final form.
 */
import { expect, test, vi } from "vitest";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { resolveAppPath } from "../../base/navigation/app-paths.ts";
import { createNotificationsService } from "./notifications-service.ts";

const id = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

function open() {
  const bridge = scriptedBridge({
    "notifications.unreadCount": () => ({ count: 3 }),
    "notifications.markRead": () => ({ marked: 2 }),
  });
  const navigate = vi.fn(async () => true);
  const openHref = vi.fn();
  const service = createNotificationsService(bridge, { navigation: { navigate, resolveAppPath }, openHref });
  return { bridge, navigate, openHref, service };
}

test("a notification leads to its thread, or to the post of its forum topic", async () => {
  const { service, navigate, openHref } = open();
  await service.open({ subject: `thread:${id}`, anchor: null });
  await service.open({ subject: `topic:${id}`, anchor: "post-2" });
  await service.open({ subject: `topic:${id}`, anchor: null });
  // With no subject there is neither a thread nor a topic, so the anchor alone leads nowhere.
  await service.open({ subject: null, anchor: "post-2" });
  expect(navigate.mock.calls).toEqual([[{ kind: "thread", threadId: id }]]);
  // The service asks for `/app/forum/<id>#post-2`, which the resolver turns into a hash route with
  // the anchor kept at its end.
  expect(openHref.mock.calls).toEqual([[`#/forum/${id}#post-2`], [`#/forum/${id}`]]);
});

test("marking no notification does not mark them all, and what is marked is counted anew", async () => {
  const { bridge, service } = open();
  // An empty list must be refused and not widened to `all`; the recorded requests below hold only
  // the two calls that succeeded.
  await expect(service.markRead({ ids: [] })).rejects.toThrow();
  expect(await service.markRead({ ids: [id] })).toBe(2);
  await service.markRead({ all: true });
  expect(bridge.requests("notifications.markRead")).toEqual([{ ids: [id] }, { all: true }]);
  // `markRead` starts the recount without waiting for it, so the count of 3 may arrive after its
  // promise has resolved.
  await vi.waitFor(() => expect(service.unreadCount.value).toBe(3));
});

test("an unread count that cannot be read shows as none", async () => {
  const { bridge, service } = open();
  await service.refreshUnread();
  expect(service.unreadCount.value).toBe(3);
  bridge.answers["notifications.unreadCount"] = () => fail("unavailable", "The controller restarts.");
  await service.refreshUnread();
  expect(service.unreadCount.value).toBe(0);
});
