import { onPerson, swallow } from "./person-events.ts";

/** Menus, choices and drag handles act on other phases of a press than the click. */
const PICKER_PRESS_EVENTS = [
  "pointerdown",
  "mousedown",
  "touchstart",
  "pointerup",
  "mouseup",
  "touchend",
  "click",
  "dblclick",
  "auxclick",
  "contextmenu",
  "dragstart",
] as const;
const TRAILING_MS = 600;

/** Keeps every phase of a press from the page. */
export class PressGuard {
  #listening: AbortController | null = null;
  #end: ReturnType<typeof setTimeout> | undefined;

  start(onPress: (event: Event) => void): void {
    this.stop();
    this.#listening = new AbortController();
    const { signal } = this.#listening;
    for (const type of PICKER_PRESS_EVENTS) {
      onPerson(type, signal, (event) => {
        swallow(event);
        onPress(event);
      });
    }
  }

  stop(): void {
    clearTimeout(this.#end);
    this.#listening?.abort();
  }

  /** Lets the press under way end first, so that the page never sees half a click. */
  stopAfterPress(): void {
    this.#end = setTimeout(() => this.stop(), TRAILING_MS);
  }
}
