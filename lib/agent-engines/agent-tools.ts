import { type ToolName, toolNameSchema } from "#shared/events/tools.ts";
import { type Fields, recordsOf, textOf } from "./loose-json.ts";

/** How a tool call names its tool: one that the window does not know keeps its own name. */
export type ToolNaming = { name: ToolName; originalName?: string };

export const isCanonicalToolName = (name: string): name is ToolName =>
  name !== "Fallback" && toolNameSchema.safeParse(name).success;

export const toolNaming = (name: string): ToolNaming =>
  isCanonicalToolName(name) ? { name } : { name: "Fallback", originalName: name };

/** A tool result that is made only of texts reads as one text; any other stays as it is. */
export function unwrapMcpTextResult(result: unknown): unknown {
  if (!Array.isArray(result) || result.length === 0) return result;
  const texts = recordsOf(result).flatMap(({ type, text }) => (type === "text" ? (textOf(text) ?? []) : []));
  return texts.length === result.length ? texts.join("\n") : result;
}

/** The models of the sub-agents that a "Task" call starts. */
export type TaskRoleModels = { explorer?: string | undefined; implementer?: string | undefined };

/** An explorer without a model of its own runs on the lead's. */
export const withExplorer = (models: TaskRoleModels | undefined, lead: string | undefined): TaskRoleModels => ({
  ...models,
  explorer: models?.explorer ?? lead,
});

export const taskModel = (models: TaskRoleModels | undefined, args: Fields): string | undefined =>
  args["mode"] === "implement" ? models?.implementer : models?.explorer;
