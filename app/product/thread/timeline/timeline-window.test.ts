/*
 * Checks the window over a transcript without a page: it starts with twelve entries, leaves out
 * queued runs, and grows when something is added or all is asked for.
 */
import { expect, test, vi } from "vitest";
import { shallowRef } from "vue";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { useTimelineWindow } from "./timeline-window.ts";

/**
 * The minute is both the id and the time, so the ids show the order.
 */
const run = (minute: number, status: "done" | "queued" = "done") =>
  conversationRun({ id: `${minute}`, status, submittedAt: new Date(minute * 60_000) });

test("the newest entries are drawn, and stay when others come after them", async () => {
  const runsAsc = shallowRef(Array.from({ length: 14 }, (_, minute) => run(minute)));
  // Falls between runs 12 and 13. With it there are 15 entries, so 3 are hidden and run 3 is the
  // first drawn.
  const comment = { kind: "comment", id: "comment", at: new Date(12.5 * 60_000), host: "Look here" };
  const scrollRunToTopInstant = vi.fn();
  const timeline = useTimelineWindow({ runsAsc, hostEntries: () => [comment], scrollRunToTopInstant });
  const drawn = () => timeline.renderedTimelineEntries.value.map(({ id }) => id);
  expect(drawn().slice(0, 1)).toEqual(["3"]);
  expect(drawn().slice(-3)).toEqual(["12", "comment", "13"]);
  expect(timeline.hiddenTimelineEntryCount.value).toBe(3);

  runsAsc.value = [...runsAsc.value, run(14), run(15, "queued")];
  expect([drawn()[0], drawn().at(-1)]).toEqual(["3", "14"]);
  await timeline.loadAllHistoryToStart();
  expect(drawn()).toHaveLength(16);
  expect(scrollRunToTopInstant).toHaveBeenCalledWith("0");
});
