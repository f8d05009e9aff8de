import { callTool } from "../call-tool.ts";
import { inputSchemaOf } from "../input-schema.ts";
import type { EngineTool, ToolOutcome, ToolUse } from "../tool.ts";

/** A tool as a model is offered it, whether it is the engine's own or a server's. */
export type ModelTool = {
  name: string;
  description: string;
  /** A JSON schema. */
  inputSchema: object;
  /** Calls of tools that change something run one after another. */
  changes: boolean;
  call(args: unknown, use: ToolUse): Promise<ToolOutcome>;
};

export function modelTool(tool: EngineTool): ModelTool {
  const { name, description, changes } = tool;
  return {
    name,
    description,
    changes,
    inputSchema: inputSchemaOf(tool),
    call: (args, use) => callTool(tool, args, use),
  };
}
