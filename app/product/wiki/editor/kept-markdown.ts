import type { Node } from "@milkdown/kit/prose/model";
import { diffArrays } from "diff";
import { mergeTexts } from "#lib/wiki/merge-texts.ts";

/** Where a block stands in a text. */
export type Stretch = { start: number; end: number };

export type MarkdownCodec = {
  /** The blocks of a text; null when the editor can't hold all of them. */
  read(markdown: string): { nodes: readonly Node[]; places: readonly Stretch[] } | null;
  /** As the editor writes blocks, which is rarely as a person wrote them. */
  write(nodes: readonly Node[]): string;
};

type Block = { text: string } & Stretch;

/** Gives an edited text back with all that was not touched as it was written, byte for byte. */
export class KeptMarkdown {
  readonly #source: string;
  readonly #codec: MarkdownCodec;
  readonly #blocks: readonly Block[];
  readonly #nodes: readonly Node[];
  readonly #written = new WeakMap<Node, string>();
  readonly #lineBreak: string;
  /** What references lead to stands between the blocks. */
  readonly #definitions: string;

  private constructor(
    source: string,
    codec: MarkdownCodec,
    { nodes, places }: NonNullable<ReturnType<MarkdownCodec["read"]>>,
  ) {
    this.#source = source;
    this.#codec = codec;
    this.#nodes = nodes;
    this.#blocks = nodes.map((node, index) => ({ text: this.#writtenOne(node), ...places[index]! }));
    this.#definitions = this.#blocks.map((_, index) => this.#gapAfter(index).trim()).join("\n");
    this.#lineBreak = /\r?\n/.exec(source)?.[0] ?? "\n";
  }

  /** Null for a text that the editor would lose a part of. */
  static of(source: string, codec: MarkdownCodec): KeptMarkdown | null {
    const read = codec.read(source);
    return read && new KeptMarkdown(source, codec, read);
  }

  /** The text for what stands in the editor now. */
  markdownOf(nodes: readonly Node[]): string {
    const texts = nodes.map((node) => this.#writtenOne(node));
    const whole = this.#normal(this.#codec.write(nodes.filter((_, index) => texts[index] !== "")));
    for (const isFine of [true, false]) {
      const markdown = this.#composed(nodes, texts, isFine);
      if (this.#normal(markdown) === whole) return markdown;
    }
    return this.#broken(this.#codec.write(nodes));
  }

  #composed(nodes: readonly Node[], texts: readonly string[], isFine: boolean): string {
    const blocks = this.#blocks;
    const before = blocks.map(({ text }) => text);
    const parts = diffArrays(before, [...texts]);
    let markdown = this.#source.slice(0, blocks[0]?.start ?? this.#source.length);
    let old = 0;
    let now = 0;
    /** The text between the block before and what comes next. */
    let gap = "";
    /** Blocks came or went there, so that what parted the others need not part these. */
    let isNewNeighbour = !isFine;
    const append = (text: string, blankBefore: boolean) => {
      const isFirst = markdown.trim() === "";
      const needsBlank = blankBefore && !isFirst && !/\n[^\S\n]*\r?\n/.test(gap);
      markdown += (needsBlank ? gap.trimEnd() + this.#lineBreak.repeat(2) : gap) + text;
      gap = "";
    };
    for (let index = 0; index < parts.length; index++) {
      const part = parts[index]!;
      if (!part.added && !part.removed) {
        const [first, last] = [blocks[old]!, blocks[old + part.value.length - 1]!];
        append(this.#source.slice(first.start, last.end), isNewNeighbour);
        isNewNeighbour = !isFine;
        old += part.value.length;
        now += part.value.length;
        gap = this.#gapAfter(old - 1);
        continue;
      }
      const next = parts[index + 1];
      const pair = next && (next.added || next.removed) ? [part, next] : [part];
      index += pair.length - 1;
      const gone = pair.find(({ removed }) => removed)?.value.length ?? 0;
      const come = pair.find(({ added }) => added)?.value.length ?? 0;
      const made = nodes.slice(now, now + come).filter((_, offset) => texts[now + offset] !== "");
      const between = Array.from({ length: gone }, (_, offset) => this.#gapAfter(old + offset));
      isNewNeighbour ||= gone !== made.length;
      if (made.length > 0) append(this.#changed(old, gone, made, isFine), isNewNeighbour);
      // Definitions and the like stand between blocks; they are nobody's to lose.
      const kept = between.slice(0, made.length > 0 ? -1 : undefined).filter((text) => text.trim());
      for (const text of kept) append(text.trim(), true);
      const after = between.at(-1) ?? "";
      if (made.length > 0 && gone > 0) gap = after;
      else if (old + gone === blocks.length && gone > 0) gap = gap.trimEnd() + /\s*$/.exec(after)![0];
      old += gone;
      now += come;
    }
    return markdown + (gap || (this.#source === "" || old === 0 ? this.#lineBreak : ""));
  }

  /** What became of some blocks, with as much as possible as it was. */
  #changed(old: number, gone: number, made: readonly Node[], isFine: boolean): string {
    const edited = this.#broken(this.#codec.write(made).trimEnd());
    if (!isFine || gone === 0) return edited;
    const [first, last] = [this.#blocks[old]!, this.#blocks[old + gone - 1]!];
    const source = this.#source.slice(first.start, last.end);
    const base = this.#broken(this.#codec.write(this.#nodes.slice(old, old + gone)).trimEnd());
    const merged = mergeTexts(piecesOf(base), piecesOf(edited), piecesOf(source), { sideBySide: true });
    const meaning = (text: string) => this.#normal(`${text}\n\n${this.#definitions}`);
    return merged && meaning(merged.text) === meaning(edited) ? merged.text : edited;
  }

  #gapAfter(block: number): string {
    return this.#source.slice(this.#blocks[block]!.end, this.#blocks[block + 1]?.start);
  }

  #writtenOne(node: Node): string {
    let text = this.#written.get(node);
    if (text === undefined) {
      // An empty line in the editor is no part of the text.
      const isEmpty = node.type.name === "paragraph" && node.content.size === 0;
      text = isEmpty ? "" : this.#codec.write([node]).trimEnd();
      this.#written.set(node, text);
    }
    return text;
  }

  /** The same for all texts that mean the same to the editor. */
  #normal(markdown: string): string {
    const read = this.#codec.read(markdown);
    return read ? this.#codec.write(read.nodes) : markdown;
  }

  #broken(text: string): string {
    return this.#lineBreak === "\n" ? text : text.replaceAll("\n", this.#lineBreak);
  }
}

const piecesOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+|\r?\n|[^\S\r\n]+|[^\p{L}\p{N}\s]|\s/gu) ?? [];
