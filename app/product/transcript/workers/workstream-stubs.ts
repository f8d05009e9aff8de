import type { ToolCall } from "#shared/events/tools.ts";

export type WorkerMode = "explore" | "implement";

/** A sub-agent that a call is about to start, before anything is heard of it. */
export type WorkstreamStub = {
  id: string;
  description: string | null;
  prompt: string | null;
  agent: string | null;
  model: string | null;
  mode: WorkerMode | null;
  background: boolean;
  startedAt: number;
};

export const textOf = (value: unknown): string | null => (typeof value === "string" && value.trim() ? value : null);

export const modeOf = (value: unknown): WorkerMode | null =>
  value === "explore" || value === "implement" ? value : null;

export const wantsBackground = ({ args }: ToolCall): boolean =>
  args["background"] === true || args["run_in_background"] === true;

/** The sub-agents that a call asks for: one for each of its workstreams, or the call itself. */
export function taskWorkstreamStubs(call: ToolCall): WorkstreamStub[] {
  const { id, args, startedAt } = call;
  const shared = { mode: modeOf(args["mode"]), background: wantsBackground(call), startedAt };
  const callModel = call.model ?? textOf(args["model"]);
  const stub = (stubId: string, given: Record<string, unknown>): WorkstreamStub => ({
    id: stubId,
    description: textOf(given["description"]),
    prompt: textOf(given["prompt"]),
    agent: textOf(given["subagent_type"]),
    model: textOf(given["model"]) ?? callModel,
    ...shared,
  });
  const streams = args["workstreams"];
  if (!Array.isArray(streams)) return [stub(id, args)];
  return streams.flatMap((stream, index) =>
    typeof stream === "object" && stream !== null ? [stub(`${id}:ws-${index + 1}`, stream)] : [],
  );
}
