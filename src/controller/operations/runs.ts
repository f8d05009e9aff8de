import { z } from "zod";
import { runs } from "#ipc/runs.ts";
import { uuidSchema } from "#shared/ids.ts";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import type { OperationEntries } from "./entry.ts";
import { entry } from "./entry.ts";

export const runOperations = {
  submitRun: entry(
    z.strictObject({
      runId: uuidSchema,
      threadId: uuidSchema,
      // The facade and its stores check what these hold.
      intent: z.unknown().optional(),
      attachments: z.array(z.unknown()).max(MAX_RUN_ATTACHMENTS).optional(),
      runSettings: z.unknown().optional(),
    }),
    (controller, submission) => controller.submitRun(submission),
  ),
  runAttachment: entry(runs["runs.attachment"].request, (controller, { runId, attachmentId }) =>
    controller.runAttachment(runId, attachmentId),
  ),
  getRun: entry(z.strictObject({ runId: uuidSchema }), (controller, { runId }) => controller.getRun(runId)),
} satisfies OperationEntries;
