/*
 * Reads the answer to a tool search, given as JSON text or as an object, into a list for display,
 * and gives null for other tools or for an answer that does not have the expected form.
 */
import { parsedJson } from "#shared/parsed-json.ts";
import { isRecord, oneLine } from "./tool-arguments.ts";

export type ToolSearchDisplay = {
  tools: { toolId: string; description: string }[];
  totalAvailable: number | null;
  nextStep: string;
};

const NEXT_STEP = "The agent reads how a tool is used before it calls it.";

/** What an agent found when it looked for tools. */
export function parseToolSearchResult(rawName: string, result: unknown): ToolSearchDisplay | null {
  if (!/^(?:mcp)?toolsearch$/i.test(rawName)) return null;
  const value = typeof result === "string" ? parsedJson(result) : result;
  if (!isRecord(value) || !Array.isArray(value["tools"])) return null;
  const tools = value["tools"].map((tool) => {
    if (!isRecord(tool) || typeof tool["toolId"] !== "string" || typeof tool["description"] !== "string") return null;
    // Descriptions are put on one line with a limit of 400, since they can be long.
    return { toolId: tool["toolId"], description: oneLine(tool["description"], 400) };
  });
  // One bad entry rejects the whole list, so a partial list is not shown as if it were complete.
  // The check also narrows the type for the return below.
  if (!tools.every((tool) => tool !== null)) return null;
  const { totalAvailable, nextStep } = value;
  return {
    tools,
    totalAvailable: typeof totalAvailable === "number" ? totalAvailable : null,
    nextStep: typeof nextStep === "string" ? nextStep : NEXT_STEP,
  };
}
