import { createHash } from "node:crypto";
import { isRendererOrigin, LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import {
  isSandboxedFrameKind,
  SANDBOXED_FRAME_MAX_CHARS,
  type SandboxedFrameKind,
  visualReplyFrameContentSecurityPolicy,
} from "#shared/transcript/sandboxed-frames.ts";
import { methodNotAllowed } from "../protocol/plain-answers.ts";

export const FRAME_PATH_PREFIX = "/api/sandboxed-frames/";
const DOCUMENT_PATH = new RegExp(`^${FRAME_PATH_PREFIX}(([a-z-]+)/[0-9a-f]{64})$`);
const MAX_DOCUMENTS = 2_000;
const MAX_BYTES = 64 * 1024 * 1024;

const SANDBOXED_FRAME_CSP: Record<SandboxedFrameKind, string> = {
  // Its runtime comes from the application itself, and no code from elsewhere.
  wireframe: [
    "sandbox allow-scripts",
    "default-src 'none'",
    `script-src 'unsafe-inline' 'unsafe-eval' ${LOCAL_APP_ORIGIN}`,
    `style-src 'unsafe-inline' ${LOCAL_APP_ORIGIN}`,
    `font-src data: ${LOCAL_APP_ORIGIN}`,
    "img-src data: blob: https:",
    "connect-src 'none'",
    "frame-src 'none'",
    "worker-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    `frame-ancestors ${LOCAL_APP_ORIGIN}`,
  ].join("; "),
  "visual-reply": visualReplyFrameContentSecurityPolicy(LOCAL_APP_ORIGIN),
  "workspace-file": [
    "sandbox allow-scripts",
    "default-src 'none'",
    "script-src 'unsafe-inline'",
    "style-src 'unsafe-inline' https:",
    "img-src data: https:",
    "font-src data: https:",
    `frame-ancestors ${LOCAL_APP_ORIGIN}`,
  ].join("; "),
};

/**
 * Documents that the window app frames although it did not write them. Each is served under its own sandboxed policy:
 * written straight into a frame it would inherit the window's, which blocks its scripts.
 */
export class SandboxedFrames {
  /** By kind and content, from the least to the most recently used. */
  readonly #documents = new Map<string, string>();
  #bytes = 0;

  /** Keeps a document and gives the URL that serves it, always the same one for the same document. */
  register(kind: SandboxedFrameKind, document: string): string {
    if (!isSandboxedFrameKind(kind)) throw new RangeError("Unknown sandboxed frame kind.");
    if (document.length > SANDBOXED_FRAME_MAX_CHARS) throw new RangeError("The sandboxed document is too large.");
    const key = `${kind}/${createHash("sha256").update(document).digest("hex")}`;
    this.#touch(key, document);
    return LOCAL_APP_ORIGIN + FRAME_PATH_PREFIX + key;
  }

  /** The answer to a request for a document, or null when the request is for something else. */
  response(requestUrl: string, method: string): Response | null {
    if (!isRendererOrigin(requestUrl)) return null;
    const { pathname } = new URL(requestUrl);
    if (!pathname.startsWith(FRAME_PATH_PREFIX)) return null;
    if (method !== "GET") return methodNotAllowed();

    const [, key = "", kind] = DOCUMENT_PATH.exec(pathname) ?? [];
    const document = this.#documents.get(key);
    if (document === undefined || !isSandboxedFrameKind(kind)) {
      return new Response("Not found", { status: 404, headers: { "cache-control": "no-store" } });
    }
    this.#touch(key, document);
    return new Response(document, {
      headers: {
        "content-type": "text/html; charset=utf-8",
        "content-security-policy": SANDBOXED_FRAME_CSP[kind],
        "cache-control": "no-store",
        "x-content-type-options": "nosniff",
        "referrer-policy": "no-referrer",
      },
    });
  }

  #touch(key: string, document: string): void {
    if (!this.#documents.delete(key)) this.#bytes += Buffer.byteLength(document);
    this.#documents.set(key, document);
    for (const [oldest, evicted] of this.#documents) {
      const fits = this.#documents.size <= MAX_DOCUMENTS && this.#bytes <= MAX_BYTES;
      if (fits || oldest === key) break;
      this.#documents.delete(oldest);
      this.#bytes -= Buffer.byteLength(evicted);
    }
  }
}
