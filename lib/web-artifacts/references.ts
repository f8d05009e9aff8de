import { uuidSchema } from "#shared/ids.ts";
import { WORKSPACE_ARTIFACT_PREFIX } from "#shared/workspace-artifacts.ts";

const FOLDER = /^[\w.-][\w./-]*$/;

/** The slug that an agent's reference names: the slug itself, its path `/a/…` or its whole address. */
export function parseArtifactSlug(reference: string): string | null {
  const given = reference.trim();
  const slug = /\/a\/([a-z\d-]+)/i.exec(given)?.[1] ?? /^[a-z\d-]+$/i.exec(given)?.[0];
  return slug?.toLowerCase() ?? null;
}

/** The revision that an agent's reference names: the address in a comment of the person's does. */
export function parseArtifactRevision(reference: string): string | undefined {
  return uuidSchema.safeParse(/[?&]revision=([^&#\s]+)/.exec(reference)?.[1]).data;
}

/**
 * The workspace folder that an agent publishes from, as `.artifacts/…`; null when it lies elsewhere. Agents name it by
 * its path in their sandbox, within the artifacts' folder, or by its bare name.
 */
export function normalizeArtifactDir(dir = "", containerCwd = "/workspace"): string | null {
  const given = dir.trim().replace(/\/+$/, "");
  if (!given || given.includes("..")) return null;
  const inside = given.startsWith(`${containerCwd}/`) ? given.slice(containerCwd.length) : given;
  const path = inside.replace(/^\/+/, "").replace(/^\.\//, "");
  if (path === ".artifacts" || path === "artifacts") return null;
  const name = /^\.?artifacts\/(.*)$/s.exec(path)?.[1] ?? (path.includes("/") ? "" : path);
  return FOLDER.test(name) ? WORKSPACE_ARTIFACT_PREFIX + name : null;
}
