/*
 * Answers the requests that an engine makes on behalf of its working run: exchanging worker
 * controls, claiming a waiting prompt, running preview browser commands and reviving the sandbox.
 * It also serves one agent tool, which lists the origins of the thread's previews. The routes hold
 * no state; they take run and thread from the caller, not from the body, and hand the work to the
 * functions in the options.
 */
import { z } from "zod";
import { workerControlExchangeSchema } from "#shared/worker-management/worker-controls.ts";
import type { LocalWorkerControls } from "../storage/worker-controls.ts";
import type { ClaimPrompt } from "./claim-prompt.ts";
import { assertRunning } from "./host/callers.ts";
import type { Route } from "./host/routes.ts";
import { engineRoute, toolRoute } from "./host/routes.ts";
import type { PreviewCommands } from "./preview/preview-commands.ts";
import { previewCommandFields } from "./preview/preview-commands.ts";

type EngineRoutesOptions = {
  workerControls: Pick<LocalWorkerControls, "exchange">;
  claimPrompt: ClaimPrompt;
  previewCommands: Pick<PreviewCommands, "command">;
  /** Where the thread's running apps can be opened. */
  previewOrigins(threadId: string): Promise<string[]>;
  /** Starts the thread's sandbox again, or tells why that can't be. */
  reviveSandbox(threadId: string): Promise<{ problem: string | null }>;
};

/** What the engine asks for itself while its agent works. */
export function engineRoutes(options: EngineRoutesOptions): Route[] {
  const { workerControls, claimPrompt, previewCommands, previewOrigins, reviveSandbox } = options;
  return [
    engineRoute("POST /api/internal/worker-controls", workerControlExchangeSchema.shape, (caller, { receipts }) => {
      // Throws before the exchange, so the receipts of a run that is over are not taken in.
      assertRunning(caller, "Only an active run can exchange worker controls.");
      // Receipts go in and controls come out in one call, both for the caller's own run.
      return { controls: workerControls.exchange(caller.run.id, receipts) };
    }),
    engineRoute(
      "POST /api/internal/claim-prompt",
      { supportsImages: z.boolean().default(false) },
      async ({ run }, { supportsImages }) => ({ prompt: await claimPrompt(run, supportsImages) }),
    ),
    engineRoute("POST /api/internal/preview-browser-command", previewCommandFields, (caller, command, request) =>
      previewCommands.command(caller, command, request.requesterGone),
    ),
    engineRoute("POST /api/internal/sandbox-revival", {}, (caller) => {
      assertRunning(caller, "Only an active run can have its sandbox started again.");
      // A sandbox that can't be started is an ordinary answer whose `problem` says why; null means
      // that there is none.
      return reviveSandbox(caller.threadId);
    }),
    toolRoute("POST /api/thread-mcp/preview-origins", async (caller) => {
      // This is a tool route, so it has no schema, and whatever the body holds is ignored.
      assertRunning(caller, "Only an active run may open its thread’s previews.");
      return { origins: await previewOrigins(caller.threadId) };
    }),
  ];
}
