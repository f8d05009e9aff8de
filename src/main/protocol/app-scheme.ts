import type { Log } from "#lib/log.ts";
import { isRendererOrigin, isSandboxedFile } from "#shared/links/app-origin.ts";
import type { SandboxedFrames } from "../side-windows/sandboxed-frames.ts";
import { type ArtifactApi, serveArtifact } from "./artifacts.ts";
import { type ForumAttachmentSource, serveForumAttachment } from "./forum-attachments.ts";
import { forbidden, notFound } from "./plain-answers.ts";
import { serveRunMedia } from "./run-media-files.ts";
import { serveVoiceSample, type VoiceSampleApi } from "./voice-samples.ts";
import { serveWindowAppFile } from "./window-app-files.ts";
import { CONTENT_PERMISSIONS } from "./window-policy.ts";
import { type FilePreviewApi, serveWorkspaceFilePreview } from "./workspace-file-preview.ts";

/** What the app origin asks of the controller. */
export type SchemeApi = ArtifactApi & FilePreviewApi & VoiceSampleApi;

export type AppSchemeOptions = {
  rendererDir: string;
  mediaDir: string;
  frames: SandboxedFrames;
  /** The file with its content type, as a response that streams. */
  loadFile(path: string): Promise<Response>;
  /** Null until the controller can be asked. */
  api(): SchemeApi | null;
  forumAttachments(): ForumAttachmentSource | null;
  viewerName(): string;
  log: Log;
};

/**
 * Keeps what agents wrote from talking past its policy, which knows nothing of calls between browsers nor of connections
 * that are opened ahead. It holds for the frames within as well. Pictures may come from any public place, whose servers
 * listen at the usual port; other ports are those of programs on this machine.
 */
function withoutPeers(response: Response): Response {
  if (response.headers.get("content-security-policy")?.startsWith("sandbox "))
    response.headers.set("connection-allowlist", '(response-origin "https://*:443/*")');
  return response;
}

/** The app origin may record, but of its pages only the window app is to do so. That one comes with its own policy. */
function withoutMicrophone(response: Response): Response {
  const isPage = response.headers.get("content-type")?.startsWith("text/html");
  if (isPage && !response.headers.has("permissions-policy"))
    response.headers.set("permissions-policy", CONTENT_PERMISSIONS);
  return response;
}

/** Answers one request, or leaves it to the routes after it. */
type Route = (request: Request, url: URL) => Response | null | Promise<Response | null>;

/** Answers every request to the app origin: the window app's own files, and what its pages show beside them. */
export function createAppScheme(options: AppSchemeOptions): (request: Request) => Promise<Response> {
  const { api, viewerName, log } = options;
  const routes: Route[] = [
    (request, url) => serveArtifact(request, url, { api: api(), viewerName: viewerName(), log }),
    (request, url) => serveWorkspaceFilePreview(request, url, api()),
    (request, url) => serveVoiceSample(request, url, { api: api(), log }),
    (request, url) => serveRunMedia(request, url, options.mediaDir),
    (request, url) => serveForumAttachment(request, url, options.forumAttachments()),
    (request) => options.frames.response(request.url, request.method) ?? null,
    (_request, url) => serveWindowAppFile(url, options),
  ];
  return async (request) => {
    if (!isRendererOrigin(request.url)) return notFound();
    const url = new URL(request.url);
    if (request.headers.get("origin") === "null" && !isSandboxedFile(request.url)) return forbidden();
    for (const route of routes) {
      const response = await route(request, url);
      if (response) return withoutMicrophone(withoutPeers(response));
    }
    return notFound();
  };
}
