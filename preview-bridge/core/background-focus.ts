/** Keeps a page that the person is not looking at from taking the keyboard away from where they work. */
export class BackgroundFocus {
  background: boolean;
  /** What counts as focused in the background. */
  target: HTMLElement | null = null;

  constructor(background: boolean) {
    this.background = background;
  }

  install(): void {
    const self = this;
    const { focus } = HTMLElement.prototype;
    HTMLElement.prototype.focus = function (this: HTMLElement, ...options) {
      if (self.background) self.#pretend(this);
      else focus.apply(this, options);
    };
    const focusWindow = window.focus;
    window.focus = () => {
      if (!this.background) focusWindow.call(window);
    };
  }

  /** The page's handlers run as if the element had the focus. */
  #pretend(element: HTMLElement): void {
    const previous = this.target;
    if (element === previous) return;
    this.target = element;
    previous?.dispatchEvent(new FocusEvent("blur", { relatedTarget: element }));
    previous?.dispatchEvent(new FocusEvent("focusout", { relatedTarget: element, bubbles: true }));
    element.dispatchEvent(new FocusEvent("focus", { relatedTarget: previous }));
    element.dispatchEvent(new FocusEvent("focusin", { relatedTarget: previous, bubbles: true }));
  }
}
