import { isArtifactHttpPath, isArtifactWritePath } from "#ipc/artifacts.ts";
import type { Log } from "#lib/log.ts";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { forbidden, methodNotAllowed, notFound } from "./plain-answers.ts";

/** A request for the controller, which serves artifacts and keeps their reviews. */
export type ArtifactRequest = {
  origin: string;
  /** As it stands in the URL, with its percent escapes. */
  path: string;
  search: string;
  range?: string;
  method: "GET" | "POST";
  viewerName: string;
};
export type ArtifactWriteRequest = ArtifactRequest & {
  body: string;
  requestOrigin: string | null;
  reviewToken: string | null;
};
export type ArtifactAnswer = {
  status: number;
  headers: Record<string, string>;
  body: string | Uint8Array<ArrayBuffer>;
};

export interface ArtifactApi {
  serveArtifact(request: ArtifactRequest): Promise<ArtifactAnswer>;
  serveArtifactWrite(request: ArtifactWriteRequest): Promise<ArtifactAnswer>;
}

export const ARTIFACT_WRITE_MAX_BYTES = 1_000_000;
export const ARTIFACT_REVIEW_TOKEN_HEADER = "x-artifact-review-token";
/** The controller takes no longer headers. */
const MAX_HEADER = 200;
/** With these a response may have no body, not even an empty one. */
const BODILESS = [204, 205, 304, 416];

export async function serveArtifact(
  request: Request,
  url: URL,
  { api, viewerName, log }: { api: ArtifactApi | null; viewerName: string; log: Log },
): Promise<Response | null> {
  if (!isArtifactHttpPath(url.pathname)) return null;
  if (!api) return notFound();
  const isWrite = request.method === "POST" && isArtifactWritePath(url.pathname);
  if (!isWrite && request.method !== "GET") return methodNotAllowed();
  // Any page can send a form here, and one in a sandbox does so without an origin.
  if (isWrite && request.headers.get("origin") !== LOCAL_APP_ORIGIN) return forbidden();

  try {
    const asked = artifactRequestOf(request, url, viewerName);
    const answer = isWrite ? await write(request, asked, api) : await api.serveArtifact({ ...asked, method: "GET" });
    if (!answer) return new Response("Request too large", { status: 413 });
    const { status, headers, body } = answer;
    return new Response(BODILESS.includes(status) ? null : body, { status, headers });
  } catch (error) {
    log("An artifact request failed.", error);
    return new Response("Artifact unavailable", { status: 503, headers: { "cache-control": "no-store" } });
  }
}

function artifactRequestOf(request: Request, url: URL, viewerName: string): Omit<ArtifactRequest, "method"> {
  const range = request.headers.get("range")?.slice(0, MAX_HEADER);
  return { origin: LOCAL_APP_ORIGIN, path: url.pathname, search: url.search, ...(range && { range }), viewerName };
}

/** The controller's answer to a write, or null when its body is too long. */
async function write(
  request: Request,
  asked: Omit<ArtifactRequest, "method">,
  api: ArtifactApi,
): Promise<ArtifactAnswer | null> {
  const body = await readText(request, ARTIFACT_WRITE_MAX_BYTES);
  if (body === null) return null;
  return api.serveArtifactWrite({
    ...asked,
    method: "POST",
    body,
    requestOrigin: request.headers.get("origin"),
    reviewToken: request.headers.get(ARTIFACT_REVIEW_TOKEN_HEADER)?.slice(0, MAX_HEADER) ?? null,
  });
}

/** The body as text, or null as soon as it proves longer than allowed. */
async function readText(request: Request, maxBytes: number): Promise<string | null> {
  if (Number(request.headers.get("content-length")) > maxBytes) return null;
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of request.body ?? []) {
    size += chunk.byteLength;
    if (size > maxBytes) return null;
    chunks.push(chunk);
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}
