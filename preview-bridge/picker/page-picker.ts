/*
 * Runs the picker in the page from switching on to the message with the outcome. The person's
 * events go through the press guard and a few listeners to a Picking, which decides what they mean
 * and calls back; the callbacks post to the window. Drawing runs apart from that, in a loop over
 * animation frames that works out the pointed element and places the outline and the highlights.
 */
import type { PageRect } from "#shared/preview-element.ts";
import type { ElementPicker } from "../core/parts.ts";
import type { WindowLink } from "../core/window-link.ts";
import { describeElement } from "../page/element-description.ts";
import { HoverOutline } from "./hover-outline.ts";
import { inspectedElementAt } from "./inspected-element.ts";
import { onPerson, swallow } from "./person-events.ts";
import { type Pick, Picking } from "./picking.ts";
import { PressGuard } from "./press-guard.ts";
import { SelectionHighlight } from "./selection-highlight.ts";

/** Lets the person point at what they mean: an element, several, or an area. */
export class PagePicker implements ElementPicker {
  readonly #link: WindowLink;
  readonly #outline = new HoverOutline();
  readonly #highlight = new SelectionHighlight();
  readonly #presses = new PressGuard();
  /**
   * Set exactly while the picker is on; the active state is read from it.
   */
  #picking: Picking | null = null;
  /**
   * Ends the listeners for moves, keys and wheel in one go. The press guard has its own, since it
   * may outlast them.
   */
  #listening = new AbortController();
  #cursor = "";
  /**
   * The frame that is asked for, or 0. It keeps a second loop from starting beside the first.
   */
  #frame = 0;

  constructor(link: WindowLink) {
    this.#link = link;
  }

  get active(): boolean {
    return this.#picking !== null;
  }

  setActive(active: boolean): void {
    // Beginning twice would save the crosshair as the page's own cursor and lose the real one.
    if (active === this.active) return;
    if (active) this.#begin();
    else this.#end();
  }

  pressKey(key: string): boolean {
    const isHandled = this.#picking?.pressKey(key) ?? false;
    // Enter and Escape can end the picker within the call above; drawing then only hides the
    // outline.
    if (isHandled) this.#draw();
    return isHandled;
  }

  showHighlights(elements: readonly Element[], region: PageRect | null): void {
    this.#highlight.show(elements, region);
    this.#follow();
  }

  hideHighlight(): void {
    this.#highlight.show([], null);
  }

  inspectedAt(click: MouseEvent) {
    return this.active ? null : inspectedElementAt(click);
  }

  #begin(): void {
    const picking = new Picking({
      collected: (elements) => {
        this.showHighlights(elements, null);
        this.#link.post({ type: "tarn:picker-selection", count: elements.length });
      },
      picked: (pick, how) => this.#report(pick, how === "press"),
      cancelled: () => {
        this.#end();
        this.#link.post({ type: "tarn:picker-cancelled", ts: Date.now() });
      },
    });
    this.#picking = picking;
    // Looks the picking up at each event: after a pick by press the guard still swallows the
    // trailing events, which must not pick again.
    this.#presses.start((event) => this.#picking?.press(event));
    this.#listening = new AbortController();
    const { signal } = this.#listening;
    // While a press is kept from the page, a browser reports the pointer's moves but none of the mouse.
    for (const type of ["mousemove", "pointermove"] as const) onPerson(type, signal, (event) => picking.move(event));
    // Only marks the pointed element as outdated. The next frame looks it up, however many scroll
    // events came before.
    for (const type of ["scroll", "resize"] as const) onPerson(type, signal, () => picking.pointed.shift());
    onPerson("keydown", signal, (event) => this.#onKey(event));
    onPerson("wheel", signal, (event) => {
      // Without Alt the wheel scrolls the page as usual.
      if (!event.altKey) return;
      swallow(event);
      picking.pointed.turnWheel(event);
    });
    this.#cursor = document.body?.style.cursor ?? "";
    if (document.body) document.body.style.cursor = "crosshair";
    this.#follow();
    this.#link.post({ type: "tarn:picker-state", active: true });
  }

  #end(byPress = false): void {
    // The window marks what was picked by itself.
    if (this.#picking?.hasCollection) this.hideHighlight();
    this.#picking = null;
    this.#listening.abort();
    // The pick comes with the first release event, while others such as the click are still to
    // follow. They have to be swallowed too.
    if (byPress) this.#presses.stopAfterPress();
    else this.#presses.stop();
    this.#outline.hide();
    if (document.body) document.body.style.cursor = this.#cursor;
    this.#link.post({ type: "tarn:picker-state", active: false });
  }

  #onKey(event: KeyboardEvent): void {
    const { altKey, ctrlKey, key, metaKey, shiftKey } = event;
    // Combinations with other keys stay with the page and the browser; Shift means something only
    // with Enter.
    if (altKey || ctrlKey || metaKey || (shiftKey && key !== "Enter")) return;
    if (this.pressKey(shiftKey ? "Shift+Enter" : key)) swallow(event);
  }

  #report({ elements, area }: Pick, byPress: boolean): void {
    // A collected element may have left the page since it was chosen.
    const present = elements.filter((element) => element.isConnected);
    const primary = area?.container ?? present[0];
    this.#end(byPress);
    const ts = Date.now();
    // Nothing is left to report, so the window hears of a cancellation instead of a pick.
    if (!primary) return this.#link.post({ type: "tarn:picker-cancelled", ts });
    this.#link.post({
      type: "tarn:element-picked",
      element: describeElement(primary),
      ...((area || present.length > 1) && { elements: present.map(describeElement) }),
      ...(area && { region: rounded(area.region) }),
      ts,
    });
  }

  /** Pages move by themselves: the marks are drawn anew in each frame as long as there are any. */
  #follow(): void {
    if (this.#frame !== 0 || !(this.active || this.#highlight.isShown)) return;
    this.#frame = requestAnimationFrame(() => {
      // Cleared first, or the call at the end would take this frame for one still to come and the
      // loop would stop.
      this.#frame = 0;
      this.#picking?.pointed.update();
      this.#draw();
      this.#highlight.draw();
      this.#follow();
    });
  }

  #draw(): void {
    const area = this.#picking?.area;
    const element = this.#picking?.pointed.element;
    if (area) this.#outline.showArea(area);
    else if (element) this.#outline.showElement(element);
    else this.#outline.hide();
  }
}

const rounded = ({ x, y, w, h }: PageRect): PageRect => ({
  x: Math.round(x),
  y: Math.round(y),
  w: Math.round(w),
  h: Math.round(h),
});
