import type { ConversationRun, ProductConversation } from "#shared/product/conversation.ts";

const texts = new WeakMap<ConversationRun, string>();

function textOf(run: ConversationRun): string {
  const text = texts.get(run) ?? JSON.stringify(run);
  texts.set(run, text);
  return text;
}

/** A thread as it was loaded again. Runs that are as they were stay the same objects, so that nothing draws them anew. */
export function withKnownRuns(next: ProductConversation, before: ProductConversation | null): ProductConversation {
  const known = new Map(before?.runs.map((run) => [run.id, run]));
  const runs = next.runs.map((run) => {
    const same = known.get(run.id);
    return same && textOf(same) === textOf(run) ? same : run;
  });
  return { ...next, runs };
}
