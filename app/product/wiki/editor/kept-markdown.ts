import type { Node } from "@milkdown/kit/prose/model";
import { diffArrays } from "diff";
import { mergeTexts } from "#lib/wiki/merge-texts.ts";

/** Where a block stands in a text. */
export type Stretch = { start: number; end: number };

export type MarkdownCodec = {
  places(markdown: string): readonly Stretch[];
  read(markdown: string): readonly Node[];
  /** As the editor writes blocks, which is rarely as a person wrote them. */
  write(nodes: readonly Node[]): string;
};

/** What stands in place of some blocks, from one up to another. */
type Change = { from: number; to: number; by: readonly Node[] };

/**
 * Gives an edited text back with all that was not touched as it was written, byte for byte. Only what lies around a
 * change is read and written again: a page may be long.
 */
export class KeptMarkdown {
  readonly #source: string;
  readonly #codec: MarkdownCodec;
  readonly #nodes: readonly Node[];
  readonly #places: readonly Stretch[];
  readonly #written = new WeakMap<Node, string>();
  readonly #lineBreak: string;
  /** What references lead to stands between the blocks. */
  readonly #definitions: string;

  private constructor(source: string, codec: MarkdownCodec, nodes: readonly Node[], places: readonly Stretch[]) {
    this.#source = source;
    this.#codec = codec;
    this.#nodes = nodes;
    this.#places = places;
    this.#definitions = [...places.keys(), places.length].map((block) => this.#gapBefore(block).trim()).join("\n");
    this.#lineBreak = /\r?\n/.exec(source)?.[0] ?? "\n";
  }

  /** With the blocks that the editor has made of the text; null when it has lost some. */
  static of(source: string, codec: MarkdownCodec, nodes: readonly Node[]): KeptMarkdown | null {
    const places = codec.places(source);
    const blocks = nodes.slice(0, places.length);
    const isWhole = blocks.length === places.length && nodes.slice(places.length).every(isEmpty);
    return isWhole ? new KeptMarkdown(source, codec, blocks, places) : null;
  }

  /** The text for what stands in the editor now. */
  markdownOf(nodes: readonly Node[]): string {
    let markdown = "";
    let kept = 0;
    for (const change of this.#changes(nodes)) {
      const { from, to } = change;
      const start = this.#places[from - 1]?.end ?? 0;
      markdown += this.#source.slice(kept, start) + this.#around(change);
      kept = this.#places[to]?.start ?? this.#source.length;
    }
    return markdown + this.#source.slice(kept);
  }

  #changes(nodes: readonly Node[]): Change[] {
    const before = this.#nodes;
    const isSame = (one: Node | undefined, other: Node | undefined) =>
      one === other || (one && other && this.#textOf(one) === this.#textOf(other));
    let first = 0;
    while (first < Math.min(before.length, nodes.length) && isSame(before[first], nodes[first])) first++;
    let end = 0;
    const most = Math.min(before.length, nodes.length) - first;
    while (end < most && isSame(before.at(-1 - end), nodes.at(-1 - end))) end++;

    const texts = (all: readonly Node[]) => all.slice(first, all.length - end).map((node) => this.#textOf(node));
    const changes: Change[] = [];
    let [old, now] = [first, first];
    for (const { added, removed, value } of diffArrays(texts(before), texts(nodes))) {
      const last = changes.at(-1);
      const to = old + (added ? 0 : value.length);
      const by = added ? nodes.slice(now, now + value.length).filter((node) => !isEmpty(node)) : [];
      if (added || removed) {
        if (last?.to === old) Object.assign(last, { to, by: [...last.by, ...by] });
        else changes.push({ from: old, to, by });
      }
      old = to;
      if (!removed) now += value.length;
    }
    return changes.filter(({ from, to, by }) => from < to || by.length > 0);
  }

  /** What stands between the blocks around a change from then on. */
  #around({ from, to, by }: Change): string {
    const [before, after] = [this.#nodes[from - 1], this.#nodes[to]];
    const gaps = Array.from({ length: to - from + 1 }, (_, index) => this.#gapBefore(from + index));
    const [lead, trail] = [gaps[0]!, gaps.at(-1)!];
    // Definitions and the like stand between blocks; they are nobody's to lose.
    const between = gaps.slice(1, -1).flatMap((gap) => gap.trim() || []);
    const blank = this.#lineBreak.repeat(2);
    const whole = [before, ...by, after].filter((node) => node !== undefined);
    const wanted = this.#meaning(this.#codec.write(whole));
    const fits = (text: string) => this.#meaning(this.#sourceOf(from - 1) + text + this.#sourceOf(to)) === wanted;

    if (from < to && by.length > 0) {
      const edited = this.#broken(this.#codec.write(by).trimEnd());
      for (const text of [this.#merged(from, to, edited), edited]) {
        const changed = lead + [text, ...between].join(blank) + trail;
        if (fits(changed)) return changed;
      }
    }
    const made = by.length > 0 ? this.#broken(this.#codec.write(by).trimEnd()) : "";
    const notes = from === to ? [lead.trim()] : [lead.trim(), ...between, trail.trim()];
    const middle = [made, ...notes].filter(Boolean).join(blank);
    const opening = before ? (middle || after ? blank : "") : /^\s*/.exec(lead)![0];
    const closing = after ? (middle ? blank : "") : /\s*$/.exec(trail)![0] || (this.#source ? "" : this.#lineBreak);
    return opening + middle + closing;
  }

  /** The edited blocks with everything in them that was not touched as it was written. */
  #merged(from: number, to: number, edited: string): string {
    const source = this.#source.slice(this.#places[from]!.start, this.#places[to - 1]!.end);
    const base = this.#broken(this.#codec.write(this.#nodes.slice(from, to)).trimEnd());
    return mergeTexts(piecesOf(base), piecesOf(edited), piecesOf(source), { sideBySide: true })?.text ?? edited;
  }

  #gapBefore(block: number): string {
    return this.#source.slice(this.#places[block - 1]?.end ?? 0, this.#places[block]?.start);
  }

  #sourceOf(block: number): string {
    const place = this.#places[block];
    return place ? this.#source.slice(place.start, place.end) : "";
  }

  #textOf(node: Node): string {
    let text = this.#written.get(node);
    if (text === undefined) {
      text = isEmpty(node) ? "" : this.#codec.write([node]).trimEnd();
      this.#written.set(node, text);
    }
    return text;
  }

  /** The same for all texts that mean the same to the editor. */
  #meaning(markdown: string): string {
    return this.#codec.write(this.#codec.read(`${markdown}\n\n${this.#definitions}`));
  }

  #broken(text: string): string {
    return this.#lineBreak === "\n" ? text : text.replaceAll("\n", this.#lineBreak);
  }
}

/** An empty line in the editor is no part of the text. */
const isEmpty = (node: Node): boolean => node.type.name === "paragraph" && node.content.size === 0;

const piecesOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+|\r?\n|[^\S\r\n]+|[^\p{L}\p{N}\s]|\s/gu) ?? [];
