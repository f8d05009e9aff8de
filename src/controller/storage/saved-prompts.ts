/*
 * Validates, stores and lists prompts in one table. Input is of unknown shape until it has been
 * checked against a strict schema, and changes are checked against the same schema with its fields
 * made optional, so both obey the same limits. Reading or changing a missing prompt throws,
 * whereas removing one answers false.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import type { LocalSavedPrompt } from "#ipc/saved-prompts.ts";
import { SAVED_PROMPT_LIMIT, SAVED_PROMPT_TEXT_MAX, savedPromptName } from "#ipc/saved-prompts.ts";
import { checked } from "../base/checked.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";

/**
 * Unknown fields are refused, so a caller cannot choose the id or the times. The pattern asks for
 * one character that is not blank, but the text itself is not trimmed.
 */
const newPrompt = z.strictObject({
  name: savedPromptName,
  prompt: z.string().max(SAVED_PROMPT_TEXT_MAX).regex(/\S/, "The prompt is empty."),
});
const promptPatch = newPrompt.partial();

const COLUMNS = "id, name, prompt, created_at AS createdAt, updated_at AS updatedAt";

/** The prompts that the person keeps under a name, to run them again. */
export class SavedPrompts {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /** All of them, the newest first. */
  list(): LocalSavedPrompt[] {
    return this.#sqlite
      .prepare(`SELECT ${COLUMNS} FROM saved_prompts ORDER BY created_at DESC, id LIMIT ?`)
      .all(SAVED_PROMPT_LIMIT) as LocalSavedPrompt[];
  }

  get(id: string): LocalSavedPrompt {
    return found(this.#sqlite.prepare(`SELECT ${COLUMNS} FROM saved_prompts WHERE id = ?`).get(id));
  }

  create(input: unknown): LocalSavedPrompt {
    const { name, prompt } = checked(newPrompt, input);
    const id = randomUUID();
    // The count is taken within the INSERT, so no other write can slip in between the check and
    // the new row. With 500 rows the SELECT yields nothing, no change is counted and the error
    // below follows.
    const { changes } = this.#sqlite
      .prepare(
        `INSERT INTO saved_prompts (id, name, prompt, created_at, updated_at)
         SELECT :id, :name, :prompt, :now, :now WHERE (SELECT count(*) FROM saved_prompts) < :limit`,
      )
      .run({ id, name, prompt, now: new Date().toISOString(), limit: SAVED_PROMPT_LIMIT });
    if (changes === 0) throw new Error(`You can keep up to ${SAVED_PROMPT_LIMIT} saved prompts.`);
    return this.get(id);
  }

  /** Replaces what is given. The prompt keeps its place in the list. */
  update(id: string, patch: unknown): LocalSavedPrompt {
    // A field that was left out becomes null, and ifnull then keeps the stored value. An empty
    // patch therefore changes only updated_at.
    const { name = null, prompt = null } = checked(promptPatch, patch);
    return found(
      this.#sqlite
        .prepare(
          `UPDATE saved_prompts SET name = ifnull(?, name), prompt = ifnull(?, prompt), updated_at = ?
           WHERE id = ? RETURNING ${COLUMNS}`,
        )
        .get(name, prompt, new Date().toISOString(), id),
    );
  }

  /** Tells whether there was one to remove. */
  remove(id: string): boolean {
    return this.#sqlite.prepare("DELETE FROM saved_prompts WHERE id = ?").run(id).changes === 1;
  }
}

function found(row: object | undefined): LocalSavedPrompt {
  if (!row) throw new Error("Saved prompt not found.");
  return row as LocalSavedPrompt;
}
