import {
  parserCtx,
  remarkCtx,
  remarkPluginsCtx,
  remarkStringifyOptionsCtx,
  schemaCtx,
  serializerCtx,
} from "@milkdown/kit/core";
import type { Ctx } from "@milkdown/kit/ctx";
import { remarkGFMPlugin } from "@milkdown/kit/preset/gfm";
import type { MarkdownNode, Root } from "@milkdown/kit/transformer";
import { defaultHandlers, type Handlers } from "mdast-util-to-markdown";
import type { MarkdownCodec } from "./kept-markdown.ts";

/** Lets the editor read tables, and write lists and links between pages, as people do. */
export function writeAsPeopleDo(ctx: Ctx): void {
  // Aligned, a longer word in one cell would change every line of its table.
  ctx.set(remarkGFMPlugin.options.key, { tablePipeAlign: false });
  ctx.update(remarkPluginsCtx, (plugins) => [
    ...plugins,
    { plugin: () => (root) => fillRows(root as MarkdownNode), options: {} },
  ]);
  ctx.update(remarkStringifyOptionsCtx, (options) =>
    Object.assign({}, options, { bullet: "-", rule: "-", handlers: Object.assign({}, options.handlers, handlers) }),
  );
}

/** The cells that a table's row lacks are those at its end. The editor would put some of them at its beginning. */
function fillRows({ children = [], type }: MarkdownNode): void {
  if (type !== "table") return children.forEach(fillRows);
  const rows = children.map((row) => row.children ?? []);
  const width = Math.max(...rows.map(({ length }) => length));
  for (const cells of rows) while (cells.length < width) cells.push({ type: "tableCell", children: [] });
}

const handlers: Partial<Handlers> = {
  text: (node, _parent, state, info) =>
    withoutEscapes(withoutOuterSpaces(state.safe(node.value, Object.assign({}, info, { encode: [] })))),
  // Who looks for links to a page reads its address as it stands there.
  link: (node, parent, state, info) => defaultHandlers.link(node, parent, state, info).replace(/\\&(?![#\w]+;)/g, "&"),
};

/** A space that was typed at the end of a line would stand there as `&#x20;`. */
const withoutOuterSpaces = (text: string): string =>
  text.replace(/ *(?<!\\)&#x20;(?=\n|$)/g, "").replace(/(?<=^|\n)&#x20; */g, "");

/** `\[\[page\_name]]` would be no link any more. */
const withoutEscapes = (text: string): string =>
  text.replace(/(!?)\\\[\\?\[([^[\]\n]+)\\?\]\\?\]/g, (_, embed: string, inside: string) => {
    return `${embed}[[${inside.replace(/\\([!-/:-@[-`{-~])/g, "$1")}]]`;
  });

/** The editor's own way to read and write Markdown. */
export function editorCodec(ctx: Ctx): MarkdownCodec {
  const parse = ctx.get(parserCtx);
  const write = ctx.get(serializerCtx);
  const remark = ctx.get(remarkCtx);
  const { doc } = ctx.get(schemaCtx).topNodeType.schema.nodes;
  return {
    places(markdown) {
      const { children } = remark.runSync(remark.parse(markdown), markdown) as Root;
      return children.map(({ position }) => ({ start: position!.start.offset!, end: position!.end.offset! }));
    },
    read: (markdown) => (markdown.trim() ? parse(markdown).children : []),
    write: (nodes) => (nodes.length > 0 ? write(doc!.create(null, [...nodes])) : ""),
  };
}
