/*
 * Lists, creates, changes and removes saved prompts by passing checked input to their store. Only
 * ids and field names are checked here.
 */
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import type { OperationEntries } from "./entry.ts";
import { noInput, storeEntry } from "./entry.ts";

const savedPrompt = z.strictObject({ id: uuidSchema });
// The store checks both, and says what is wrong with them.
const fields = z.strictObject({ name: z.unknown(), prompt: z.unknown() });

/**
 * An update may leave out either field. The id is split off first, so the patch holds nothing but
 * the changes.
 */
export const savedPromptOperations = {
  listSavedPrompts: storeEntry(noInput, ({ savedPrompts }) => savedPrompts.list()),
  createSavedPrompt: storeEntry(fields, ({ savedPrompts }, input) => savedPrompts.create(input)),
  updateSavedPrompt: storeEntry(savedPrompt.extend(fields.partial().shape), ({ savedPrompts }, { id, ...patch }) =>
    savedPrompts.update(id, patch),
  ),
  removeSavedPrompt: storeEntry(savedPrompt, ({ savedPrompts }, { id }) => ({ removed: savedPrompts.remove(id) })),
} satisfies OperationEntries;
