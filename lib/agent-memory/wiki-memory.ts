import { wikiTools } from "#lib/mcp/tools/wiki.ts";
import { promptText } from "#lib/prompt-text.ts";

const GUIDANCE = promptText("agent-memory/texts/wiki.md");

/** Whether a run can keep a memory in the wiki, by the names of its tools. */
export function canUseWiki(tools: readonly string[]): boolean {
  return Object.keys(wikiTools).every((name) => tools.includes(name));
}

/** How a run without a memory of its own uses the wiki. */
export function wikiMemory(tools: readonly string[]): string {
  return canUseWiki(tools) ? GUIDANCE : "";
}
