/** Keeps a page from taking the keyboard away from where the person works, as when it is loaded anew while they write. */
export class BackgroundFocus {
  /** The person is not in the page, whatever happens there: an agent may be at work in it. */
  background: boolean;
  /** What counts as focused meanwhile. */
  target: HTMLElement | null = null;

  constructor(background: boolean) {
    this.background = background;
  }

  install(): void {
    const self = this;
    const { focus } = HTMLElement.prototype;
    HTMLElement.prototype.focus = function (this: HTMLElement, ...options) {
      if (self.isElsewhere) self.#pretend(this);
      else focus.apply(this, options);
    };
    const focusWindow = window.focus;
    window.focus = () => {
      if (!this.isElsewhere) focusWindow.call(window);
    };
  }

  /** Who presses something in the page is in it from then on, before the browser moves the focus there. */
  get isElsewhere(): boolean {
    return this.background || !(document.hasFocus() || navigator.userActivation.isActive);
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
