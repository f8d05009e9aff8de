/*
 * Drives the list of waiting runs with plain refs and reads it twice from one computed. While run
 * "9" is active, the steering run "2" is left out. Once the active id is null, the same computed
 * yields "2" first, although it stands behind "1" in the queue.
 */
import { expect, test } from "vitest";
import { shallowRef } from "vue";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { useQueuedRunItems } from "./queued-runs.ts";

test("what steers the working run is listed with that run, and before all else once there is none", () => {
  // The two intents are what the list tells apart; everything else about the run comes from the
  // snapshot helper.
  const waiting = (id: string, queueIntent: "current_work" | "next_task") =>
    conversationRun({ id, status: "queued", queueIntent });
  const activeRunId = shallowRef<string | null>("9");
  const items = useQueuedRunItems({
    queuedRuns: shallowRef([waiting("1", "next_task"), waiting("2", "current_work")]),
    queuedThreadStartRun: shallowRef(null),
    activeRunId,
    standstills: new Map([["1", "Waits for Docker"]]),
  });
  const listed = () => items.value.map(({ hindrance, label, run }) => [run.id, label, hindrance]);
  expect(listed()).toEqual([["1", "Next task", "Waits for Docker"]]);
  activeRunId.value = null;
  expect(listed()).toEqual([
    ["2", "Steer current run", null],
    ["1", "Next task", "Waits for Docker"],
  ]);
});
