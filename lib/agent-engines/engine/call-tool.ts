import { z } from "zod";
import type { EngineTool, ToolOutcome, ToolUse } from "./tool.ts";

/** Many models explain their calls in it, whatever the tool takes. Nothing depends on that. */
const EXPLANATION = "description";

/** Why the arguments are not those of the tool; null when they are. What a tool does not know would change nothing. */
export function misfit({ name, input }: Pick<EngineTool, "name" | "input">, args: unknown): string | null {
  const { error } = input.safeParse(args);
  if (error) return `These arguments do not fit ${name}:\n${z.prettifyError(error)}`;
  const known = Object.keys(input.shape);
  const others = Object.keys(args as object).filter((key) => key !== EXPLANATION && !known.includes(key));
  if (others.length === 0) return null;
  return `${name} has no argument ${others.join(", ")}. It takes ${known.join(", ") || "none"}.`;
}

/** Runs a tool with what the model wrote as its arguments, unless the call was stopped. The model reads what goes wrong. */
export async function callTool(tool: EngineTool, args: unknown, use: ToolUse): Promise<ToolOutcome> {
  const reason = misfit(tool, args);
  if (reason !== null) return failedCall(reason);
  const outcome = await outcomeOf(async () => {
    use.signal.throwIfAborted();
    return tool.run(tool.input.parse(args), use);
  });
  if (outcome.media) use.emit({ kind: "tool.media", data: { id: use.id, result: outcome.media } });
  return outcome;
}

/** What the call gives, or its failure as the model reads it. */
export async function outcomeOf(call: () => Promise<ToolOutcome>): Promise<ToolOutcome> {
  try {
    return await call();
  } catch (error) {
    return failedCall(error instanceof Error ? error.message : String(error));
  }
}

export function failedCall(message: string): ToolOutcome {
  return { ok: false, content: [{ type: "text", text: message }] };
}

/** What the model reads of an outcome. Pictures are only named. */
export function textOfOutcome({ content }: ToolOutcome): string {
  return content.map((part) => (part.type === "text" ? part.text : `[${part.mediaType}]`)).join("\n");
}
