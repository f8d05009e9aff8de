/** Keeps a page from taking the keyboard away from where the person works, as when it is loaded anew while they write. */
export class BackgroundFocus {
  /** The person is not in the page, whatever happens there: an agent may be at work in it. */
  background: boolean;
  /** What counts as focused meanwhile; undefined until that is settled. */
  target: HTMLElement | null | undefined;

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

  /** Where keys go. */
  get focused(): Element {
    if (this.isElsewhere && this.target !== undefined) return this.target?.isConnected ? this.target : document.body;
    let focused = document.activeElement;
    while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
    return focused ?? document.body;
  }

  /** Takes the focus from the element that has it. */
  drop(): void {
    if (this.isElsewhere) this.#pretend(null);
    else (this.focused as HTMLElement).blur();
  }

  /** The page's handlers run as if the element had the focus. */
  #pretend(element: HTMLElement | null): void {
    const previous = this.target ?? null;
    this.target = element;
    if (element === previous) return;
    previous?.dispatchEvent(new FocusEvent("blur", { relatedTarget: element }));
    previous?.dispatchEvent(new FocusEvent("focusout", { relatedTarget: element, bubbles: true }));
    element?.dispatchEvent(new FocusEvent("focus", { relatedTarget: previous }));
    element?.dispatchEvent(new FocusEvent("focusin", { relatedTarget: previous, bubbles: true }));
  }
}
