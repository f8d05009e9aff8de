import type { ParsedNode, SyntaxTree } from "@markmend/ast";
import { attachmentLabel, nameInPrompt, type PromptFile } from "../../conversation/composer/input/prompt-files.ts";
import { attachmentLinkUrl } from "../markdown/contexts.ts";
import { childrenOf, parseMarkdown } from "../markdown/syntax-tree.ts";

type NamedFile = Pick<PromptFile, "id" | "mediaType" | "filename">;

export const linkToFile = (file: NamedFile, files: readonly NamedFile[]): string =>
  `[${attachmentLabel(file, files).replace(/[\\[\]]/g, "\\$&")}](${attachmentLinkUrl(file.id)})`;

/**
 * A prompt's text with links where it names its files, and the files that have none. Within code, where a link would
 * show as it is written, the name stays.
 */
export function withLinkedFiles<File extends NamedFile>(
  prompt: string,
  files: readonly File[],
): { text: string; unlinked: File[] } {
  let text = prompt;
  const unlinked = files.filter((file) => {
    const name = nameInPrompt(file, files);
    if (!text.includes(name)) return true;
    const before = text;
    const prose = proseOf(parseMarkdown(text));
    text = text.replaceAll(name, (written, at: number) =>
      prose.some(({ start, end }) => start <= at && at < end) ? linkToFile(file, files) : written,
    );
    return text === before;
  });
  return { text, unlinked };
}

function proseOf(node: SyntaxTree | ParsedNode): { start: number; end: number }[] {
  if (node.type !== "text") return childrenOf(node).flatMap(proseOf);
  const { start, end } = node.position ?? {};
  return start?.offset === undefined || end?.offset === undefined ? [] : [{ start: start.offset, end: end.offset }];
}
