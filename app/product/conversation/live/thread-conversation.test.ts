/*
 * Checks how a thread's loads replace one another: by the order in which they were asked for, not
 * answered, and with unchanged runs kept as the same objects. The first test holds every answer
 * back and releases them out of order; the second changes one of two runs between loads.
 */
import { expect, test, vi } from "vitest";
import { effectScope } from "vue";
import type { ConversationLoadReply } from "#ipc/conversation.ts";
import { conversationOf, conversationRun } from "#test/conversation-snapshot.ts";
import { useThreadConversation } from "./thread-conversation.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

test("whoever loads the thread again finds it new, and an answer that comes late puts nothing old back", async () => {
  const loads: PromiseWithResolvers<ConversationLoadReply>[] = [];
  const feed = {
    load: vi.fn(() => {
      loads.push(Promise.withResolvers());
      return loads.at(-1)!.promise;
    }),
  };
  const answer = (load: number, title: string) =>
    loads[load]!.resolve({ ok: true, snapshot: conversationOf({ id: threadId, title }) });
  const scope = effectScope();
  const { conversation, refresh } = scope.run(() => useThreadConversation({ threadId, feed }))!;
  const title = () => conversation.value?.thread.title;

  // Setting up has already asked once, as load 0, which stays unanswered. These three are loads 1
  // to 3.
  const [second, third, fourth] = [refresh(), refresh(), refresh()];
  answer(1, "second");
  await second;
  expect(title()).toBe("second");
  answer(3, "fourth");
  await fourth;
  // Load 2 was asked for before the one on screen, so its answer is dropped, though its promise
  // still resolves.
  answer(2, "third");
  await third;
  expect(title()).toBe("fourth");
  scope.stop();
});

test("a thread that is loaded again keeps the runs that have not changed", async () => {
  // Both loads share one date, because runs are compared by their JSON text and a later time would
  // make run 2 differ.
  const at = new Date();
  const runs = (prompt: string) =>
    ["1", "2"].map((id) => conversationRun({ id, prompt: id === "1" ? prompt : "", submittedAt: at, startedAt: at }));
  let prompt = "Look";
  const load = async () => ({ ok: true as const, snapshot: conversationOf({ id: threadId }, runs(prompt)) });
  const scope = effectScope();
  const { conversation, refresh } = scope.run(() => useThreadConversation({ threadId, feed: { load } }))!;
  await refresh();
  const before = conversation.value!.runs;
  prompt = "Look again";
  await refresh();
  expect(conversation.value!.runs[0]).toMatchObject({ prompt });
  expect(conversation.value!.runs[1]).toBe(before[1]);
  scope.stop();
});
