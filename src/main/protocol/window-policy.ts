import { FORUM_ATTACHMENT_PATH } from "#lib/forum/media-rules.ts";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { FRAME_PATH_PREFIX } from "../side-windows/sandboxed-frames.ts";
import { WORKSPACE_FILE_PREVIEW_PATH } from "./workspace-file-preview.ts";

const FORUM_ATTACHMENT_SOURCE = LOCAL_APP_ORIGIN + FORUM_ATTACHMENT_PATH;
const ARTIFACT_VIEWER_SOURCE = `${LOCAL_APP_ORIGIN}/a/`;
const WORKSPACE_ARTIFACT_SOURCE = `${LOCAL_APP_ORIGIN}/api/workspace/artifacts/`;
const SANDBOXED_FRAME_SOURCE = LOCAL_APP_ORIGIN + FRAME_PATH_PREFIX;
const WORKSPACE_FILE_PREVIEW_SOURCE = LOCAL_APP_ORIGIN + WORKSPACE_FILE_PREVIEW_PATH;

/** The apps of threads, on the ports and preview hosts of this machine. */
const PREVIEWED_APPS = "http://127.0.0.1:* http://localhost:* http://*.localhost:* https://*.localhost:*";

const FRAME_SOURCES = [
  PREVIEWED_APPS,
  FORUM_ATTACHMENT_SOURCE,
  ARTIFACT_VIEWER_SOURCE,
  WORKSPACE_ARTIFACT_SOURCE,
  SANDBOXED_FRAME_SOURCE,
  WORKSPACE_FILE_PREVIEW_SOURCE,
].join(" ");

/** What the pages of the window app may load, run and frame. */
export const RENDERER_CSP = [
  "default-src 'self'",
  // WebAssembly may compile, text may not become a script.
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self'",
  "font-src 'self' data:",
  "connect-src 'self' blob: data:",
  `frame-src ${FRAME_SOURCES}`,
  // PDF documents are embedded objects.
  `object-src ${FORUM_ATTACHMENT_SOURCE} ${WORKSPACE_FILE_PREVIEW_SOURCE}`,
  "base-uri 'none'",
  "frame-ancestors 'none'",
  "form-action 'none'",
].join("; ");

/** What the pages that they frame may not do: take the keyboard before the person clicked into them, or listen. */
export const RENDERER_PERMISSIONS = "focus-without-user-activation=(self), microphone=(self)";
/** What the other pages of the app origin may not do, also where they have a window to themselves, and pages in theirs. */
export const CONTENT_PERMISSIONS = "focus-without-user-activation=(self), microphone=()";
