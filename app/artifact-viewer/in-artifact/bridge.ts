// Runs in each page of an artifact that the viewer frames, beside the page's own scripts.
import type { ArtifactMessage } from "../messages.ts";

let waiting = false;

const tell = (message: ArtifactMessage) => parent.postMessage(message, "*");

function tellMarked(): void {
  waiting = false;
  const selection = getSelection();
  const text = selection?.toString().trim() ?? "";
  const range = text && selection!.rangeCount > 0 ? selection!.getRangeAt(0) : null;
  const { top = 0, right = 0 } = range?.getBoundingClientRect() ?? {};
  tell({ type: "tarn:marked-passage", text, section: range ? headingAbove(range) : "", top, right });
}

function headingAbove(range: Range): string {
  const headings = [...document.querySelectorAll("h1, h2, h3, h4, h5, h6")];
  const above = headings.findLast((heading) => range.comparePoint(heading, 0) <= 0);
  return above?.textContent.trim().replaceAll(/\s+/g, " ") ?? "";
}

function tellMarkedSoon(): void {
  if (waiting) return;
  waiting = true;
  requestAnimationFrame(tellMarked);
}

/** The frame may show the artifact's own files only: any other page would leave an error in its place. */
function keepLinks(event: MouseEvent): void {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  const [files = ""] = /^.*?\/__revision__\/[^/]+\//.exec(location.href) ?? [];
  if (event.defaultPrevented || !link?.href || link.href.startsWith(files) || staysHere(link)) return;
  event.preventDefault();
  tell({ type: "tarn:link", url: link.href });
}

/** A file that the page made is saved, and its own script runs: neither leads anywhere. */
const staysHere = (link: HTMLAnchorElement) =>
  link.protocol === "javascript:" || (link.hasAttribute("download") && /^(?:blob|data):$/.test(link.protocol));

if (parent !== window) {
  document.addEventListener("selectionchange", tellMarkedSoon);
  addEventListener("scroll", tellMarkedSoon, { capture: true, passive: true });
  addEventListener("resize", tellMarkedSoon);
  addEventListener("click", keepLinks);
}
