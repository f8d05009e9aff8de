/*
 * Defines the shape of a saved prompt and the operations that list, create, update and remove
 * them. Input names are trimmed and bounded, and the replies carry the stored prompt with its id
 * and times.
 */
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { noRequest, operation } from "./envelope.ts";

export const SAVED_PROMPT_NAME_MAX = 160;
export const SAVED_PROMPT_TEXT_MAX = 32_000;
/** How many saved prompts a device keeps. */
export const SAVED_PROMPT_LIMIT = 500;

/**
 * The order matters: trimming first turns a name of blanks into an empty one, which the minimum
 * then refuses.
 */
export const savedPromptName = z.string().trim().min(1).max(SAVED_PROMPT_NAME_MAX);
export const savedPromptText = z.string().min(1).max(SAVED_PROMPT_TEXT_MAX);

export const localSavedPromptSchema = z.strictObject({
  id: uuidSchema,
  name: z.string().min(1).max(SAVED_PROMPT_NAME_MAX),
  prompt: savedPromptText,
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type LocalSavedPrompt = z.infer<typeof localSavedPromptSchema>;

/**
 * An update may leave out the name, the prompt or both.
 */
export const savedPrompts = {
  "savedPrompts.list": operation(noRequest, z.array(localSavedPromptSchema).max(SAVED_PROMPT_LIMIT)),
  "savedPrompts.create": operation(
    z.strictObject({ name: savedPromptName, prompt: savedPromptText }),
    localSavedPromptSchema,
  ),
  "savedPrompts.update": operation(
    z.strictObject({ id: uuidSchema, name: savedPromptName.optional(), prompt: savedPromptText.optional() }),
    localSavedPromptSchema,
  ),
  "savedPrompts.remove": operation(z.strictObject({ id: uuidSchema }), z.strictObject({ removed: z.boolean() })),
};
