import { z } from "zod";
import type { ToolCallResult } from "#lib/mcp/servers/tool-protocol.ts";
import { MOST_IMAGE_BYTES, pictureType } from "./picture.ts";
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
    const { type, text, data, resource } = part;
    if (type === "image" && data) return pictureOf(data);
    return { type: "text", text: (type === "text" ? text : resource?.text) ?? JSON.stringify(part) };
  });
  if (parts.length === 0 && structuredContent !== undefined)
    parts.push({ type: "text", text: JSON.stringify(structuredContent) });
  return { ok: !isError, content: parts };
}

/** A provider refuses each request of the run from then on for one picture that it does not take. */
function pictureOf(base64: string): ToolContent {
  const bytes = Buffer.from(base64, "base64");
  const mediaType = pictureType(bytes);
  if (mediaType && bytes.length <= MOST_IMAGE_BYTES) return { type: "image", mediaType, base64 };
  const reason = mediaType ? "too large" : "no PNG, JPEG, GIF or WebP";
  return { type: "text", text: `[A picture that can't be shown: it is ${reason}.]` };
}

export function toMcpResult({ ok, content }: ToolOutcome): ToolCallResult {
  return { content: content.map(toMcpContent), isError: !ok };
}

const toMcpContent = (part: ToolContent): object =>
  part.type === "text" ? part : { type: "image", mimeType: part.mediaType, data: part.base64 };
