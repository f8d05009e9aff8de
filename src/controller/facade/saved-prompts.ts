/*
 * Hands the saved prompt operations on to their store, running each one through `admission.admit`
 * like the other operations of the controller. Input arrives as `unknown` and is passed on as it
 * came.
 */
import type { SavedPrompts } from "../storage/saved-prompts.ts";
import type { Admission } from "./admission.ts";

/** The operations on saved prompts. */
export class SavedPromptsFacade {
  readonly #admission: Admission;
  readonly #savedPrompts: SavedPrompts;

  constructor(admission: Admission, savedPrompts: SavedPrompts) {
    this.#admission = admission;
    this.#savedPrompts = savedPrompts;
  }

  listSavedPrompts() {
    return this.#admission.admit(() => this.#savedPrompts.list());
  }

  createSavedPrompt(input: unknown) {
    return this.#admission.admit(() => this.#savedPrompts.create(input));
  }

  updateSavedPrompt(id: string, patch: unknown) {
    return this.#admission.admit(() => this.#savedPrompts.update(id, patch));
  }

  removeSavedPrompt(id: string) {
    // Wraps the store's answer in an object, so callers read `removed`.
    return this.#admission.admit(() => ({ removed: this.#savedPrompts.remove(id) }));
  }
}
