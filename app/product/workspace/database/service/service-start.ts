/*
 * Asks for the services to be started, then reads the list of connections again and again until
 * the selected one is ready, the time is up or the scope ends. `latest` numbers the attempts, and
 * code that comes back from an await goes on only if its number is still current. Success, failure
 * and disposal all pass through `stopStartPolling`.
 */
import { onScopeDispose, type Ref, ref } from "vue";
import type { DbConnectionSummary } from "#shared/db-browser/types.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { DatabaseBrowserService } from "./database-browser-service.ts";

const POLL_MS = 2_000;
const LIMIT_MS = 180_000;

type ServiceStartOptions = {
  threadId: string;
  service: Pick<DatabaseBrowserService, "startServices">;
  selectedConnection: Readonly<Ref<DbConnectionSummary | null>>;
  reloadConnections: () => Promise<void>;
  /** The selected connection can be used. */
  onReady: () => void;
};

/** Starts the services of a thread, and waits until the selected database answers. */
export function useServiceStart(options: ServiceStartOptions) {
  const { threadId, service, selectedConnection, reloadConnections, onReady } = options;
  const startingServices = ref(false);
  const startError = ref<string | null>(null);
  let latest = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let limit: TimeLimit | undefined;

  function stopStartPolling(): void {
    // Clearing the timer can't stop a request that is already under way. Raising the number makes
    // its continuation return without effect.
    latest++;
    clearTimeout(timer);
    limit?.stop();
    startingServices.value = false;
  }
  onScopeDispose(stopStartPolling);
  function fail(message: string): void {
    // Stopping leaves the message in place, so it can be shown until the next start clears it.
    startError.value = message;
    stopStartPolling();
  }

  async function startServices(): Promise<void> {
    if (startingServices.value) return;
    startError.value = null;
    startingServices.value = true;
    const mine = ++latest;
    // Runs from before the start request, so the 180 seconds cover that request as well as the
    // polling.
    limit = new TimeLimit(LIMIT_MS, () =>
      fail("The service did not come up in time. Check the Environment tab for its logs."),
    );
    async function poll(): Promise<void> {
      await reloadConnections();
      if (mine !== latest) return;
      if (selectedConnection.value?.status !== "ready") {
        // Set only after the list was read, so looks never overlap, however slow the list is.
        timer = setTimeout(poll, POLL_MS);
        return;
      }
      // Comes before `onReady`, so the time limit can't report a failure after success and
      // `startingServices` is already false in the callback.
      stopStartPolling();
      onReady();
    }
    try {
      const { status } = await service.startServices(threadId);
      if (mine !== latest) return;
      if (status === "unavailable") fail("Services could not be started. Rerun setup from the Environment tab.");
      else timer = setTimeout(poll, POLL_MS);
    } catch (error) {
      if (mine === latest) fail(failureMessage(error, "Services could not be started."));
    }
  }

  return { startServices, startingServices, startError };
}
