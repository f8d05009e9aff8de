/*
 * Turns a preview address into a call of the workspace api and its base64 reply into a response
 * that honours ranges. Another path, or a query that the request schema rejects, gives null before
 * the method is checked. The types come from the same schemas that validate the request.
 */
import type { z } from "zod";
import { workspace } from "#ipc/workspace.ts";
import { methodNotAllowed, notFound } from "./plain-answers.ts";
import { rangeOfBytes } from "./range-response.ts";

const previewFile = workspace["workspace.previewFile"];
type PreviewRequest = z.output<typeof previewFile.request>;
type PreviewReply = z.output<typeof previewFile.reply>;

export interface FilePreviewApi {
  "workspace.previewFile"(request: PreviewRequest): Promise<PreviewReply>;
}

export const WORKSPACE_FILE_PREVIEW_PATH = "/api/workspace/file-preview";
/** A drawing may hold scripts and links. As a preview it only shows. */
const SVG_CSP = "sandbox; default-src 'none'; style-src 'unsafe-inline'";

/** The image, video, sound or PDF of a thread's workspace that the window previews. */
export async function serveWorkspaceFilePreview(
  request: Request,
  url: URL,
  api: FilePreviewApi | null,
): Promise<Response | null> {
  const asked = workspaceFilePreviewRequest(url);
  if (!asked) return null;
  if (request.method !== "GET") return methodNotAllowed();
  // An absent api and a failed call both become a 503, apart from the 404 for a reply that says
  // the file was not found.
  const file = await api?.["workspace.previewFile"](asked).catch(() => null);
  if (!file) return new Response("Preview unavailable", { status: 503 });
  return workspaceFilePreviewResponse(file, request.headers.get("range"));
}

function workspaceFilePreviewRequest(url: URL): PreviewRequest | null {
  if (url.pathname !== WORKSPACE_FILE_PREVIEW_PATH) return null;
  const { searchParams } = url;
  // A parameter that is absent arrives as null and is left to the schema to judge.
  const asked = { threadId: searchParams.get("threadId"), filePath: searchParams.get("filePath") };
  return previewFile.request.safeParse(asked).data ?? null;
}

function workspaceFilePreviewResponse(file: PreviewReply, rangeHeader: string | null): Response {
  if (file.kind === "not-found") return notFound();
  // Ranges count decoded bytes, not base64 characters: "AAEC" has four characters but a size of 3.
  return rangeOfBytes(rangeHeader, Buffer.from(file.base64, "base64"), {
    "content-type": file.mime,
    "cache-control": "no-store",
    "x-content-type-options": "nosniff",
    ...(file.mime === "image/svg+xml" && { "content-security-policy": SVG_CSP }),
  });
}
