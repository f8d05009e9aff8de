const MAX_HANDLE = 80;

/** What no mention stands in: code, the targets of links, and addresses. */
const CODE = [/```[\s\S]*?```/g, /~~~[\s\S]*?~~~/g, /`[^`\n]*`/g];
const LINK_TARGET = /\]\([^)]*\)/g;
const ADDRESS = /https?:\/\/\S+/gi;
/** As long as the longest handle, or models with long names could not be asked. */
const MENTION = /(?:^|[^\w/@.-])@([a-z0-9][a-z0-9_-]{0,79})\b/gi;

/** The handles that a text mentions, in lower case, each once. */
export function parseMentionHandles(markdown: string): string[] {
  const blank = (text: string, form: RegExp) => text.replace(form, (found) => " ".repeat(found.length));
  const words = CODE.reduce(blank, markdown);
  // Behind the last bracket no target ends, and each that begins there would be followed to the end of the text.
  const lastTarget = words.lastIndexOf(")") + 1;
  const prose = blank(blank(words.slice(0, lastTarget), LINK_TARGET) + words.slice(lastTarget), ADDRESS);
  return [...new Set(Array.from(prose.matchAll(MENTION), ([, handle]) => handle!.toLowerCase()))];
}

/** The word by which a text mentions a model. */
export function modelMentionHandle(modelId: string): string {
  return modelId
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_HANDLE);
}
