// Pages may declare names like `Text` or `Element` themselves, and a form offers its fields as properties:
// neither the classes of nodes nor properties like `children` and `id` can be relied on.

export const isElement = (node: Node): node is Element => node.nodeType === 1;
export const isText = (node: Node): node is Text => node.nodeType === 3;

export const childElementsOf = (parent: Node): Element[] => Array.from(parent.childNodes).filter(isElement);

export const idOf = (element: Element): string => element.getAttribute("id") ?? "";

/** Ids that kits make up anew whenever they draw. */
const VOLATILE_ID =
  /^(?:pv_id_|headlessui-|radix-|reka-|mui-|el-id-|react-aria|ember\d|__BVID__|uid_|v-\d|:r[a-z0-9]+:|«r[a-z0-9]+»|_r_[a-z0-9]+_)/i;

/** The element's id if it will still be there when somebody looks for it; else "". */
export const lastingIdOf = (element: Element): string => {
  const id = idOf(element);
  return VOLATILE_ID.test(id) ? "" : id;
};
export const tagOf = (element: Element): string => element.localName.toLowerCase();

/** The element around this one, also out of a shadow root. */
export function outerElementOf(element: Element): Element | null {
  const parent = element.parentNode;
  if (!parent || isElement(parent)) return parent;
  return (parent as Partial<ShadowRoot>).host ?? null;
}

/** What the page draws inside the element: an open shadow root in place of its own nodes, which slots take in there. */
export const drawnNodesOf = (element: Element): Node[] =>
  Array.from((element.shadowRoot ?? element).childNodes).flatMap((node) =>
    node instanceof HTMLSlotElement ? node.assignedNodes({ flatten: true }) : [node],
  );

/** The element around this one as the page draws them. */
export const drawnParentOf = (element: Element): Element | null => outerElementOf(element.assignedSlot ?? element);

export function isDrawnInside(element: Element, container: Element): boolean {
  for (let at: Element | null = element; at; at = drawnParentOf(at)) if (at === container) return true;
  return false;
}

/** All elements below, also in open shadow roots. */
export const elementsBelow = (root: ParentNode): Element[] =>
  Array.from(root.querySelectorAll("*")).flatMap((element) =>
    element.shadowRoot ? [element, ...elementsBelow(element.shadowRoot)] : [element],
  );

/** What the pointer would reach, also inside of open shadow roots. */
export function elementAt({ x, y }: { x: number; y: number }): Element | null {
  let found = document.elementFromPoint(x, y);
  while (found?.shadowRoot) {
    const inner = found.shadowRoot.elementFromPoint(x, y);
    if (!inner || !found.shadowRoot.contains(inner)) break;
    found = inner;
  }
  return found;
}

export const isBefore = (node: Node, other: Node): boolean => (node.compareDocumentPosition(other) & 4) !== 0;

/** The text in one line, without blanks around it. */
export const agentTidy = (text: unknown): string =>
  String(text ?? "")
    .trim()
    .replace(/\s+/g, " ");
