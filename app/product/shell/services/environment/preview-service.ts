/*
 * Keeps listeners informed about the apps of a thread by polling its environment status, and runs
 * actions on those apps. All listeners of a thread share one subscription with at most one read
 * under way or one timer waiting. A read turns the status into a `PreviewState`, `report` tells it
 * and arms the next read, and the answer of an action goes through `report` as well, which cancels
 * an older read. The first read that finds a startable environment also activates it, and the last
 * listener to leave ends the polling.
 */
import { clamp } from "@vueuse/core";
import type { EnvironmentApp, EnvironmentStatus } from "#ipc/environment.ts";
import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { Emitter } from "#shared/emitter.ts";
import { ENVIRONMENT_LIMITS } from "#shared/sandbox/environment-limits.ts";
import { callOperation } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import {
  type AppAction,
  type CallOptions,
  createEnvironmentClient,
  type ReadyEnvironment,
} from "./environment-client.ts";
import { PORTS_PENDING, startsOnDemand } from "./environment-view.ts";
import { isLoopbackAddress } from "./loopback-address.ts";

export type PreviewApp = Pick<EnvironmentApp, "name" | "status" | "exitCode"> & {
  /**
   * Null for an app without an address on the host; such an app becomes primary only if it is the
   * first and no other app qualifies.
   */
  url: string | null;
  note?: string;
  /** The app to show first. */
  primary?: true;
};

/** What the preview can show of a thread's apps, or why it shows none. */
export type PreviewState =
  | { status: "none" }
  | { status: "not-materialized" | "unavailable" | "starting"; message: string }
  | { status: "invalid"; message: string; path: string | null }
  | {
      status: "ready";
      apps: PreviewApp[];
      notice?: string;
      /** What became of a service without which the apps may not start. */
      serviceFailure?: string;
    };

export type PreviewListener = (state: PreviewState) => void;
export type PreviewService = ReturnType<typeof createPreviewService>;

/** What a thread's listeners share. */
type Subscription = {
  states: Emitter<[state: PreviewState]>;
  timer?: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set only while a read is under way, which `report` relies on to notice that a listener asked
   * for a new one.
   */
  reading?: AbortController | undefined;
  /** The environment was asked to start, which happens once. */
  started: boolean;
};

const STARTING: PreviewState = {
  status: "starting",
  message: "Starting the environment (services, setup and apps)…",
};

/** Follows the apps of threads' sandboxes and runs them. Whoever looks at a thread's apps has its environment started. */
export function createPreviewService(
  bridge: Pick<WindowBridge, "invoke">,
  { fastMs = 2_000, slowMs = 10_000 }: { fastMs?: number; slowMs?: number } = {},
) {
  const client = createEnvironmentClient(bridge);
  // A thread has an entry only while someone listens, so a later subscription starts afresh and
  // may activate the environment again.
  const subscriptions = new Map<string, Subscription>();

  // Run before a new read and before each report, so that neither an old timer nor an old answer
  // can act after newer news.
  function halt(subscription: Subscription): void {
    clearTimeout(subscription.timer);
    subscription.reading?.abort();
    subscription.reading = undefined;
  }

  async function read(threadId: string, subscription: Subscription): Promise<void> {
    halt(subscription);
    const reading = new AbortController();
    subscription.reading = reading;
    // `look` turns failures into a state and doesn't reject, which is why callers may leave this
    // promise unawaited.
    const state = await look(threadId, subscription, reading);
    // A bridge may still answer after the abort. Without this check a status read before a stop
    // could show the app as running again.
    if (!reading.signal.aborted) report(threadId, state);
  }

  async function look(threadId: string, subscription: Subscription, options: CallOptions): Promise<PreviewState> {
    try {
      const status = await client.status(threadId, options);
      // The order matters: activation is requested only if it was not yet tried and the status
      // calls for it. If it doesn't lead to "starting", the status already read is shown.
      const starts = !subscription.started && asksForStart(status) && (await activate(threadId, subscription, options));
      return starts ? STARTING : previewStatusFromEnvironment(status);
    } catch (error) {
      return unreadable(error);
    }
  }

  /** Whether the environment is on its way. */
  async function activate(threadId: string, subscription: Subscription, options: CallOptions): Promise<boolean> {
    // Set before the request is awaited, so a read that begins meanwhile doesn't activate a second
    // time. It stays set after a failure, so polling doesn't repeat the attempt.
    subscription.started = true;
    try {
      const { state } = await client.activate(threadId, options);
      return state === "starting";
    } catch {
      // The next read shows how the environment stands.
      return false;
    }
  }

  function report(threadId: string, state: PreviewState): void {
    const subscription = subscriptions.get(threadId);
    // An action may concern a thread that nobody follows; then there is no one to tell and nothing
    // to poll.
    if (!subscription) return;
    halt(subscription);
    subscription.states.tell(state);
    // A listener may have been the last to leave, or have asked for a new read, which goes on by itself.
    if (subscriptions.get(threadId) !== subscription || subscription.reading) return;
    // The timer is armed only after an answer was told, so slow answers can't pile up. By default
    // the next read comes after 2 seconds while something starts and after 10 otherwise.
    subscription.timer = setTimeout(() => void read(threadId, subscription), isStarting(state) ? fastMs : slowMs);
  }

  async function run(action: AppAction, threadId: string, appName: string): Promise<PreviewState> {
    // A failed action reaches its caller as an error and is not reported, so listeners keep their
    // last state and the polling goes on.
    const status = await client[action](threadId, appName).catch((error) => {
      throw new Error(failureMessage(error, `Could not ${action} ${appName}.`), { cause: error });
    });
    const state = previewStatusFromEnvironment(status);
    // Listeners hear the new state before the caller gets it, without waiting for the next poll.
    report(threadId, state);
    return state;
  }

  return {
    /** Reads the apps once, and starts nothing. */
    async list(threadId: string, options: CallOptions = {}): Promise<PreviewState> {
      try {
        return previewStatusFromEnvironment(await client.status(threadId, options));
      } catch (error) {
        // A cancelled read says nothing about the environment, so it is thrown on and not shown as
        // "unavailable".
        if (options.signal?.aborted) throw error;
        return unreadable(error);
      }
    },

    /** Tells every new state of a thread's apps until the returned function is called. */
    subscribe(threadId: string, listener: PreviewListener): () => void {
      const subscription = subscriptions.get(threadId) ?? { states: new Emitter(), started: false };
      subscriptions.set(threadId, subscription);
      const remove = subscription.states.on(listener);
      // A newcomer doesn't wait for the next poll. An open read is replaced by this one, and the
      // earlier listeners hear its result too.
      void read(threadId, subscription);
      return () => {
        remove();
        // The second check covers a function called again after its subscription ended: it must
        // not remove a newer one of the same thread.
        if (subscription.states.size > 0 || subscriptions.get(threadId) !== subscription) return;
        halt(subscription);
        subscriptions.delete(threadId);
      };
    },
    /** Reads again now for those who follow the thread. */
    refresh(threadId: string): void {
      const subscription = subscriptions.get(threadId);
      if (subscription) void read(threadId, subscription);
    },

    /** Makes a page that an agent wrote or published ready for the thread's preview. */
    openArtifact: (request: OperationRequest<"workspace.artifactPreview">, options?: CallOptions) =>
      callOperation(bridge, "workspace.artifactPreview", request, options),

    start: (threadId: string, appName: string) => run("start", threadId, appName),
    restart: (threadId: string, appName: string) => run("restart", threadId, appName),
    stop: (threadId: string, appName: string) => run("stop", threadId, appName),

    /** The last lines that an app wrote. */
    async logs(threadId: string, appName: string, lines: number, options?: CallOptions): Promise<string[]> {
      // Rounded first and then held between 1 and the limit, so 0 asks for one line and 2.6 for
      // three.
      const logLines = clamp(Math.round(lines), 1, ENVIRONMENT_LIMITS.logLines);
      const status = await client.status(threadId, { ...options, logLines });
      // A status that is not ready, an unknown app and an app without a log all give an empty
      // list.
      return (status.state === "ready" && status.apps.find(({ name }) => name === appName)?.log) || [];
    },

    /** Opens an app in the browser. */
    async openExternal(url: string): Promise<void> {
      if (!isLoopbackAddress(url)) {
        throw new Error("Only apps on this computer’s loopback address can be opened from the preview.");
      }
      await callOperation(bridge, "app.openExternal", { url });
    },
  };
}

export function previewStatusFromEnvironment(status: EnvironmentStatus): PreviewState {
  switch (status.state) {
    case "none":
      return { status: "none" };
    case "not-prepared":
      return { status: "not-materialized", message: status.message };
    case "invalid":
      return { status: "invalid", message: status.message, path: status.path };
    case "unavailable":
      return { status: "unavailable", message: status.message };
    case "ready":
      // While the environment starts, the message replaces the list of apps, even if the status
      // already names some.
      return status.runtime === "starting" ? STARTING : readyState(status);
  }
}

function readyState(environment: ReadyEnvironment): PreviewState {
  const { apps, previewNotice, services } = environment;
  const failed = services.find(({ status }) => status === "error");
  // Prefers an app that is up and has an address. With a failed `api` before a running `web` that
  // is `web`; if none qualifies it is the first app, and with no apps it is undefined.
  const primary = apps.find(({ status, hostUrl }) => status === "up" && hostUrl) ?? apps[0];
  const notice = [previewNotice, environmentNotice(environment)].filter(Boolean).join(" ");
  // Optional fields are left out when there is nothing to say. Only the first failed service is
  // told of, by its note if it has one.
  return {
    status: "ready",
    apps: apps.map((app) => ({
      name: app.name,
      url: app.hostUrl,
      status: app.status,
      exitCode: app.exitCode,
      ...(app.note && { note: app.note }),
      ...(app === primary && { primary: true }),
    })),
    ...(notice && { notice }),
    ...(failed && { serviceFailure: failed.note ?? `The service ${failed.name} failed. Its log says more.` }),
  };
}

/**
 * Gives one notice at most, by rank: pending ports hide that the sandbox sleeps, and sleep hides
 * that it is not running. Idle apps are mentioned only when no app can be run.
 */
function environmentNotice({ apps, idle, portsPending, asleep, workspaceContainer }: ReadyEnvironment): string | null {
  if (portsPending) return PORTS_PENDING;
  if (apps.length > 0) {
    if (asleep) {
      return "The thread’s sandbox went to sleep after a while without use. Its data is kept; opening the Preview wakes it.";
    }
    return workspaceContainer === "running" ? null : "The thread’s sandbox is not running. Starting an app starts it.";
  }
  if (idle.length === 0) return null;
  return `apps.yml declares ${idle.join(", ")} without a startup command, so there is nothing to run.`;
}

/** Whether there are apps to show that would come up if the environment was started. */
function asksForStart(status: EnvironmentStatus): boolean {
  return status.state === "ready" && status.apps.length > 0 && startsOnDemand(status);
}

function isStarting(state: PreviewState): boolean {
  // One starting app among several is enough for the short interval.
  return (
    state.status === "starting" || (state.status === "ready" && state.apps.some(({ status }) => status === "starting"))
  );
}

function unreadable(error: unknown): PreviewState {
  return { status: "unavailable", message: failureMessage(error, "Tarnwick could not read the apps’ status.") };
}
