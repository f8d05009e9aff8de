/** Whether the page draws the element at all, be it outside of what is scrolled into view: every action scrolls first. */
export function agentElementVisible(element: Element, style = getComputedStyle(element)): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 && style.display !== "none" && style.visibility !== "hidden";
}

/** Of a computed style. Only the fourth number of a colour tells how dense it is: `rgb(255, 0, 0)` is red. */
export const isTransparentColor = (color: string): boolean =>
  /^(?:transparent|rgba\(.*, ?0(?:\.0+)?\)|.*\/ ?0(?:\.0+)?\))?$/.test(color);
