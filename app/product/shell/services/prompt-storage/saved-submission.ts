/*
 * Sets the shape of a new thread's start as it is saved, both as a schema that can check a value
 * at run time and as a type; a record without `creationAttempted` parses as false, which recovery
 * takes as a start not yet sent.
 */
import { z } from "zod";
import { baseBranchSchema } from "#ipc/projects.ts";
import { runSettingsSchema } from "#ipc/runs.ts";
import { folderSourceChoiceSchema } from "#ipc/threads.ts";
import { uuidSchema } from "#shared/ids.ts";
import { localThreadSettingsSchema } from "#shared/product/delivery-settings.ts";
import { modelSelectionSchema } from "#shared/product/model-selection.ts";
import { promptAttachmentsSchema } from "#shared/product/prompt-attachments.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import { workspacePlaceSchema } from "#shared/product/workspace-place.ts";

/** A new thread that is still to start, with everything that its start asks for. */
export const savedSubmissionSchema = z.object({
  threadId: uuidSchema,
  projectId: uuidSchema.nullable(),
  prompt: z.object({ text: z.string(), attachments: promptAttachmentsSchema }),
  modelSelection: modelSelectionSchema,
  modeSetting: threadModeSettingSchema,
  runSettings: runSettingsSchema,
  baseBranch: baseBranchSchema,
  folderSource: folderSourceChoiceSchema.optional(),
  place: workspacePlaceSchema.optional(),
  deliverySettings: localThreadSettingsSchema.optional(),
  /** The controller may know the thread already. */
  creationAttempted: z.boolean().default(false),
});
/**
 * This is what the schema gives out, after defaults: `creationAttempted` is a required boolean
 * here, so code that builds a record by hand must set it.
 */
export type SavedSubmission = z.infer<typeof savedSubmissionSchema>;
