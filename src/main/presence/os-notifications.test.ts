/*
 * Runs the notifier on the Electron notifications with a faked `electron` module, and plays the
 * desktop's part by emitting events on what was shown.
 */
import type { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { createNotifications } from "../../platform/electron/notifications.ts";
import { createOsNotifier } from "./os-notifications.ts";

/**
 * `vi.mock` is moved above the imports, and `vi.hoisted` moves this list up with it for the fake
 * class to fill.
 */
const shown = vi.hoisted(() => [] as EventEmitter[]);
vi.mock("electron", async () => {
  const { EventEmitter } = await import("node:events");
  class Notification extends EventEmitter {
    static isSupported = () => true;
    show() {
      shown.push(this);
    }
  }
  return { Notification };
});

test("a desktop that could not show a notification is said to show none, until it shows one", () => {
  const notifications = createNotifications();
  const log = vi.fn();
  const notify = createOsNotifier({ notifications, openWindow() {}, log });
  const tell = () => {
    notify({ type: "notification", title: "Done", body: "", subject: null, anchor: null, requireInteraction: false });
    return shown.at(-1)!;
  };
  expect(notifications.supported()).toBe(true);
  tell().emit("failed", {}, "Not allowed.");
  expect(log).toHaveBeenCalledExactlyOnceWith("Could not show a notification.", "Not allowed.");
  expect(notifications.supported()).toBe(false);
  // The second notification is shown although support reads false by now, and that is how the
  // state can recover.
  tell().emit("show", {});
  expect(shown).toHaveLength(2);
  expect(notifications.supported()).toBe(true);
});
