const numbers = new WeakMap<Element, number>();
const elements = new Map<number, Element>();

/** The number under which an agent knows the element. It stays the same in every later outline. */
export function agentAssignRef(element: Element): number {
  const number = numbers.get(element) ?? ++count;
  numbers.set(element, number);
  elements.set(number, element);
  return number;
}
let count = 0;

export function agentResolveRef(number: number): Element {
  const element = elements.get(number);
  if (!element) {
    throw new Error(
      `unknown ref=${number}. Refs come from the page outline — call BrowserPreview with no steps to get a fresh one.`,
    );
  }
  if (!element.isConnected) {
    throw new Error(
      `ref=${number} is stale: that element has been removed from the page since the outline you are reading was taken (a re-render, or a route change). Take a fresh outline and use the new ref.`,
    );
  }
  return element;
}

/** Lets go of elements that have left the page. One that comes back gets its old number. */
export function dropDeadRefs(): void {
  for (const [number, element] of elements) if (!element.isConnected) elements.delete(number);
}
