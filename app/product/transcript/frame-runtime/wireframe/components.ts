/*
 * Makes the state behind a stepper, a list of open keys and a named state. Arguments may be
 * anything, so they are first brought to whole numbers or strings, and changes go out as bubbling
 * events from the component's root.
 */
import { component, emit, wholeNumber } from "./component.ts";

export function twStepper(total?: unknown, initial?: unknown) {
  const count = wholeNumber(total, 1);
  return component({
    total: count,
    step: Math.min(count, wholeNumber(initial, 1)),
    get isFirst(): boolean {
      return this.step === 1;
    },
    get isLast(): boolean {
      return this.step === this.total;
    },
    get progress(): string {
      return `Step ${this.step} of ${this.total}`;
    },
    goTo(value: unknown, notify?: boolean): void {
      // At step 4 of 4, next asks for 5 and is capped to 4; at step 1, back asks for 0 and is
      // raised to 1. Text without a number falls back to the present step. Each then returns
      // without an event.
      const step = Math.min(this.total, wholeNumber(value, this.step));
      if (step === this.step) return;
      this.step = step;
      if (notify !== false) emit(this.$root, "tw:stepper-change", { step, total: this.total });
    },
    next(): void {
      this.goTo(this.step + 1);
    },
    back(): void {
      this.goTo(this.step - 1);
    },
  });
}

export function twToggleList(initialOpen?: unknown) {
  // One key and an array of keys both become a flat list.
  const given = initialOpen === undefined || initialOpen === null ? [] : [initialOpen].flat();
  return component({
    openItems: given.map(String),
    isOpen(key: unknown): boolean {
      return this.openItems.includes(String(key));
    },
    open(key: unknown): void {
      // A key that is open already is not added twice, but the event still goes out.
      if (!this.isOpen(key)) this.openItems.push(String(key));
      emit(this.$root, "tw:toggle-list-change", { key: String(key), open: true });
    },
    close(key: unknown): void {
      this.openItems = this.openItems.filter((item) => item !== String(key));
      emit(this.$root, "tw:toggle-list-change", { key: String(key), open: false });
    },
    toggle(key: unknown): void {
      if (this.isOpen(key)) this.close(key);
      else this.open(key);
    },
  });
}

export function twState(initial?: unknown) {
  return component({
    state: String(initial ?? "") || "loading",
    is(name: unknown): boolean {
      return this.state === String(name);
    },
    set(name: unknown): void {
      this.state = String(name);
      emit(this.$root, "tw:state-change", { state: this.state });
    },
  });
}
