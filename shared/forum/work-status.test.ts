import { expect, test } from "vitest";
import type { ForumWork, WorkstreamStatus } from "./work-status.ts";
import { forumWorkStatus } from "./work-status.ts";

const calm = { closed: false, needsYou: false, leadWorking: false, specialistWorking: false } as const;

test.each<[Partial<ForumWork>, WorkstreamStatus[], string]>([
  [{}, ["accepted", "dismissed"], "backlog"],
  [{ closed: true }, [], "closed"],
  [{ closed: true }, ["ready_for_review"], "ready_for_review"],
  [{}, ["ready_for_review", "needs_attention"], "needs_attention"],
  [{ specialistWorking: true }, ["needs_attention"], "in_progress"],
  [{}, ["running", "awaiting_input"], "needs_attention"],
  [{ needsYou: true }, ["running", "awaiting_input"], "needs_you"],
])("a topic with %j and the workstreams %j is %s", (work, statuses, status) => {
  expect(forumWorkStatus({ ...calm, ...work, workstreams: statuses.map((status) => ({ status })) })).toBe(status);
});
