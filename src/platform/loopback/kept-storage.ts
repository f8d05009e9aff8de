import { randomUUID } from "node:crypto";
import { APP_ORIGIN } from "./app-origin.ts";
import type { DevTools, DevToolsSession } from "./devtools.ts";

/** Where a page notes which crash it has been mended after. */
const MENDED = "tarnwick:mended";

/**
 * What the pages of the window app stored since the start. Chromium writes it to the disk up to a minute later, so that
 * its crash would take the person's latest tabs and drafts along: a page that opens then finds them back.
 */
export class KeptStorage {
  /** Null stands for what was removed. */
  readonly #changes = new Map<string, string | null>();
  #browser: DevTools | null = null;
  /** What the first page of a new Chromium puts back. */
  #mending: string | null = null;

  async follow(session: DevToolsSession): Promise<void> {
    if (this.#browser && this.#browser !== session.devTools) this.#mending = mending([...this.#changes]);
    this.#browser = session.devTools;
    const keep = (at: { securityOrigin?: string; isLocalStorage: boolean }, key: string, value: string | null) => {
      // Chromium that ended has nothing more to tell.
      if (this.#browser !== session.devTools || !at.isLocalStorage || at.securityOrigin !== APP_ORIGIN) return;
      if (key !== MENDED) this.#changes.set(key, value);
    };
    session.on("DOMStorage.domStorageItemAdded", ({ storageId, key, newValue }) => keep(storageId, key, newValue));
    session.on("DOMStorage.domStorageItemUpdated", ({ storageId, key, newValue }) => keep(storageId, key, newValue));
    session.on("DOMStorage.domStorageItemRemoved", ({ storageId, key }) => keep(storageId, key, null));
    await session.send("DOMStorage.enable");
    if (this.#mending) await session.send("Page.addScriptToEvaluateOnNewDocument", { source: this.#mending });
  }
}

/** The script that puts the changes back, once, however many pages run it and load anew. */
function mending(changes: readonly (readonly [key: string, value: string | null])[]): string {
  const [id, mended, origin] = [randomUUID(), MENDED, APP_ORIGIN].map((text) => JSON.stringify(text));
  return `if (self === top && location.origin === ${origin} && localStorage.getItem(${mended}) !== ${id}) {
  for (const [key, value] of ${JSON.stringify(changes)}) {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  }
  localStorage.setItem(${mended}, ${id});
}`;
}
