import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput } from "./entry.ts";

const savedPrompt = z.strictObject({ id: uuidSchema });
// The store checks both, and says what is wrong with them.
const fields = z.strictObject({ name: z.unknown(), prompt: z.unknown() });

export const savedPromptOperations = {
  listSavedPrompts: entry(noInput, (controller) => controller.listSavedPrompts()),
  createSavedPrompt: entry(fields, (controller, input) => controller.createSavedPrompt(input)),
  updateSavedPrompt: entry(savedPrompt.extend(fields.partial().shape), (controller, { id, ...patch }) =>
    controller.updateSavedPrompt(id, patch),
  ),
  removeSavedPrompt: entry(savedPrompt, (controller, { id }) => controller.removeSavedPrompt(id)),
} satisfies OperationEntries;
