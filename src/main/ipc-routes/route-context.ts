/*
 * Describes what a route receives beside its request, as types without any code of their own. One
 * half is shared by the windows, the other belongs to the window that sent the request, and a
 * route sees both as one object. Optional members mark what a desktop or a sender may not have, so
 * a route must handle their absence before it uses them.
 */
import type { ApiKeyVariable } from "#ipc/ai-credentials.ts";
import type { AppWindowRole, PreviewHttpsStatus, ThemeSource } from "#ipc/app.ts";
import type { OperationReply } from "#ipc/operations.ts";
import type { PreviewCaptureRequest } from "#ipc/preview-capture.ts";
import type { StorageUsage } from "#ipc/storage.ts";
import type { Platform } from "#platform/types.ts";
import type { ControllerApi } from "../controller-api/controller-api.ts";
import type { WorkerClient } from "../controller-client/worker-client.ts";
import type { KeychainSecrets } from "../keychain/keychain-secrets.ts";
import type { FolderSelections } from "../side-windows/folder-selections.ts";
import type { SandboxedFrames } from "../side-windows/sandboxed-frames.ts";
import type { StreamRouter } from "../streams/stream-router.ts";
import type { FolderPurpose } from "../windows/folder-chooser.ts";

/** What the routes may use: main's services, and those of the window that sent the request. */
export type RouteContext = SharedServices & SenderServices;

type SharedServices = {
  controller: ControllerApi;
  /**
   * Routes seal clear text here first and hand the controller the ciphertext.
   */
  secrets: KeychainSecrets;
  selections: FolderSelections;
  setThemeSource(source: ThemeSource): void;
  openExternal(url: string): Promise<void>;
  /**
   * Resolves to the index of the chosen button, which the MCP sign-in compares with 1.
   */
  message: Platform["message"];
  revealPath(path: string): void;
  osNotificationsSupported(): boolean;
  openForumAttachment(id: string): void;

  /** Where API keys are found on a desktop without a keychain. */
  apiKeyVariables?: readonly ApiKeyVariable[];

  // A desktop may lack these.
  controllerRecovery?: Pick<WorkerClient, "status" | "retry">;
  sandboxedFrames?: Pick<SandboxedFrames, "register">;
  /**
   * `ready` answers at once, while `restart` may give a promise, so its result needs an await.
   */
  updates?: { ready(): OperationReply<"app.update.status">; restart(): boolean | Promise<boolean> };
  storage?: {
    usage(): Promise<StorageUsage>;
    reclaim(workspaceId: string): Promise<OperationReply<"app.storage.reclaim">>;
    removeEarlier(path: string): Promise<null>;
  };
  backup?: {
    export(): Promise<OperationReply<"app.backup.export">>;
    restore(): Promise<OperationReply<"app.backup.restore">>;
  };
  previewHttps?: { status(): Promise<PreviewHttpsStatus>; trust(): Promise<PreviewHttpsStatus> };
};

/**
 * Tied to one sender: a context kept for a request from another window would act on the wrong one.
 */
type SenderServices = {
  streams: Pick<StreamRouter, "openStream">;
  /** Null when the person cancels. */
  chooseFolder(purpose?: FolderPurpose): Promise<string | null>;
  capturePreview?(request: PreviewCaptureRequest): Promise<OperationReply<"app.capturePreview">>;
  /**
   * Optional as a whole: one check for `window` covers the role and the methods within it.
   */
  window?: {
    role: AppWindowRole;
    booted(): void;
    prepareTabDrag(): void;
    tabDragStarted(threadId: string, detachable: boolean): void;
    /** Whether the thread stays in a window of its own. */
    tabDragEnded(accepted: boolean): boolean;
    close(): void;
  };
};
