import { MAX_ARTIFACT_FILE_SIZE } from "#lib/web-artifacts/file-rules.ts";
import { uuidSchema } from "#shared/ids.ts";
import {
  ARTIFACT_FONT_CDN_SOURCES,
  ARTIFACT_SANDBOX,
  ARTIFACT_SCRIPT_CDN_SOURCES,
  ARTIFACT_STYLE_CDN_SOURCES,
} from "#shared/transcript/web-artifacts/isolation.ts";
import { WORKSPACE_ARTIFACT_PREFIX, workspaceArtifactPath } from "#shared/workspace-artifacts.ts";
import { readBounded } from "../../base/paths.ts";
import { openInside } from "../git/file-content.ts";

/** The pages of a thread lie below this and its id. */
export const WORKSPACE_PAGES = "/api/workspace/artifacts/";
const TYPES = new Map([
  ["html", "text/html; charset=utf-8"],
  ["htm", "text/html; charset=utf-8"],
  ["css", "text/css; charset=utf-8"],
  ["js", "text/javascript; charset=utf-8"],
  ["mjs", "text/javascript; charset=utf-8"],
  ["svg", "image/svg+xml; charset=utf-8"],
  ["png", "image/png"],
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["webp", "image/webp"],
  ["gif", "image/gif"],
  ["mp4", "video/mp4"],
  ["webm", "video/webm"],
  ["woff", "font/woff"],
  ["woff2", "font/woff2"],
  ["txt", "text/plain; charset=utf-8"],
]);

type PageAnswer = { status: number; headers: Record<string, string>; body: string | Uint8Array };

/** The pages that agents write into the artifact folder of a thread's copy, for the person to open. */
export class ArtifactPages {
  readonly #rootOf: (threadId: string) => string | null;

  constructor(rootOf: (threadId: string) => string | null) {
    this.#rootOf = rootOf;
  }

  /** Answers a request for a file of such a page; null when it is for something else. */
  async serve({ origin, path }: { origin: string; path: string }): Promise<PageAnswer | null> {
    if (!path.startsWith(WORKSPACE_PAGES)) return null;
    const [threadId = "", ...parts] = path.slice(WORKSPACE_PAGES.length).split("/");
    const file = WORKSPACE_ARTIFACT_PREFIX + decoded(parts);
    const type = TYPES.get(/\.([^./]+)$/.exec(file)?.[1]?.toLowerCase() ?? "");
    if (!uuidSchema.safeParse(threadId).success || workspaceArtifactPath(file) === null || !type)
      return notFound("Artifact file not found");
    const root = this.#rootOf(threadId);
    if (!root) return notFound("The workspace is not ready yet.");
    const body = await readPage(root, file);
    if (!body) return notFound("Artifact file unavailable");
    return {
      status: 200,
      headers: {
        ...PRIVATE,
        "content-security-policy": policyOf(`${origin}${WORKSPACE_PAGES}${threadId}/`),
        // The page runs in no origin, so that its own files are another's to it.
        "access-control-allow-origin": "*",
        "content-type": type,
        "content-length": String(body.length),
      },
      body,
    };
  }
}

const PRIVATE = {
  "cache-control": "private, no-store",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};

/** The agent works on in the folder meanwhile: what is no ordinary file inside it, or not any more, counts as gone. */
export async function readPage(root: string, path: string): Promise<Buffer | null> {
  const opened = await openInside(root, path).catch(() => null);
  if (!opened) return null;
  await using file = opened.file;
  return await readBounded(file, MAX_ARTIFACT_FILE_SIZE);
}

/** Whatever opens the page, it reaches its own files and the public libraries only. */
const policyOf = (files: string): string =>
  [
    `sandbox ${ARTIFACT_SANDBOX}`,
    "default-src 'none'",
    `script-src 'unsafe-inline' 'unsafe-eval' ${files} ${ARTIFACT_SCRIPT_CDN_SOURCES.join(" ")}`,
    `style-src 'unsafe-inline' ${files} ${ARTIFACT_STYLE_CDN_SOURCES.join(" ")}`,
    `img-src ${files} data: blob:`,
    `font-src ${files} data: ${ARTIFACT_FONT_CDN_SOURCES.join(" ")}`,
    `media-src ${files} data: blob:`,
    `connect-src ${files}`,
    `frame-src ${files}`,
    "worker-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");

function decoded(parts: readonly string[]): string {
  try {
    // A slash within a part would name another folder.
    const names = parts.map(decodeURIComponent);
    return names.some((name) => name.includes("/")) ? "" : names.join("/");
  } catch {
    return "";
  }
}

const notFound = (body: string): PageAnswer => ({
  status: 404,
  headers: { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" },
  body,
});
