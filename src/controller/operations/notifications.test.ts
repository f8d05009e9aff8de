/*
 * Checks how many notifications each reading operation marks, and that the activity hub hears of
 * it only when the number is above zero.
 */
import { expect, test } from "vitest";
import { temporaryController } from "#test/temporary-controller.ts";
import type { Execution } from "../execution/execution.ts";
import { ActivityHub } from "../streams/activity-hub.ts";
import { run } from "./run.ts";

test("every window hears that notifications were read, and only then", async () => {
  const controller = await temporaryController();
  const activity = new ActivityHub();
  // Subscribed before the first operation, so that no event is missed. The signal is never
  // aborted; closing the subscription is what ends it.
  const heard = activity.subscribe(() => true, new AbortController().signal);
  const ask = (operation: "markNotificationsRead" | "setNotificationViewing", input: object) =>
    run(controller, operation, input, { activity } as Execution);
  const subject = "thread:3f2504e0-4f89-41d3-9a0c-0305e82c3301";
  const alert = { title: "Tarn has a question", body: "", subject };

  controller.notifications.record({ ...alert, eventKey: "1" });
  expect(await ask("setNotificationViewing", { subject, viewing: true })).toEqual({ marked: 1 });
  // Ending the viewing marks nothing, so it must also stay silent.
  expect(await ask("setNotificationViewing", { subject, viewing: false })).toEqual({ marked: 0 });
  controller.notifications.record({ ...alert, eventKey: "2" });
  expect(await ask("markNotificationsRead", { all: true })).toEqual({ marked: 1 });
  expect(await ask("markNotificationsRead", { all: true })).toEqual({ marked: 0 });
  // Without the close, the loop below would wait forever for another event; those already heard
  // are still handed over.
  heard.close();
  const kinds: string[] = [];
  for await (const { kind } of heard) kinds.push(kind);
  // Of the four calls, two marked something, hence two events.
  expect(kinds).toEqual(["change", "change"]);
});
