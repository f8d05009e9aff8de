/*
 * Links tabs to panels by key and keeps one key active. Clicks, keys and calls from markup end in
 * select, which stores the key, applies it to the elements and emits an event. The list of tabs is
 * read anew whenever apply runs: after the first tick, on each selection and when elements come or
 * go.
 */
import { component, emit, idOf, ownElements, setAttributes, watchElements } from "./component.ts";

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

type Keyed = { key: string; element: HTMLElement };

/** The component's elements with the attribute, by its value or else by their place. */
function keyed(root: Element, attribute: string): Keyed[] {
  // A tab and a panel without a value still meet by place: the second of each gets the key 1.
  return ownElements(root, "twTabs", attribute).map((element, index) => ({
    key: element.getAttribute(attribute) || String(index),
    element,
  }));
}

export function twTabs(initial?: unknown) {
  // Empty until apply has first run, so a click before then finds no tab.
  let tabs: Keyed[] = [];
  const ends = new AbortController();

  return component({
    active: initial === undefined || initial === null ? null : String(initial),
    init(): void {
      const root = this.$root;
      const { signal } = ends;
      // A click on an icon or text within a tab counts as one on the tab.
      const pressed = (event: Event) =>
        tabs.find(({ element }) => event.target instanceof Node && element.contains(event.target));
      root.addEventListener(
        "click",
        (event) => {
          const tab = pressed(event);
          if (tab) this.select(tab.key);
        },
        { signal },
      );
      root.addEventListener("keydown", (event) => this.move(event, pressed(event)), { signal });
      signal.addEventListener(
        "abort",
        watchElements(root, () => this.apply()),
      );
      void this.$nextTick().then(() => this.apply());
    },
    destroy(): void {
      ends.abort();
    },

    move(event: KeyboardEvent, from: Keyed | undefined): void {
      const step = Object.hasOwn(STEPS, event.key) ? STEPS[event.key]! : 0;
      // Keys pressed outside a tab, such as in a panel's text field, keep their usual effect.
      if (!from || (step === 0 && event.key !== "Home" && event.key !== "End")) return;
      event.preventDefault();
      const at = step === 0 ? (event.key === "Home" ? 0 : -1) : tabs.indexOf(from) + step;
      // Wraps round at both ends. With three tabs, right from the last gives 3 % 3 = 0, and left
      // from the first gives -1, which at reads as the last, as it does for End.
      this.select(tabs.at(at % tabs.length)!.key, true);
    },
    select(key: unknown, focus = false): void {
      const tab = tabs.find((other) => other.key === String(key));
      if (!tab) return;
      this.active = tab.key;
      this.apply();
      if (focus) tab.element.focus();
      emit(this.$root, "tw:tabs-change", { active: tab.key });
    },
    isSelected(key: unknown): boolean {
      return this.active === String(key);
    },
    next(): void {
      this.step(1);
    },
    previous(): void {
      this.step(-1);
    },
    step(by: number): void {
      const at = Math.max(
        0,
        tabs.findIndex(({ key }) => key === this.active),
      );
      // If no tab is active, the count starts from the first. Without any tabs the remainder is
      // NaN and at finds nothing, hence the check below.
      const tab = tabs.at((at + by) % tabs.length);
      if (tab) this.select(tab.key, true);
    },

    /** Brings the elements in line with the selection; tabs may have come since. */
    apply(): void {
      const root = this.$root;
      tabs = keyed(root, "data-tw-tab");
      // The first tab is taken only where there is no key yet; a given key is kept even if its tab
      // has not come.
      this.active ??= tabs[0]?.key ?? null;
      for (const list of ownElements(root, "twTabs", "data-tw-tablist")) {
        setAttributes(list, { role: "tablist" });
        if (!list.hasAttribute("aria-orientation")) {
          list.setAttribute("aria-orientation", list.getAttribute("data-tw-orientation") || "horizontal");
        }
      }
      const panels = keyed(root, "data-tw-panel");
      for (const { key, element } of tabs) {
        const isActive = key === this.active;
        // Only the active tab is reached with the Tab key; the arrow keys lead to the others.
        setAttributes(element, { role: "tab", "aria-selected": String(isActive), tabindex: isActive ? "0" : "-1" });
        const panel = panels.find((other) => other.key === key)?.element;
        if (!panel) continue;
        setAttributes(panel, { role: "tabpanel", "aria-labelledby": idOf(element, "tab") });
        setAttributes(element, { "aria-controls": idOf(panel, "panel") });
      }
      // Goes over the panels and not the tabs, so a panel without a tab is hidden too unless its
      // key is active.
      for (const { key, element } of panels) element.hidden = key !== this.active;
    },
  });
}
