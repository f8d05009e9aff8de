import type { CommentLocation } from "#shared/comment-location.ts";
import { textWithFormulas } from "../markdown/typesetter.ts";

export type MessageLocation = Extract<CommentLocation, { kind: "message" }>;

const LONGEST = 16_000;

/** What stands within a message and is not said by it: controls, and texts for those who can't see. */
const NOT_SAID =
  "button:not(.written-link), time, svg, style, figure > header, .sr-only, .katex-mathml, [data-thread-find-skip]";

const isSaid = (node: Text) => !node.parentElement?.closest(NOT_SAID);

function textNodes(root: Node, accepts: (node: Text) => boolean = isSaid): Text[] {
  if (root instanceof Text) return accepts(root) ? [root] : [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  for (let node = walker.nextNode(); node; node = walker.nextNode())
    if (accepts(node as Text)) nodes.push(node as Text);
  return nodes;
}

/** The part of a text that lies in the range. */
function partIn(range: Range, node: Text): [from: number, to: number] {
  if (!range.intersectsNode(node)) return [0, 0];
  const from = node === range.startContainer ? range.startOffset : 0;
  const to = node === range.endContainer ? range.endOffset : node.length;
  return [from, Math.max(from, to)];
}

/** The one message that a range touches, or null when it touches something else too. */
function messageOf(range: Range): HTMLElement | null {
  let message: HTMLElement | null = null;
  for (const node of textNodes(range.commonAncestorContainer)) {
    if (!node.data.slice(...partIn(range, node)).trim()) continue;
    const around = node.parentElement!.closest<HTMLElement>("[data-message-role]");
    if (!around || (message && around !== message)) return null;
    message = around;
  }
  return message;
}

/** What the person selected of a prompt or an answer, with where it stands on the screen. */
export function captureMessageSelection(
  root: Element,
  selection: Selection | null,
): { location: MessageLocation; rect: DOMRect } | null {
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return null;
  const range = selection.getRangeAt(0);
  const message = messageOf(range);
  const { messageRunId: runId, messageRole: role, messagePartId: partId } = message?.dataset ?? {};
  if (!message || !root.contains(message) || !runId || (role !== "prompt" && role !== "response")) return null;

  let startOffset = 0;
  let matchText = "";
  for (const node of textNodes(message)) {
    const [from, to] = partIn(range, node);
    if (matchText === "") startOffset += to > from ? from : node.length;
    matchText += node.data.slice(from, to);
  }
  matchText = matchText.slice(0, LONGEST);

  let selectedText = textWithFormulas(selection) ?? selection.toString();
  const whole = document.createRange();
  whole.selectNodeContents(message);
  if (range.compareBoundaryPoints(Range.START_TO_START, whole) < 0) selectedText = selectedText.trimStart();
  if (range.compareBoundaryPoints(Range.END_TO_END, whole) > 0) selectedText = selectedText.trimEnd();
  if (!selectedText.trim() || !matchText) return null;
  return {
    location: {
      kind: "message",
      capturedAt: new Date().toISOString(),
      runId,
      role,
      ...(partId && { partId }),
      selectedText: selectedText.slice(0, LONGEST),
      matchText,
      startOffset,
      endOffset: startOffset + matchText.length,
    },
    rect: range.getBoundingClientRect(),
  };
}

/** Where a saved selection stands in its message now; null when it is gone, or could be one of several places. */
export function reanchorMessageSelection(element: Element, location: MessageLocation): Range | null {
  const nodes = textNodes(element);
  const text = nodes.map(({ data }) => data).join("");
  const needle = location.matchText ?? location.selectedText;
  let start = location.startOffset;
  if (text.slice(start, location.endOffset) !== needle) {
    start = text.indexOf(needle);
    if (start < 0 || text.indexOf(needle, start + 1) >= 0) return null;
  }
  const end = start + needle.length;

  const range = document.createRange();
  let hasStart = false;
  let passed = 0;
  for (const node of nodes) {
    const next = passed + node.length;
    if (!hasStart && start < next) {
      range.setStart(node, start - passed);
      hasStart = true;
    }
    if (hasStart && end <= next) {
      range.setEnd(node, end - passed);
      return range;
    }
    passed = next;
  }
  return null;
}
