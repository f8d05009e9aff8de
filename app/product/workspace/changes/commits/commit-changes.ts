import type { DeliveryService } from "../../../shell/services/delivery/delivery-service.ts";
import type { ChangesService } from "../change-list.ts";

type Commit = { repoDir: string; sha: string };

/** Lets a commit be read like the live changes: its files, and each of them when it comes near the view. */
export function commitChanges(
  service: Pick<DeliveryService, "commitFiles" | "commitFileContent">,
  { repoDir, sha }: Commit,
): ChangesService {
  const binaries = new Set<string>();
  return {
    async list(threadId, { signal, unless } = {}) {
      // A commit does not change.
      if (unless === sha) return { status: "unchanged" };
      const files = await service.commitFiles(threadId, repoDir, sha, { signal });
      for (const { binary, path } of files) if (binary) binaries.add(path);
      return {
        status: "ok",
        files: files.map(({ oldPath, path, status }) => ({ path, status, oldPath: oldPath ?? undefined })),
        counts: { total: files.length },
        truncated: false,
        revision: sha,
      };
    },
    async diffFile(threadId, { path }, options) {
      if (binaries.has(path)) return { kind: "binary" };
      return service.commitFileContent(threadId, { repoDir, sha, path }, options);
    },
  };
}
