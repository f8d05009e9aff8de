/*
 * Asks the service for a thread's apps and has it open the address of the primary one.
 */
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { PreviewService } from "../../shell/services/environment/preview-service.ts";

/** Opens the first app of a thread that answers in the person's browser. */
export async function openAppInBrowser(service: PreviewService, threadId: string): Promise<void> {
  try {
    const state = await service.list(threadId);
    // A list that isn't ready counts as having no app, which ends in the notice below, not in an
    // error.
    const app = state.status === "ready" ? state.apps.find(({ primary }) => primary) : undefined;
    if (app?.url) await service.openExternal(app.url);
    else toast.info("No app of this thread has an address.");
  } catch (error) {
    toast.error(failureMessage(error, "Could not open the app"));
  }
}
