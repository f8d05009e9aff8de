import { BLOCK_SEPARATOR } from "#lib/agent-runs/system-prompt/separate-block.ts";
import { text } from "./texts.ts";

/** Under this name a run knows the application's own server. */
export const THREAD_SERVER_NAME = "Thread";

/** Each stands when the run has at least one of its tools. */
const GUIDANCE: [tools: string[], paragraph: string][] = [
  [["history_read", "history_search"], text("thread-recall")],
  [["create_web_artifact", "publish_web_artifact"], text("artifact-guidance")],
  [["create_web_artifact", "publish_web_artifact", "create_pdf"], text("brand-identity")],
];

/** Names the run's MCP servers, and adds what its thread's tools need to be used well. */
export function appendMcpSystemPrompt(
  systemPrompt: string,
  names: readonly string[] = [],
  threadTools: readonly string[] = [],
): string {
  if (names.length === 0) return systemPrompt;
  const paragraphs = [
    `These servers are available to you through MCP tools: ${names.join(", ")}. Use them as needed for the person's request. In your list of tools each name begins with its server's, which these instructions leave out.`,
  ];
  if (names.includes(THREAD_SERVER_NAME)) {
    for (const [tools, paragraph] of GUIDANCE)
      if (tools.some((tool) => threadTools.includes(tool))) paragraphs.push(paragraph);
  }
  const section = paragraphs.join("\n\n");
  return systemPrompt ? systemPrompt + BLOCK_SEPARATOR + section : section;
}
