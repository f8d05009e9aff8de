/*
 * Hands an agent's step, or an empty object without one, to the given runner together with the
 * command's abort signal.
 */
import type { AgentSteps } from "../core/parts.ts";
import type { Commands } from "./command.ts";

export const stepCommand = (steps: AgentSteps): Commands => ({
  browser_agent_step: {
    failure: "Preview action failed: ",
    run: ({ step }, signal) => steps.run((step ?? {}) as Record<string, unknown>, signal),
  },
});
