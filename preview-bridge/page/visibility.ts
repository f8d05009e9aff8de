/** Whether the page draws the element at all, be it outside of what is scrolled into view: every action scrolls first. */
export function agentElementVisible(element: Element, style = getComputedStyle(element)): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 && style.display !== "none" && style.visibility !== "hidden";
}
