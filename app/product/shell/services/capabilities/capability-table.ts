/*
 * Builds the table that maps each feature's id to the service behind it, and hands it to the
 * registry, where features are looked up. Some services come from their own modules; the small
 * ones are written in place as thin wrappers that shape a request, send it over the bridge and
 * often unwrap one field of the reply. No entry sets an availability, so each supported feature
 * counts as ready. Callers ask by id, so a renamed id is unsupported for whoever still uses the
 * old one.
 */
import type { OperationName, OperationRequest } from "#ipc/operations.ts";
import type { TodoScope } from "#ipc/todos.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { threadLinkText } from "#shared/links/thread-link.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import type { WorkerControlInput } from "#shared/worker-management/worker-controls.ts";
import { callOperation } from "../../base/call-operation.ts";
import type { Navigation } from "../../base/navigation/navigation.ts";
import { createArtifactsLibraryService } from "../artifacts/artifacts-library.ts";
import { createCommentsService } from "../comments/comment-service.ts";
import { createMentionsService } from "../comments/mentions-service.ts";
import { createWireframeService } from "../comments/wireframe-service.ts";
import { createDeliveryService } from "../delivery/delivery-service.ts";
import { createEnvironmentToolService } from "../environment/environment-service.ts";
import { createLogsService } from "../environment/logs-service.ts";
import { createPreviewService } from "../environment/preview-service.ts";
import { createNotificationSettings } from "../notifications/notification-settings.ts";
import { createNotificationsService } from "../notifications/notifications-service.ts";
import { createAdvancedRunSettingsService } from "../providers/advanced-run-settings.ts";
import type { ResolveSelection } from "../providers/model-resolution.ts";
import type { ProviderSources } from "../providers/provider-sources.ts";
import { createSubscriptionUsageService } from "../providers/subscription-usage.ts";
import { createTerminalService } from "../terminal/terminal-service.ts";
import { createArchiveService } from "../threads/archive-service.ts";
import { createContextualAskService } from "../threads/contextual-ask.ts";
import { createQuickThread } from "../threads/quick-thread.ts";
import { createAttachmentsService } from "../workspace/attachments-service.ts";
import { createReviewService } from "../workspace/review-service.ts";
import { createWorkspaceFilesService } from "../workspace/workspace-files.ts";
import { createCapabilityRegistry } from "./registry.ts";

type CallOptions = { signal?: AbortSignal | undefined };

type TableOptions = {
  navigation: Pick<Navigation, "location" | "navigate" | "resolveAppPath">;
  /**
   * Without sources the advanced run settings get an undefined entry, which the registry reports
   * as unsupported.
   */
  sources?: ProviderSources | undefined;
  resolveSelection: ResolveSelection;
};

/** The features of the desktop application, each with the service that carries it. */
export function createCapabilityTable(bridge: WindowBridge, { navigation, sources, resolveSelection }: TableOptions) {
  // Ties the request's type to the operation's name, so a wrong field fails to compile in the
  // wrapper that sends it.
  const call = <Name extends OperationName>(name: Name, request: OperationRequest<Name>, options?: CallOptions) =>
    callOperation(bridge, name, request, options);
  // Drops the reply for callers that need only know that the change went through; a rejection
  // still reaches them.
  const done = async (change: Promise<unknown>): Promise<void> => {
    await change;
  };

  // Made once, since two entries below share this object: one takes its device half, the other its
  // sticky half.
  const notifications = createNotificationSettings(bridge);

  return createCapabilityRegistry({
    "shell.notifications": { service: createNotificationsService(bridge, { navigation }) },
    "notifications.device": { service: notifications.device },
    "notifications.sticky": { service: notifications.sticky },
    "shell.attentionToasts": { service: { ownsEveryThread: true } },
    "shell.quickThread": {
      service: createQuickThread({
        // Read when it is called, not when the table is built, so it follows the current location.
        // Without a destination it is false.
        isPageShown: () => navigation.location.value.destination?.kind === "new-thread",
        openPage: (projectId) => navigation.navigate({ kind: "new-thread", projectId }),
      }),
    },

    "threads.dismissAttention": {
      service: {
        dismiss: (threadId: string, runId: string) => done(call("threads.dismissAttention", { threadId, runId })),
      },
    },
    "threads.star": {
      service: {
        // Sends the wanted state, not a toggle, so repeating a call asks for the same thing.
        setStarred: (threadId: string, value: boolean) => done(call("threads.setStarred", { threadId, value })),
      },
    },
    "threads.pin": {
      service: {
        setPinned: (threadId: string, value: boolean) => done(call("threads.setPinned", { threadId, value })),
      },
    },
    "threads.archive": { service: createArchiveService(bridge) },
    "thread.rename": {
      service: {
        /** Answers the title as it was stored. */
        rename: async (threadId: string, title = "") => (await call("threads.rename", { threadId, title })).title,
      },
    },
    "thread.shareLink": {
      service: {
        // An absent or empty anchor is left out altogether, not passed as a key that holds
        // undefined.
        url: ({ threadId, anchor }: { threadId: string; anchor?: string }) =>
          threadLinkText({ threadId, ...(anchor && { anchor }) }),
      },
    },
    "thread.recapHistory": {
      service: { list: (threadId: string, options?: CallOptions) => call("threads.recaps", { threadId }, options) },
    },
    "thread.runContext": {
      service: { load: (threadId: string, options?: CallOptions) => call("threads.runContext", { threadId }, options) },
    },
    "thread.contextual": { service: createContextualAskService(bridge, { resolveSelection }) },

    /** A prompt is changed or removed only under a hold, which keeps it from starting meanwhile. */
    "thread.queuedPrompts": {
      service: {
        // Comes first: renewing, releasing, updating and removing each take a holdToken beside the
        // queryId.
        hold: (queryId: string) => call("runs.holdQueuedPrompt", { queryId }),
        renew: (queryId: string, holdToken: string) => call("runs.renewQueuedPromptHold", { queryId, holdToken }),
        release: (queryId: string, holdToken: string) => call("runs.releaseQueuedPrompt", { queryId, holdToken }),
        update: (queryId: string, holdToken: string, prompt: string) =>
          call("runs.updateQueuedPrompt", { queryId, holdToken, prompt }),
        remove: (queryId: string, holdToken: string) => call("runs.deleteQueuedPrompt", { queryId, holdToken }),
      },
    },
    "run.steer": { service: { acceptNow: (queryId: string) => call("runs.acceptSteeringNow", { queryId }) } },
    "run.workers": {
      service: {
        send: (queryId: string, control: WorkerControlInput) => call("runs.workerControl", { queryId, control }),
        list: (queryId: string) => call("runs.workerControls", { queryId }),
      },
    },

    "thread.goal": {
      service: {
        // The default lets a caller pass the thread alone. progressOnly enters the request only
        // when it is true, while the signal travels apart as a call option: get("t1") requests
        // just { threadId: "t1" }.
        get: (threadId: string, { progressOnly, signal }: CallOptions & { progressOnly?: boolean } = {}) =>
          call("goals.get", { threadId, ...(progressOnly && { progressOnly }) }, { signal }),
        // Commands and approvals hand their reply back, whereas accepting, dismissing and updating
        // resolve to nothing.
        command: (threadId: string, args: string) => call("goals.command", { threadId, args }),
        approveCriteria: (request: OperationRequest<"goals.approveCriteria">) => call("goals.approveCriteria", request),
        acceptCriterion: (request: OperationRequest<"goals.acceptCriterion">) =>
          done(call("goals.acceptCriterion", request)),
        dismiss: (goalId: string) => done(call("goals.dismiss", { goalId })),
        update: (request: OperationRequest<"goals.update">) => done(call("goals.update", request)),
      },
    },
    "thread.wakeups": {
      service: {
        /** Wake-ups that are over are not kept. */
        history: false,
        // The reply wraps the list in an object; callers get the bare list.
        list: async (threadId: string, options?: CallOptions) =>
          (await call("wakeups.list", { threadId }, options)).wakeups,
        // Answers the reply's cancelled field, so callers must look at the value and not just at
        // whether the promise resolved.
        cancel: async (id: string) => (await call("wakeups.cancel", { id })).cancelled,
      },
    },
    "project.todos": {
      service: {
        list: (scope: TodoScope, options?: CallOptions) => call("todos.list", todoScope(scope), options),
        // The spread turns the caller's readonly attachments into a fresh array for the request.
        add: (scope: TodoScope, { text, attachments }: { text: string; attachments: readonly PromptAttachment[] }) =>
          call("todos.add", { ...todoScope(scope), text, attachments: [...attachments] }),
        setDone: (id: string, done: boolean) => call("todos.setDone", { id, done }),
        remove: async (id: string) => (await call("todos.remove", { id })).removed,
        attachment: (todoId: string, attachmentId: string, options?: CallOptions) =>
          call("todos.attachment", { todoId, attachmentId }, options),
      },
    },

    "workspace.files": { service: createWorkspaceFilesService(bridge) },
    "workspace.changes": {
      service: {
        // unless belongs to the request, so it is split off; what remains, the signal, is passed
        // on as call options. The default allows a call with the thread alone.
        list: (threadId: string, { unless, ...options }: CallOptions & { unless?: string | undefined } = {}) =>
          call("workspace.changes", { threadId, unless }, options),
        // Only the path is taken from the object, so a caller may pass a larger one without its
        // other fields being sent.
        diffFile: (threadId: string, { path }: { path: string }, options?: CallOptions) =>
          call("workspace.diffFile", { threadId, path }, options),
      },
    },

    "workspace.delivery": { service: createDeliveryService(bridge) },
    "workspace.review": { service: createReviewService(bridge) },
    "workspace.attachments": { service: createAttachmentsService(bridge) },
    "workspace.terminal": { service: createTerminalService(bridge) },
    "workspace.preview": { service: createPreviewService(bridge) },
    "workspace.logs": { service: createLogsService(bridge) },
    "workspace.environment": { service: createEnvironmentToolService(bridge) },

    "artifacts.library": { service: createArtifactsLibraryService(bridge) },
    "palette.savedPrompts": {
      service: {
        async list(options?: CallOptions) {
          const prompts = await call("savedPrompts.list", {}, options);
          // Picks three fields, so whatever else a stored prompt carries, such as its dates,
          // doesn't reach the caller.
          return prompts.map(({ id, name, prompt }) => ({ id, name, prompt }));
        },
      },
    },
    "transcript.subscriptionUsage": { service: createSubscriptionUsageService(bridge) },
    "transcript.collaboration": { service: createCommentsService(bridge) },
    "transcript.wireframes": { service: createWireframeService(bridge) },
    "composer.mentions": { service: createMentionsService(bridge) },
    "composer.advancedRunSettings": sources && { service: createAdvancedRunSettingsService(sources, bridge) },
  });
}

/**
 * Keeps only ids that have a value: { projectId: undefined, threadId: "t1" } becomes { threadId:
 * "t1" }, and a scope with neither becomes {}. An empty id counts as none. When both are given
 * both are sent; nothing here prefers one.
 */
function todoScope({ projectId, threadId }: TodoScope): TodoScope {
  return { ...(projectId && { projectId }), ...(threadId && { threadId }) };
}
