/*
 * Checks that Markdown read into editor blocks comes back byte for byte, and that a change leaves
 * the rest as it was written. One codec, taken from a Milkdown editor without a view, serves all
 * tests. Each sample page goes through the same rounds: unchanged, with a word added to its texts
 * in turn, with a block added at each place, and with each block removed. The later tests look at
 * short table rows, spaces at the ends and the form of new text.
 */
import { Editor, SerializerReady } from "@milkdown/kit/core";
import { commonmark } from "@milkdown/kit/preset/commonmark";
import { gfm } from "@milkdown/kit/preset/gfm";
import { Fragment, type Node, Slice } from "@milkdown/kit/prose/model";
import { EditorState } from "@milkdown/kit/prose/state";
import { fixTables } from "@milkdown/kit/prose/tables";
import { beforeAll, expect, test, vi } from "vitest";
import { KeptMarkdown, type MarkdownCodec } from "./kept-markdown.ts";
import { editorCodec, writeAsPeopleDo } from "./markdown-codec.ts";

/**
 * The pages use forms that the editor writes otherwise, such as `*` for bullets where it puts `-`.
 * A block written anew instead of kept therefore shows up as a difference.
 */
const pages = {
  "one line without a break": "Only words",
  "Windows line breaks": "# Title\r\n\r\nOne *word*  \r\nand more\r\n\r\n\r\n* a\r\n* b\r\n",
  "tables of all widths": "| a|b |\n|-|:-:|\n|1 |  a \\| b|\n| 22|\n\nName | Price\n--- | ---:\nTea | 2\n",
  "HTML between and in paragraphs":
    '<!-- note -->\n\n<details>\n<summary>More</summary>\n\nInside <kbd>K</kbd> <br> it\n\n</details>\n\nLast<img src="a.png">\n',
  "code with fences, tildes and indents":
    "```ts title=x\nconst a = `b`;\n\n\n```\n\n~~~\n``` [[no]]\n~~~\n\n    indented\n\n``a`b`` end\n",
  "footnotes and references":
    "One[^1] and [two][ref], [three].\n\n[ref]: <http://a.b/c d> 'T'\n[three]: /x\n\n[^1]: The note\n    goes on.\n\nLast\n",
  "lists with odd indents":
    "*   a\n\n    more\n*   b\n      + deep\n      + er\n\n3) three\n4) four\n\n- [ ] open\n- [x]  done\n1. one\n1. two\n",
  "links between pages":
    "[a](/app/wiki?path=b&scope=org) See [[Some_page#First *step*|here]], ![[guides/set_up]] and [[Größe]].\n\n* [[a]]\n\n\\[\\[no link]]\n",
  "images with texts":
    '![A cat, 1.00](../assets/c.png "T")\n\n![](x.png)text ![b_c][i]\n\n[i]: b.png\n\n<img alt="d" src="d.png">\n',
  "headings of both kinds":
    "Title\n===\nText\n\nSub\n---\n# Closed #\n## Next\nText __bold__ _thin_ *x*\n***\nand\n\n___\n",
  "characters that could be marks":
    "snake_case 2 * 3 * 4 <3 a_b_c 1\\. #no &amp; &copy; ~x~\n\n+ a\n\n> quote\ngoes on\n> > deep\n\nhttp://a.b/c_d_e <http://x.y>\n",
  "spaces and blank lines": "\n\n  Text \t with  spaces   \nand\ttabs\\\nbroken\n\n\n\n\nLast   \n\n\n",
};

let codec: MarkdownCodec;

beforeAll(async () => {
  // The texts are read and written without a view, which alone needs a document.
  const events = new EventTarget();
  // Called as bare globals these have no receiver, so each is bound to the one target. An event
  // sent through one then reaches the listeners added through another.
  for (const name of ["addEventListener", "removeEventListener", "dispatchEvent"] as const)
    vi.stubGlobal(name, events[name].bind(events));
  vi.stubGlobal("document", { createElement: () => ({}) });
  const editor = Editor.make().config(writeAsPeopleDo).use(commonmark).use(gfm);
  editor.create().catch(() => {});
  await editor.ctx.wait(SerializerReady);
  // The codec takes the parser, serializer, remark and schema from the context, not the view. So
  // the serializer is awaited instead of create(), whose failure is ignored.
  codec = editorCodec(editor.ctx);
});

/**
 * A word that none of the pages contains, so that searching for it finds the added one.
 */
const NEW = "Neuling";

/** The block with a new word at the end of its text of that number; null when it has fewer. */
function withWord(block: Node, number: number): Node | null {
  let found: { node: Node; at: number } | undefined;
  let count = 0;
  block.descendants((node, at) => {
    // Text in links is passed over and does not use up a number. The counter goes on after a hit,
    // so `found` is set once.
    if (node.isText && !node.marks.some(({ type }) => type.name === "link") && count++ === number) found = { node, at };
  });
  if (!found) return null;
  // Both descendants and replace count from the start of the block's content, so the position fits
  // without an offset.
  const end = found.at + found.node.nodeSize;
  // With the marks of the text before it, the word lands inside `*word*` and not behind it.
  const word = block.type.schema.text(NEW, found.node.marks);
  return block.replace(end, end, new Slice(Fragment.from(word), 0, 0));
}

test.for(Object.entries(pages))("keeps %s", ([, source]) => {
  const nodes = codec.read(source);
  const places = codec.places(source);
  const kept = KeptMarkdown.of(source, codec, nodes)!;
  expect(kept.markdownOf(nodes)).toBe(source);

  for (const [index, block] of nodes.entries()) {
    // Ends when withWord returns null, that is, when the block has no text of that number.
    for (let number = 0; ; number++) {
      const changed = withWord(block, number);
      if (!changed) break;
      const markdown = kept.markdownOf(nodes.with(index, changed));
      // Two parts mean that the word stands there exactly once.
      expect(markdown.split(NEW)).toHaveLength(2);
      expect(markdown.replace(NEW, "")).toBe(source);
    }
  }

  const [added] = codec.read(NEW);
  const stays = (markdown: string, without = -1) => {
    const others = places.filter((_, index) => index !== without).map(({ start, end }) => source.slice(start, end));
    // Takes `[three]: /x` but not the footnote `[^1]: …`, as `^` is no word character. Definitions
    // have to stay whichever block is removed.
    const definitions = source.match(/^\[\w+\]: .*$/gm) ?? [];
    for (const text of [...others, ...definitions]) expect(markdown).toContain(text);
  };
  // The length is included so that a block is also added behind the last one.
  for (const index of [...nodes.keys(), nodes.length]) {
    const longer = kept.markdownOf(nodes.toSpliced(index, 0, added!));
    // Found at the same index, the new block has not run together with a neighbour.
    expect(codec.read(longer)[index]!.textContent).toBe(NEW);
    stays(longer);
    if (index < nodes.length) stays(kept.markdownOf(nodes.toSpliced(index, 1)), index);
  }
});

test("a cell that a table's row lacks is at the row's end", () => {
  // The first table has rows that lack one and two cells. In the second a row is wider than the
  // heading, so it is the heading that gets filled.
  const doc = codec.read("| a | b | c |\n|-|-|-|\n| 1 | 2 |\n| 3 |\n\n| d |\n|-|\n| x|y |\n");
  const { schema } = doc[0]!.type;
  const state = EditorState.create({ doc: schema.topNodeType.create(null, [...doc]) });
  // What the editor adds itself may stand anywhere.
  expect(fixTables(state)).toBeUndefined();
  const rows = (table: Node) => table.children.map((row) => row.children.map(({ textContent }) => textContent));
  expect(doc.map(rows)).toEqual([
    [
      ["a", "b", "c"],
      ["1", "2", ""],
      ["3", "", ""],
    ],
    [
      ["d", ""],
      ["x", "y"],
    ],
  ]);
});

test("a space at the end of what was typed leaves no trace", () => {
  const source = "One\n\nTwo\n";
  const nodes = codec.read(source);
  const kept = KeptMarkdown.of(source, codec, nodes)!;
  const { schema } = nodes[0]!.type;
  const typed = (text: string) => schema.nodes["paragraph"]!.create(null, schema.text(text));
  expect(kept.markdownOf([nodes[0]!, typed("Two more ")])).toBe("One\n\nTwo more\n");
  // "  One  " is written as "One" and so counts as unchanged. The `&#x20;` that was typed as text
  // is kept, with its ampersand escaped.
  expect(kept.markdownOf([typed("  One  "), nodes[1]!, typed(" Last &#x20;")])).toBe("One\n\nTwo\n\nLast \\&#x20;\n");
});

test("what is new stands there as the wiki reads it", () => {
  const written = "[Refunds](/app/wiki?path=a%2Fb&scope=org) and [[Some_page#One_two|three]], \\[1] and # x\n";
  expect(codec.write(codec.read(written))).toBe(written);
});
