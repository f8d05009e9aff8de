import type { ToolInvocation } from "#shared/events/transcript-state.ts";

/** The call as it is shown: advice on a plan reads as the work of a sub-agent, and advice that broke off as failed. */
export function normalizeToolInvocation(invocation: ToolInvocation): ToolInvocation {
  const { call, result } = invocation;
  const name = call.originalName?.toLowerCase();
  const isGuide = call.args["subagent_type"] === "guide" || name === "guide" || name === "guideplan";
  const isIncomplete =
    result?.ok && typeof result.result === "string" && result.result.startsWith("Consultation incomplete:");
  if (isGuide && isIncomplete) return { ...invocation, result: { ...result, ok: false } };
  if (name !== "guideplan") return invocation;
  const { originalName: _, ...rest } = call;
  const args = {
    ...call.args,
    subagent_type: "guide",
    description: "Review implementation plan",
    prompt: call.args["plan"] ?? "",
  };
  return { ...invocation, call: { ...rest, name: "Task", args } };
}
