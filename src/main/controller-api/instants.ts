import { z } from "zod";
import { type ProductConversation, productConversationSchema } from "#shared/product/conversation.ts";
import { type RunContextView, runContextViewSchema } from "#shared/product/run-context.ts";

// The controller sends every instant as text. What windows compute with gets dates; the rest stays text.

const instant = z.string().transform((text) => new Date(text));

const workerConversation = z.object({
  thread: z.looseObject({ createdAt: instant, updatedAt: instant, archivedAt: instant.nullable() }),
  runs: z.array(
    z.looseObject({
      submittedAt: instant,
      startedAt: instant,
      endedAt: instant.nullable(),
      stageArtifacts: z.array(z.looseObject({ updatedAt: instant })),
    }),
  ),
  queueBlock: z.null(),
});

const workerRunContext = z.looseObject({
  run: z.looseObject({ startedAt: instant }).nullable(),
  lineage: z.array(z.looseObject({ runStartedAt: instant })),
});

/** The snapshot of a thread. A text that is no time fails the snapshot's own schema. */
export function toProductConversation(answer: unknown): ProductConversation {
  return productConversationSchema.parse(workerConversation.parse(answer));
}

export function toRunContext(answer: unknown): RunContextView {
  return runContextViewSchema.parse(workerRunContext.parse(answer));
}
