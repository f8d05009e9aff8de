import { z } from "zod";
import type { ToolCallResult } from "#lib/mcp/servers/tool-protocol.ts";
import type { ToolContent, ToolOutcome } from "./tool.ts";

const resultSchema = z.object({
  isError: z.boolean().default(false),
  content: z
    .array(
      z.looseObject({
        type: z.string(),
        text: z.string().optional(),
        mimeType: z.string().optional(),
        data: z.string().optional(),
        resource: z.looseObject({ text: z.string().optional() }).optional(),
      }),
    )
    .default([]),
  /** Servers that give it tell the same in their content, unless they are careless. */
  structuredContent: z.unknown().optional(),
});

/** What a tool of an MCP server gave, as tools of the engine give it. */
export function fromMcpResult(result: ToolCallResult): ToolOutcome {
  const { isError, content, structuredContent } = resultSchema.parse(result);
  const parts = content.map((part): ToolContent => {
    const { type, text, mimeType: mediaType, data: base64, resource } = part;
    if (type === "image" && mediaType && base64) return { type, mediaType, base64 };
    return { type: "text", text: (type === "text" ? text : resource?.text) ?? JSON.stringify(part) };
  });
  if (parts.length === 0 && structuredContent !== undefined)
    parts.push({ type: "text", text: JSON.stringify(structuredContent) });
  return { ok: !isError, content: parts };
}

export function toMcpResult({ ok, content }: ToolOutcome): ToolCallResult {
  return { content: content.map(toMcpContent), isError: !ok };
}

const toMcpContent = (part: ToolContent): object =>
  part.type === "text" ? part : { type: "image", mimeType: part.mediaType, data: part.base64 };
