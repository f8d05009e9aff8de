/*
 * Declares the operations that submit a run, fetch one of its attachments and look a run up. The
 * first two go through the controller, while `getRun` reads the runs store directly. For a
 * submission only the ids, the field names and the number of attachments are checked here.
 */
import { z } from "zod";
import { runs as requests } from "#ipc/runs.ts";
import { uuidSchema } from "#shared/ids.ts";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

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
  runAttachment: entry(requests["runs.attachment"].request, (controller, { runId, attachmentId }) =>
    controller.runAttachment(runId, attachmentId),
  ),
  getRun: storeEntry(z.strictObject({ runId: uuidSchema }), ({ runs }, { runId }) => runs.get(runId)),
} satisfies OperationEntries;
