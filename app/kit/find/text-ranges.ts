type Options = {
  limit?: number;
  /** Whether the text inside an element belongs to what is searched. */
  accepts?: (element: Element) => boolean;
};

const MAX_RANGES = 500;

/** Where the pattern matches in the text of an element, also across the elements inside it. The pattern is a global one. */
export function findTextRanges(
  element: Element,
  pattern: RegExp,
  { limit = MAX_RANGES, accepts = () => true }: Options = {},
): Range[] {
  const nodes: { node: Node; start: number }[] = [];
  let text = "";
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, (node) => {
    if (node instanceof Element) return accepts(node) ? NodeFilter.FILTER_SKIP : NodeFilter.FILTER_REJECT;
    return NodeFilter.FILTER_ACCEPT;
  });
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    nodes.push({ node, start: text.length });
    text += node.nodeValue;
  }
  const ranges: Range[] = [];
  if (text === "") return ranges;
  /** The last node that begins before or at this place, after the node that the search has come to. */
  let at = 0;
  const nodeAt = (place: number) => {
    while (at + 1 < nodes.length && nodes[at + 1]!.start <= place) at++;
    return nodes[at]!;
  };
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match && ranges.length < limit; match = pattern.exec(text)) {
    const end = match.index + match[0].length;
    const range = new Range();
    const first = nodeAt(match.index);
    range.setStart(first.node, match.index - first.start);
    const last = nodeAt(Math.max(match.index, end - 1));
    range.setEnd(last.node, end - last.start);
    ranges.push(range);
    if (match[0] === "") pattern.lastIndex++;
  }
  pattern.lastIndex = 0;
  return ranges;
}
