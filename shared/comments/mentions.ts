const MAX_HANDLE = 80;

/** What no mention stands in: code, the targets of links, and addresses. */
const NO_PROSE = [/```[\s\S]*?```/g, /~~~[\s\S]*?~~~/g, /`[^`\n]*`/g, /\]\([^)]*\)/g, /https?:\/\/\S+/gi];
/** As long as the longest handle, or models with long names could not be asked. */
const MENTION = /(?:^|[^\w/@.-])@([a-z0-9][a-z0-9_-]{0,79})\b/gi;

/** The handles that a text mentions, in lower case, each once. */
export function parseMentionHandles(markdown: string): string[] {
  const prose = NO_PROSE.reduce((text, form) => text.replace(form, (found) => " ".repeat(found.length)), markdown);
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
