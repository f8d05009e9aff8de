import { isTarnOwnedNode } from "../core/owned-nodes.ts";
import type { WindowLink } from "../core/window-link.ts";

const REPORT_MS = 400;

/** Counts how much of the page changes, and says so from time to time. */
export class PageChanges {
  readonly #link: WindowLink;
  readonly #observer = new MutationObserver((records) => this.#count(records));
  #pending = 0;
  #report: ReturnType<typeof setTimeout> | undefined;

  constructor(link: WindowLink) {
    this.#link = link;
    this.restart();
  }

  /** Begins anew, or ends where nothing is to be captured. */
  restart(): void {
    this.#observer.disconnect();
    clearTimeout(this.#report);
    this.#report = undefined;
    this.#pending = 0;
    if (this.#link.capturing) {
      this.#observer.observe(document.documentElement, { attributes: true, childList: true, subtree: true });
    }
  }

  #count(records: readonly MutationRecord[]): void {
    // An agent's pointer moves some 25 times on its way, which is no sign that the page is busy.
    const changes = records.filter(({ target }) => !isTarnOwnedNode(target)).length;
    if (changes === 0) return;
    this.#pending += changes;
    this.#link.quiet.lastMutationAt = Date.now();
    this.#report ??= setTimeout(() => {
      this.#report = undefined;
      this.#link.post({ type: "tarn:dom-mutated", count: this.#pending, ts: Date.now() });
      this.#pending = 0;
    }, REPORT_MS);
  }
}
