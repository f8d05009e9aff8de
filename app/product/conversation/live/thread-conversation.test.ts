import { expect, test, vi } from "vitest";
import { effectScope } from "vue";
import type { ConversationLoadReply } from "#ipc/conversation.ts";
import { conversationOf } from "#test/conversation-snapshot.ts";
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

  const [second, third, fourth] = [refresh(), refresh(), refresh()];
  answer(1, "second");
  await second;
  expect(title()).toBe("second");
  answer(3, "fourth");
  await fourth;
  answer(2, "third");
  await third;
  expect(title()).toBe("fourth");
  scope.stop();
});
