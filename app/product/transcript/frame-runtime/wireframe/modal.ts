/*
 * Keeps a dialog open or closed and its accessibility attributes in line with that. Clicks, Escape
 * and calls from markup go through open and close, which change the state, apply it to the
 * elements and then emit an event. Applying also happens after the first tick and when elements
 * come or go, so a dialog that arrives late is brought in line.
 */
import { component, emit, idOf, ownElements, setAttributes, watchElements } from "./component.ts";

export function twModal(initiallyOpen?: unknown) {
  // Aborting this ends the listeners and the observer at once. The one on the window would
  // otherwise outlive the component.
  const ends = new AbortController();

  return component({
    isOpen: initiallyOpen === true,
    init(): void {
      const root = this.$root;
      const { signal } = ends;
      root.addEventListener(
        "click",
        ({ target }) => {
          // Looked up at each click, so buttons that came later work, and those of a modal nested
          // inside are left to it.
          const isIn = (attribute: string) =>
            ownElements(root, "twModal", attribute).some((element) => element.contains(target as Node));
          if (isIn("data-tw-modal-open")) this.open();
          else if (isIn("data-tw-modal-close")) this.close();
        },
        { signal },
      );
      window.addEventListener("keydown", ({ key }) => key === "Escape" && this.close(), { signal });
      signal.addEventListener(
        "abort",
        watchElements(root, () => this.apply()),
      );
      void this.$nextTick().then(() => this.apply());
    },
    destroy(): void {
      ends.abort();
    },

    open(): void {
      if (this.isOpen) return;
      this.isOpen = true;
      this.apply();
      emit(this.$root, "tw:modal-open");
    },
    close(): void {
      if (!this.isOpen) return;
      this.isOpen = false;
      this.apply();
      emit(this.$root, "tw:modal-close");
    },
    toggle(): void {
      if (this.isOpen) this.close();
      else this.open();
    },

    apply(): void {
      const [dialog] = ownElements(this.$root, "twModal", "data-tw-dialog");
      if (!dialog) return;
      setAttributes(dialog, { role: "dialog", "aria-modal": "true", "aria-hidden": String(!this.isOpen) });
      // A name given in the markup stays; otherwise the first heading names the dialog.
      if (!dialog.hasAttribute("aria-label") && !dialog.hasAttribute("aria-labelledby")) {
        const title = dialog.querySelector("h1, h2, h3, h4, h5, h6");
        if (title) dialog.setAttribute("aria-labelledby", idOf(title, "dialog-title"));
      }
      for (const trigger of ownElements(this.$root, "twModal", "data-tw-modal-open")) {
        setAttributes(trigger, { "aria-expanded": String(this.isOpen), "aria-controls": idOf(dialog, "dialog") });
      }
      // Where the markup binds the dialog's visibility itself, that decides.
      if (!dialog.hasAttribute("x-show")) dialog.hidden = !this.isOpen;
    },
  });
}
