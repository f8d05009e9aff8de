/*
 * Answers operations from the services in the route context, mostly without asking the controller.
 * A service that is absent either ends the operation through `present`, which a window sees as
 * unavailable, or is replaced by a neutral answer such as `ready: false`. The notification and
 * attachment routes do wait for the controller, and add to its answer or act on it. Routes with
 * nothing to tell answer null.
 */
import { UnavailableOperation } from "#ipc/envelope.ts";
import { isAllowedExternalUrl } from "#shared/links/external-link.ts";
import { RejectedRequest } from "./rejected-request.ts";
import type { Routes } from "./route.ts";

/** What the application itself answers: its windows, its data folder, its updates and the desktop around it. */
export const appRoutes = {
  "app.storage.usage": (_request, { storage }) => present(storage, "Storage is unavailable.").usage(),
  "app.storage.reclaim": ({ workspaceId }, { storage }) =>
    present(storage, "Storage cleanup is unavailable.").reclaim(workspaceId),
  "app.storage.removeEarlier": ({ path }, { storage }) =>
    present(storage, "Storage cleanup is unavailable.").removeEarlier(path),
  "app.backup.export": (_request, { backup }) => present(backup, "Backups are unavailable.").export(),
  "app.backup.restore": (_request, { backup }) => present(backup, "Backups are unavailable.").restore(),

  "app.controller.status": (_request, { controllerRecovery }) =>
    present(controllerRecovery, "Controller recovery is unavailable.").status,
  "app.controller.retry": (_request, { controllerRecovery }) =>
    present(controllerRecovery, "Controller recovery is unavailable.").retry(),

  "app.previewHttps.status": (_request, { previewHttps }) =>
    previewHttps?.status() ?? { ready: false, trusted: false, port: null, notice: null },
  "app.previewHttps.trust": (_request, { previewHttps }) => {
    // A plain error, unlike those of `present`: the window gets the code `failed` with an unknown
    // acceptance instead of `unavailable`.
    if (!previewHttps) throw new Error("Local HTTPS is unavailable.");
    return previewHttps.trust();
  },

  "app.update.status": (_request, { updates }) => updates?.ready() ?? { ready: false, version: null },
  "app.update.restart": async (_request, { updates }) => ({ restarting: (await updates?.restart()) ?? false }),

  "app.setThemeSource": ({ source }, { setThemeSource }) => {
    setThemeSource(source);
    return null;
  },
  "app.openExternal": async ({ url }, { openExternal }) => {
    // The check has to come before the opening, because the address is whatever the window sent; a
    // refused one reaches no other program.
    if (!isAllowedExternalUrl(url)) throw new RejectedRequest("Only web and mail links can be opened.");
    await openExternal(url);
    return null;
  },

  "app.window.describe": (_request, context) => {
    const window = present(context.window, "Window details are unavailable.");
    // Describing a window also marks it as booted, so this route is more than a read. It comes
    // after `present`, so a missing window fails before anything is marked.
    window.booted();
    return { role: window.role };
  },
  "app.window.prepareTabDrag": (_request, { window }) => {
    // Without a window, the drag and close routes do nothing and still succeed, whereas
    // `app.window.describe` fails.
    window?.prepareTabDrag();
    return null;
  },
  "app.window.tabDragStarted": ({ threadId, detachable }, { window }) => {
    window?.tabDragStarted(threadId, detachable);
    return null;
  },
  "app.window.tabDragEnded": ({ accepted }, { window }) => ({ detached: window?.tabDragEnded(accepted) ?? false }),
  "app.window.close": (_request, { window }) => {
    window?.close();
    return null;
  },

  "app.sandboxedFrame": ({ kind, document }, { sandboxedFrames }) => ({
    url: present(sandboxedFrames, "Sandboxed documents are not served on the app scheme.").register(kind, document),
  }),
  "app.capturePreview": (request, { capturePreview }) =>
    present(capturePreview, "Native preview capture is unavailable.")(request),

  "streams.open": (spec, { streams }) => streams.openStream(spec),

  "notifications.settings.get": async (_request, { controller, osNotificationsSupported }) => ({
    supported: osNotificationsSupported(),
    ...(await controller.notificationPreferences()),
  }),
  "notifications.settings.patch": async (patch, { controller, osNotificationsSupported }) => ({
    supported: osNotificationsSupported(),
    ...(await controller.patchNotificationPreferences(patch)),
  }),

  "forum.openAttachment": async ({ id }, { controller, openForumAttachment }) => {
    // The metadata only proves that the attachment is stored here; the opener gets the id alone.
    // Asking first turns a missing attachment into a refusal the person can read.
    const stored = await controller["forum.attachmentMetadata"]({ id });
    if (!stored) throw new RejectedRequest("That attachment is not on this device.");
    openForumAttachment(id);
    return null;
  },
} satisfies Partial<Routes>;

/**
 * Narrows an optional service to one that can be used. Only undefined counts as absent, and
 * `absence` becomes the message shown in the window.
 */
function present<Service>(service: Service | undefined, absence: string): Service {
  if (service === undefined) throw new UnavailableOperation(absence);
  return service;
}
