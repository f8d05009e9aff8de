/*
 * Checks how a list is told in one line, and how the panel picks and hides the newest list. The
 * panel gets plain functions and refs, so no page is needed.
 */
import { expect, test } from "vitest";
import { shallowRef } from "vue";
import type { TodoItem } from "#shared/events/progress.ts";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { useTodoPanel } from "./todo-panel.ts";
import { todoSummary } from "./todo-summary.ts";

test("a list is told by what is under way, then by what comes next", () => {
  const items = (...statuses: TodoItem["status"][]) =>
    statuses.map((status, index) => ({ id: `${index}`, text: `Step ${index}`, status }));
  expect(todoSummary(items("done", "pending", "in_progress"))).toMatchObject({
    text: "Step 2",
    completed: 1,
    total: 3,
  });
  expect(todoSummary(items("done", "pending"))?.text).toBe("Step 1");
  // With nothing under way or pending, the last item speaks for the list.
  expect(todoSummary(items("done", "done"))).toMatchObject({ text: "Step 1", status: "done" });
  expect(todoSummary([])).toBeNull();
});

test("a list that was put away stays so until a newer run makes one", () => {
  const withList = { ...INITIAL_STATE, todos: [{ id: "1", text: "Look", status: "pending" as const }] };
  const runs = shallowRef([conversationRun({ id: "2" }), conversationRun({ id: "1" })]);
  const states = new Map([["1", withList]]);
  const { latestTodoPanel, dismissTodoPanel } = useTodoPanel({ runs, stateFor: (id) => states.get(id) });
  expect(latestTodoPanel.value?.runId).toBe("1");
  dismissTodoPanel();
  expect(latestTodoPanel.value).toBeNull();
  // The map is not reactive, so the state is put there first, and the new array of runs is what
  // makes the panel look again. Run 3 then differs from the dismissed run 1.
  states.set("3", withList);
  runs.value = [conversationRun({ id: "3" }), ...runs.value];
  expect(latestTodoPanel.value?.runId).toBe("3");
});
