import type { ToolInvocation } from "#shared/events/transcript-state.ts";
import { isLivePreviewTool } from "./browser-tools.ts";
import { isCommandTool } from "./command-results.ts";
import { rawToolName } from "./raw-tool-name.ts";
import { argumentSummary, oneLine } from "./tool-arguments.ts";
import { toolCallHeadline } from "./tool-headline.ts";
import { labelToolCall } from "./tool-labels.ts";
import { fallbackLabel } from "./tool-summaries.ts";
import { workflowTaskDisplay } from "./workflow-task.ts";

/** More than a line shows. Laying out a command of some 100,000 characters takes seconds. */
const LONGEST = 300;

/** What the line of a call says: the tool, where nobody would know it by its icon, and what the call was about. */
export function toolTitle(invocation: ToolInvocation): { tool: string | null; about: string } {
  const { call } = invocation;
  const headline = oneLine(toolCallHeadline(invocation), LONGEST);
  const tool = toolNameOf(invocation);
  if (tool !== headline) return { tool, about: headline };
  const about = argumentSummary(call.args);
  return about ? { tool, about } : { tool: null, about: headline };
}

function toolNameOf(invocation: ToolInvocation): string | null {
  const { originalName, args } = invocation.call;
  if (!originalName || isCommandTool(rawToolName(invocation.call))) return null;
  const server = labelToolCall({ rawName: originalName, callArgs: args });
  const label = workflowTaskDisplay(invocation)?.label ?? server?.serverLabel;
  // What it does in the live preview, the tool says itself.
  return label ?? (isLivePreviewTool(rawToolName(invocation.call)) ? null : fallbackLabel(invocation.call));
}
