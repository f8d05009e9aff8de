import { agentAriaHandle } from "./element-handles.ts";
import { drawnParentOf, tagOf } from "./nodes.ts";

const SCROLLPORT_SCAN_LIMIT = 1_500;
/** Most boxes are a pixel or two over without anything to scroll to. */
const SLACK_PX = 8;

export type ScrollStep = { to?: unknown; by?: unknown; by_x?: unknown };

export function agentIsScrollable(element: Element, axis: "x" | "y", style = getComputedStyle(element)): boolean {
  if (element === document.body || element === document.documentElement) return false;
  const overflow = axis === "x" ? style.overflowX : style.overflowY;
  const hidden = axis === "x" ? element.scrollWidth - element.clientWidth : element.scrollHeight - element.clientHeight;
  return /auto|scroll/.test(overflow) && hidden > SLACK_PX;
}

/** "vertical", "horizontal", both, or "". */
export function agentScrollAxes(element: Element, style = getComputedStyle(element)): string {
  const axes = [
    agentIsScrollable(element, "y", style) && "vertical",
    agentIsScrollable(element, "x", style) && "horizontal",
  ];
  return axes.filter(Boolean).join("+");
}

/** The element itself or the nearest one around it that scrolls; null where only the page does. */
export function agentScrollportFor(element: Element): Element | null {
  for (let at: Element | null = element; at; at = drawnParentOf(at)) if (agentScrollAxes(at)) return at;
  return null;
}

/** What scrolls in the page, by names that an agent can use. */
export function agentScrollportHandles(limit = 3): string[] {
  const handles: string[] = [];
  const candidates = document.querySelectorAll("div, section, main, aside, ul, ol, table, tbody, form, nav");
  for (const element of Array.from(candidates).slice(0, SCROLLPORT_SCAN_LIMIT)) {
    if (handles.length >= limit) break;
    const axes = agentScrollAxes(element);
    if (axes) handles.push(`${agentAriaHandle(element) || `<${tagOf(element)}>`} (${axes})`);
  }
  return handles;
}

/** Scrolls an element, or the page, and tells where that ended: whether more follows decides on the next step. */
export function agentScrollPort(port: Element | null, { to, by, by_x: byX }: ScrollStep): string {
  const box = port ?? document.scrollingElement ?? document.documentElement;
  const highestLeft = Math.max(0, box.scrollWidth - box.clientWidth);
  const highestTop = Math.max(0, box.scrollHeight - box.clientHeight);
  const startLeft = to === "left" ? 0 : to === "right" ? highestLeft : box.scrollLeft;
  const startTop = to === "top" ? 0 : to === "bottom" ? highestTop : box.scrollTop;
  const left = clamp(startLeft + (typeof byX === "number" ? byX : 0), highestLeft);
  const top = clamp(startTop + (typeof by === "number" ? by : 0), highestTop);
  box.scrollTo({ left, top, behavior: "instant" });
  const isAtEnd = left === highestLeft && top === highestTop;
  const position = `x=${Math.round(left)}/${highestLeft} y=${Math.round(top)}/${highestTop}`;
  return `${port ? "container" : "page"} now at ${position}${isAtEnd ? " (end reached)" : ""}`;
}

const clamp = (offset: number, highest: number) => Math.min(Math.max(offset, 0), highest);
