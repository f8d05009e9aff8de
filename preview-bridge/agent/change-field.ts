/** Puts a text into a field in place of what it holds, and tells the page. */
export function replaceText(element: Element, text: string): void {
  if ((element as HTMLElement).isContentEditable) element.textContent = text;
  else {
    setNativeValue(element, "value", text);
    // Browsers empty a date or a number that they can't read.
    if (text && (element as HTMLInputElement).value === "") {
      throw new Error(
        `A field of the type "${(element as HTMLInputElement).type}" does not take this text. It is empty now.`,
      );
    }
  }
  tellOfChange(element);
}

/** Past a framework that watches the element's own property: it would take the event that follows for nothing new. */
export function setNativeValue(element: Element, property: "value" | "selectedIndex", value: unknown): void {
  for (let type = Object.getPrototypeOf(element); type; type = Object.getPrototypeOf(type)) {
    const setter = Object.getOwnPropertyDescriptor(type, property)?.set;
    if (setter) return setter.call(element, value);
  }
  throw new Error(`A ${element.localName} element takes no text. Name the field itself.`);
}

export function tellOfChange(element: Element): void {
  element.dispatchEvent(new Event("input", { bubbles: true }));
  element.dispatchEvent(new Event("change", { bubbles: true }));
}
