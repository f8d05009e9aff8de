/*
 * Turns parsed Markdown nodes into Vue nodes. `useDrawing` takes the element components, link
 * definitions and people from the components above and returns functions that call each other down
 * the tree. Siblings go through `drawAll`, which deals with HTML and coloured spans and hands
 * other nodes to `draw`, which comes back to `drawAll` for their children. List items and table
 * rows are components that call `useDrawing` for themselves. Nodes of the kinds in
 * `MarkdownElements` are left to the provided components.
 */
import type { ListItemNode, ParsedNode, TableNode, TableRowNode } from "@markmend/ast";
import { PhCheckSquare, PhSquare } from "@phosphor-icons/vue";
import { type Component, type FunctionalComponent, h, type InjectionKey, inject, type VNodeChild } from "vue";
import { definitionName, definitionsKey, mentionContextKey } from "./contexts.ts";
import { type HtmlPiece, pairedTags, readHtml } from "./html-tags.ts";
import { drawnSpanStyle } from "./span-style.ts";
import { childrenOf } from "./syntax-tree.ts";

/** The kinds of nodes that have components of their own. Each gets its `node`. */
export type MarkdownElements = Record<
  "blockquote" | "code" | "image" | "inlineCode" | "link" | "inlineMath" | "math" | "mentions",
  Component
>;
export const markdownElementsKey: InjectionKey<MarkdownElements> = Symbol("tarn.markdown-elements");

/**
 * Blocks that hold blocks. HTML directly in one of these, or at the top, stands on lines of its
 * own; elsewhere, as in a paragraph, it is part of a line.
 */
const HOLDS_BLOCKS = new Set<string>(["blockquote", "listItem", "footnoteDefinition"]);

type Props = { nodes: readonly ParsedNode[]; parent?: ParsedNode | undefined };

/** Draws the nodes of a text one after another. */
const MarkdownNodes: FunctionalComponent<Props> = ({ nodes, parent }) => useDrawing().drawAll(nodes, parent);
MarkdownNodes.props = ["nodes", "parent"];

/**
 * `align` is one string, such as "left right", because Vue compares props by identity: a new array
 * at each drawing would draw the rows again even if nothing in them had changed.
 */
type RowProps = { row: TableRowNode; tag: "th" | "td"; align: string };

/** A component for each row, as for each item of a list: the others are not drawn again when one comes to them. */
const TableRow: FunctionalComponent<RowProps> = ({ row, tag, align }) => {
  const { inside } = useDrawing();
  // An empty string splits into one empty side, and a row may have more cells than there are
  // sides. Both end up as "left".
  const aligns = align.split(" ");
  const cells = row.children.map((cell, index) =>
    h(tag, { style: { textAlign: aligns[index] || "left" }, ...(tag === "th" && { scope: "col" }) }, inside(cell)),
  );
  return h("tr", cells);
};
TableRow.props = ["row", "tag", "align"];

type ItemProps = { node: ListItemNode; isNumbered: boolean; isLoose: boolean };

const ListItem: FunctionalComponent<ItemProps> = (props) => useDrawing().drawItem(props);
ListItem.props = ["node", "isNumbered", "isLoose"];

/**
 * Calls `inject`, so it has to run while a component is being drawn, not in a later callback. The
 * elements must be provided above. Definitions and people may be missing: references then fall
 * back to their words, and text stays plain.
 */
function useDrawing() {
  const elements = inject(markdownElementsKey)!;
  const definitions = inject(definitionsKey, undefined);
  const people = inject(mentionContextKey, undefined);

  const inside = (node: ParsedNode) => drawAll(childrenOf(node), node);

  // `paired` is worked out once for all siblings and passed on into a coloured span. If a bold tag
  // is opened before the span and closed inside it, the span's own nodes hold only the closing
  // half, which would count as unpaired and show up as text.
  function drawAll(
    list: readonly ParsedNode[],
    around: ParsedNode | undefined,
    paired = pairedTags(list),
  ): VNodeChild[] {
    const drawn: VNodeChild[] = [];
    const isBlock = !around || HOLDS_BLOCKS.has(around.type);
    for (let index = 0; index < list.length; index++) {
      const node = list[index]!;
      // What is defined elsewhere comes before a piece of a text, which has to keep its place.
      if (node.type === "definition" || (node.type === "footnoteDefinition" && !node.children.length)) continue;
      const html = node.type === "html" ? readHtml(node.value, { paired, isBlock }) : null;
      if (html?.kind !== "coloured") {
        drawn.push(html ? drawHtml(html) : draw(node, around));
        continue;
      }
      // The colours hold up to the end of the span, which is a node of its own.
      const rest = list.slice(index + 1);
      const end = rest.findIndex((later) => later.type === "html" && /^<\/span\s*>$/i.test(later.value));
      const coloured = end < 0 ? rest : rest.slice(0, end);
      drawn.push(h("span", { style: drawnSpanStyle(html.style) }, drawAll(coloured, around, paired)));
      // For the nodes span, a, b, end, c the index moves from 0 by 2 + 1 to 3, and the loop goes
      // on at c. Without an end the span takes in all that is left, and the loop stops.
      index += coloured.length + (end < 0 ? 0 : 1);
    }
    return drawn;
  }

  function draw(node: ParsedNode, around: ParsedNode | undefined): VNodeChild {
    switch (node.type) {
      // Goes to the mentions component only if there are people and the text is not directly
      // within a link.
      case "text":
        return people?.value.length && around?.type !== "link"
          ? h(elements.mentions, { text: node.value, profiles: people.value })
          : node.value;
      case "paragraph":
        return h("p", { "data-stream-markdown": "paragraph", class: "whitespace-pre-line" }, inside(node));
      case "heading":
        // Headings start two levels lower and stop at the sixth: depth 1 becomes h3, and depths 4
        // to 6 all become h6. The data attribute keeps the depth as written.
        return h(
          `h${Math.min(6, node.depth + 2)}`,
          {
            "data-stream-markdown": `heading-${node.depth}`,
            class: ["font-strong", node.depth < 3 && "text-head leading-read"],
          },
          inside(node),
        );
      case "strong":
      case "emphasis":
      case "delete":
        return h({ strong: "strong", emphasis: "em", delete: "del" }[node.type], inside(node));
      case "break":
        return h("br");
      case "thematicBreak":
        return h("hr", { class: "border-t" });
      case "list": {
        const [tag, look] = node.ordered ? ["ol", "list-decimal pl-6 marker:text-quiet"] : ["ul", ""];
        const start = node.ordered && node.start !== 1 ? { start: node.start } : {};
        // One blank line parts the words of all items.
        const isLoose = Boolean(node.spread) || node.children.some(({ spread }) => spread);
        // `isLoose` is a prop of each item, so when a growing list turns loose, items whose own
        // node stayed the same are drawn again too.
        return h(
          tag!,
          {
            "data-stream-markdown": tag === "ol" ? "ordered-list" : "unordered-list",
            class: [look, isLoose ? "[--item-gap:10px]" : "[--item-gap:4px]"],
            ...start,
          },
          node.children.map((item) => h(ListItem, { node: item, isNumbered: Boolean(node.ordered), isLoose })),
        );
      }
      case "table":
        return drawTable(node);
      case "linkReference":
      case "imageReference": {
        const target = definitions?.value.get(definitionName(node));
        if (!target) return node.type === "linkReference" ? inside(node) : node.alt;
        const type = node.type === "linkReference" ? "link" : "image";
        // The reference keeps its children and takes its address from the target. `type` is spread
        // last so that it wins, and as it is no reference any more, `draw` does not come back
        // here.
        return draw({ ...node, ...target, type } as ParsedNode, around);
      }
      case "footnoteReference":
        return h("sup", { class: "text-quiet" }, `[${node.label ?? node.identifier}]`);
      case "footnoteDefinition":
        return h("div", { class: "flex gap-2 text-note text-quiet" }, [
          h("span", `[${node.label ?? node.identifier}]`),
          h("div", { class: "min-w-0" }, inside(node)),
        ]);
      case "blockquote":
      case "code":
      case "image":
      case "inlineCode":
      case "link":
      case "inlineMath":
      case "math":
        return h(elements[node.type], { node });
      default:
        return null;
    }
  }

  function drawItem({ node, isNumbered, isLoose }: ItemProps): VNodeChild {
    // `false` is a task that is still open; null or undefined means a plain item.
    const isTask = typeof node.checked === "boolean";
    const mark = isTask
      ? h(node.checked ? PhCheckSquare : PhSquare, {
          class: "absolute top-[3px] left-0 size-icon text-quiet",
          role: "img",
          "aria-label": node.checked ? "Done" : "Not done",
        })
      : null;
    const look = isTask ? "relative pl-6" : isNumbered ? "pl-0.5" : "dash relative pl-4";
    // In a tight list an item's words are no paragraph of their own.
    const words = childrenOf(node).flatMap((child) =>
      child.type === "paragraph" && !isLoose
        ? [h("span", { class: "whitespace-pre-line" }, inside(child))]
        : [draw(child, node)],
    );
    return h("li", { "data-stream-markdown": "list-item", class: look }, [mark, words]);
  }

  function drawTable(node: TableNode): VNodeChild {
    // The first row is the head. A table without rows gets no head and an empty body.
    const [head, ...rows] = node.children;
    const align = (node.align ?? []).map((side) => side ?? "left").join(" ");
    return h("div", { "data-stream-markdown": "table", class: "overflow-x-auto" }, [
      h("table", { class: "written-table" }, [
        head && h("thead", h(TableRow, { row: head, tag: "th", align })),
        h(
          "tbody",
          rows.map((row) => h(TableRow, { row, tag: "td", align })),
        ),
      ]),
    ]);
  }

  return { drawAll, drawItem, inside };
}

/**
 * Words are returned as a string, which Vue draws as text: a tag left in them is shown as written
 * and makes no element.
 */
function drawHtml(html: Exclude<HtmlPiece, { kind: "coloured" }>): VNodeChild {
  if (html.kind === "break") return h("br");
  return html.text;
}

export default MarkdownNodes;
