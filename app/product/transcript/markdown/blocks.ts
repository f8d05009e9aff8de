import { balanceCodeFences } from "./fences.ts";
import { splitTrailingReferences, type TextBlock } from "./references.ts";

/** A fence that a block of its own draws. */
export type SpecialBlock = {
  kind: "twireframe" | "likec4" | "widget";
  code: string;
  /** More of it is on its way. */
  streaming?: true;
};

export type MarkdownBlock = TextBlock | SpecialBlock;

type Fence = { start: number; end: number; info: string; body: string; isClosed: boolean };

/** Takes a message apart into its texts and the blocks that are drawn in their own way. */
export function splitMarkdownBlocks(text: string, { streaming = false } = {}): MarkdownBlock[] {
  const balanced = balanceCodeFences(text);
  const blocks: MarkdownBlock[] = [];
  const addText = (content: string) => {
    if (content) blocks.push(...splitTrailingReferences(content));
  };

  let textFrom = 0;
  for (const { start, end, info, body, isClosed } of fencesOf(balanced)) {
    const kind = specialKind(info, body);
    if (!kind || !(isClosed || kind === "likec4" || streaming)) continue;
    addText(balanced.slice(textFrom, start));
    textFrom = end;
    const isGrowing = streaming && !isClosed && kind !== "twireframe";
    const code = kind === "twireframe" ? cleanWireframe(body) : body.trim();
    blocks.push({ kind, code, ...(isGrowing && { streaming: true as const }) });
  }
  addText(balanced.slice(textFrom));
  return blocks.length > 0 ? blocks : [{ kind: "markdown", content: balanced }];
}

function* fencesOf(text: string): Generator<Fence> {
  let open: { start: number; bodyStart: number; run: string; info: string } | null = null;
  for (const { 0: line, index } of text.matchAll(/[^\n]*(?:\n|$)/g)) {
    const [, run = "", info = ""] = /^ {0,3}(`{3,}|~{3,})(.*?)\s*$/s.exec(line) ?? [];
    if (!run) continue;
    if (!open) {
      if (run[0] === "~" || !info.includes("`")) open = { start: index, bodyStart: index + line.length, run, info };
    } else if (!info.trim() && run.startsWith(open.run)) {
      const body = text.slice(open.bodyStart, index);
      yield { start: open.start, end: index + line.length, info: open.info, body, isClosed: true };
      open = null;
    }
  }
  if (!open) return;
  const { start, bodyStart, info } = open;
  // The beginning of the closing fence is no source.
  const body = text.slice(bodyStart).replace(/\n[ \t]*(?:`{1,2}|~{1,2})$/, "");
  yield { start, end: text.length, info, body, isClosed: false };
}

function specialKind(info: string, body: string): SpecialBlock["kind"] | null {
  const [language] = info.trim().toLowerCase().split(/\s+/);
  if (language === "likec4" || language === "c4") return "likec4";
  if (language === "tarn-ui") return "widget";
  return isWireframeHtmlFence(info, body) ? "twireframe" : null;
}

const ATTRIBUTE = /([^\s"'<>/=]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+)))?/g;

/** Whether the fence holds a wireframe: by its info text, or by a mark on one of its elements. */
export function isWireframeHtmlFence(info: string, body: string): boolean {
  if (/(?:^|\s)(?:type=)?["']?twireframe\b/i.test(info)) return true;
  if (info.trim().toLowerCase() !== "html") return false;
  for (const { 0: part } of body.matchAll(/<!--[\s\S]*?(?:-->|$)|<[a-z][^\s>/]*([^>]*)(?:>|$)/gi)) {
    if (part.startsWith("<!--")) continue;
    for (const [, name, ...values] of part.replace(/^<\S+/, "").matchAll(ATTRIBUTE)) {
      if (name!.toLowerCase() === "data-tw-version" && values.some(Boolean)) return true;
    }
  }
  return false;
}

/** Agents at times write the end of the fence's first line into the markup. */
const cleanWireframe = (body: string) => body.trim().replace(/^type=["']?twireframe["']?[ \t]*(?:\r?\n|$)/i, "");
