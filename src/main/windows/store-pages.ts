import { STORE_EVENT } from "#ipc/store-event.ts";
import type { AppWindow } from "#platform/types.ts";
import { inTime } from "#shared/waiting.ts";

/** A page that hangs must not keep from the disk what the others store. */
const STORE_MS = 2_000;

/** Has pages store what they hold back. */
export async function storePages(windows: readonly AppWindow[]): Promise<void> {
  const script = `void dispatchEvent(new Event(${JSON.stringify(STORE_EVENT)}))`;
  const stored = windows.map((window) => inTime(window.run(script), STORE_MS, () => {}));
  // A page that has crashed holds nothing any more.
  await Promise.allSettled(stored);
}
