/*
 * Checks the notification settings against a scripted bridge that remembers what was patched. Each
 * test opens fresh settings, then swaps single answers for failures to see what the refs show
 * afterwards. Covered are failed reads, switching on and off, a device without support, and the
 * fallback of the sticky choice.
 */
import { expect, test } from "vitest";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createNotificationSettings } from "./notification-settings.ts";

/** A Mac whose notifications were turned off. */
function open({ supported = true } = {}) {
  let stored = { supported, enabled: false, sticky: true };
  const bridge = scriptedBridge({
    "notifications.settings.get": () => stored,
    "notifications.settings.patch": ({ enabled = stored.enabled, sticky = stored.sticky }) => {
      // A field missing from the patch keeps its stored value: `{ enabled: true }` leaves `sticky`
      // at true.
      stored = { supported, enabled, sticky };
      return stored;
    },
  });
  return { bridge, ...createNotificationSettings(bridge) };
}

test("settings that could not be read are not taken for turned off", async () => {
  const { bridge, device } = open();
  // Kept so that the working answer can be put back and a later refresh can succeed.
  const answer = bridge.answers["notifications.settings.get"]!;
  bridge.answers["notifications.settings.get"] = () => fail("failed", "The controller is away.");
  await device.refresh();
  expect(device.unread.value).toBe(true);
  bridge.answers["notifications.settings.get"] = answer;
  await device.refresh();
  expect([device.unread.value, device.supported.value]).toEqual([false, true]);
});

test("notifications are turned on and off", async () => {
  const { bridge, device } = open();
  await device.refresh();
  expect([device.supported.value, device.subscribed.value]).toEqual([true, false]);
  // Not awaited yet, because `busy` is set before the first await and must be seen while the
  // request is under way.
  const enabling = device.enable();
  expect(device.busy.value).toBe(true);
  expect(await enabling).toBe(true);
  expect([device.subscribed.value, device.busy.value, device.error.value]).toEqual([true, false, null]);
  await device.disable();
  expect(device.subscribed.value).toBe(false);

  bridge.answers["notifications.settings.patch"] = () => fail("failed", "The disk is full.");
  expect(await device.enable()).toBe(false);
  expect([device.error.value, device.busy.value]).toEqual(["The disk is full.", false]);
  // Unlike `enable`, which turns a failure into false and an `error` text, `disable` lets it
  // through. Both still clear `busy`.
  await expect(device.disable()).rejects.toThrow("The disk is full.");
  expect(device.busy.value).toBe(false);
});

test("a Mac that shows no notifications is not said to have them on", async () => {
  const { device } = open({ supported: false });
  // The patch itself succeeds and stores `enabled` as true; the result is false because
  // `supported` is false.
  expect(await device.enable()).toBe(false);
  expect(device.error.value).toBe("Notifications are not available on this device.");
});

test("a choice to let notifications stay that was not saved goes back to the last one that was", async () => {
  const { bridge, sticky } = open();
  // Saving false first makes the confirmed value differ from the initial true, so a fallback to
  // the initial value would be caught below.
  await sticky.setSticky(false);
  bridge.answers["notifications.settings.patch"] = () => fail("failed", "The disk is full.");
  const saving = sticky.setSticky(true);
  expect(sticky.sticky.value).toBe(true);
  await saving;
  expect(sticky.sticky.value).toBe(false);
});
