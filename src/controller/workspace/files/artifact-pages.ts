import { WORKSPACE_ARTIFACTS_ROUTE } from "#ipc/artifacts.ts";
import { artifactContentSecurityPolicy } from "#lib/web-artifacts/file-policy.ts";
import { artifactContentTypeFor, MAX_ARTIFACT_FILE_SIZE } from "#lib/web-artifacts/file-rules.ts";
import { uuidSchema } from "#shared/ids.ts";
import { WORKSPACE_ARTIFACT_PREFIX, workspaceArtifactPath } from "#shared/workspace-artifacts.ts";
import { decodedParts } from "../../base/decoded-path.ts";
import { readBounded } from "../../base/paths.ts";
import { openInside } from "../git/file-content.ts";

type PageAnswer = { status: number; headers: Record<string, string>; body: string | Uint8Array };

/** The pages that agents write into the artifact folder of a thread's workspace, for the person to open. */
export class ArtifactPages {
  readonly #rootOf: (threadId: string) => string | null;

  constructor(rootOf: (threadId: string) => string | null) {
    this.#rootOf = rootOf;
  }

  /** Answers a request for a file of such a page; null when it is for something else. */
  async serve({ origin, path }: { origin: string; path: string }): Promise<PageAnswer | null> {
    if (!path.startsWith(WORKSPACE_ARTIFACTS_ROUTE)) return null;
    const [threadId = "", ...parts] = decodedParts(path.slice(WORKSPACE_ARTIFACTS_ROUTE.length)) ?? [];
    const file = WORKSPACE_ARTIFACT_PREFIX + parts.join("/");
    const type = artifactContentTypeFor(file);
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
        "content-security-policy": artifactContentSecurityPolicy(`${origin}${WORKSPACE_ARTIFACTS_ROUTE}${threadId}/`),
        // The page runs in no origin, so that its own files are another's to it.
        "access-control-allow-origin": "*",
        "content-type": /^text\/|svg/.test(type) ? `${type}; charset=utf-8` : type,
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

const notFound = (body: string): PageAnswer => ({
  status: 404,
  headers: { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" },
  body,
});
