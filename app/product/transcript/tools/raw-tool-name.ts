import type { ToolCall } from "#shared/events/tools.ts";

/** The engine's own name of a call's tool, by which our tables know it. */
export const rawToolName = ({ name, originalName }: Pick<ToolCall, "name" | "originalName">): string =>
  (originalName || name).toLowerCase();
