import { join, posix } from "node:path";
import { FRAME_RUNTIME_PATH } from "#shared/transcript/frame-runtime.ts";
import { fileInside } from "./file-inside.ts";
import { notFound } from "./plain-answers.ts";
import { RENDERER_CSP, RENDERER_PERMISSIONS } from "./window-policy.ts";

/** The built window app: its page, scripts, styles and fonts, all under the one policy. */
export async function serveWindowAppFile(
  url: URL,
  { rendererDir, loadFile }: { rendererDir: string; loadFile(path: string): Promise<Response> },
): Promise<Response> {
  const path = await resolveRendererFile(url, rendererDir);
  if (!path) return notFound();
  const file = await loadFile(path);
  const headers = new Headers(file.headers);
  headers.set("content-security-policy", RENDERER_CSP);
  headers.set("permissions-policy", RENDERER_PERMISSIONS);
  // Those documents have no origin, so that each of their fonts is a request from elsewhere.
  if (url.pathname.startsWith(FRAME_RUNTIME_PATH)) headers.set("access-control-allow-origin", "*");
  return new Response(file.body, { status: file.status, headers });
}

async function resolveRendererFile(url: URL, rendererDir: string): Promise<string | null> {
  let path: string;
  try {
    path = decodeURIComponent(url.pathname);
  } catch {
    return null;
  }
  if (/[\\\0]/.test(path)) return null;
  const name = path === "/" ? "index.html" : posix.normalize(path);
  return (await fileInside(rendererDir, join(rendererDir, name)))?.path ?? null;
}
