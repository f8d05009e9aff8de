import { randomUUID } from "node:crypto";
import type { FolderPreflightRaw } from "#ipc/projects.ts";

/** Tells a folder from another one that took its place under the same path. */
export type FolderIdentity = NonNullable<FolderPreflightRaw["identity"]>;

type Selection = { path: string; at: number; identity?: FolderIdentity };

/** The folders that the person chose, each kept for a while under a random id: a window names a choice, never a path. */
export class FolderSelections {
  /** From the oldest choice to the newest. */
  readonly #selections = new Map<string, Selection>();
  readonly #options: { max: number; ttlMs: number; now(): number };

  constructor({ max = 16, ttlMs = 900_000, now = Date.now } = {}) {
    this.#options = { max, ttlMs, now };
  }

  remember(path: string): string {
    const id = randomUUID();
    this.#selections.set(id, { path, at: this.#options.now() });
    for (const oldest of this.#selections.keys()) {
      if (this.#selections.size <= this.#options.max) break;
      this.#selections.delete(oldest);
    }
    return id;
  }

  get(id: string): string | null {
    return this.#live(id)?.path ?? null;
  }

  /** The choice with the identity that its folder had when the person looked it through, which is recorded when given. */
  reviewed(id: string, identity?: FolderIdentity): { path: string; identity: FolderIdentity } | null {
    const selection = this.#live(id);
    if (!selection) return null;
    if (identity) selection.identity = identity;
    return selection.identity ? { path: selection.path, identity: selection.identity } : null;
  }

  forget(id: string): void {
    this.#selections.delete(id);
  }

  #live(id: string): Selection | undefined {
    const selection = this.#selections.get(id);
    if (!selection || this.#options.now() - selection.at <= this.#options.ttlMs) return selection;
    this.#selections.delete(id);
    return undefined;
  }
}
