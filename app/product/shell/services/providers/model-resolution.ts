import type { ManualModelSelection, ModelSelection } from "#shared/product/model-selection.ts";

/** Turns any selection into one concrete model, or null when none is ready. */
export type ResolveSelection = (selection: ModelSelection) => Promise<ManualModelSelection | null>;

export const NO_MODEL = "No AI model is ready on this Mac. Set one up in Settings → AI, then try again.";

/**
 * Resolves a selection once for each request id. The controller knows a repeated request by its content, so a retry has
 * to name the same model, whatever became ready meanwhile.
 */
export class HeldSelections {
  readonly #resolve: ResolveSelection;
  readonly #held = new Map<string, Promise<ManualModelSelection | null>>();

  constructor(resolve: ResolveSelection) {
    this.#resolve = resolve;
  }

  async take(requestId: string, selection: ModelSelection): Promise<ManualModelSelection | null> {
    if (selection.kind === "model") {
      this.#held.delete(requestId);
      return selection;
    }
    const held = this.#held.get(requestId) ?? this.#resolve(selection);
    this.#held.set(requestId, held);
    try {
      const resolved = await held;
      if (!resolved) this.#held.delete(requestId);
      return resolved;
    } catch (error) {
      this.#held.delete(requestId);
      throw error;
    }
  }

  forget(requestId: string): void {
    this.#held.delete(requestId);
  }
}
