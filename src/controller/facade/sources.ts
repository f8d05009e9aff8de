import { relative } from "node:path";
import { contains, ensureOwnedDirectory } from "../base/paths.ts";
import type { Database } from "../storage/database.ts";
import type { Projects } from "../storage/projects.ts";
import type { CopyHooks } from "../workspace/copies/checkpoint.ts";
import { checkpointDigest, createCheckpoint } from "../workspace/copies/checkpoint.ts";
import { projectSourceHead, readProjectSourceHead } from "../workspace/copies/copy-source.ts";
import type { PrebuiltSource, PrebuiltSources } from "../workspace/copies/prebuilt-sources.ts";
import { checkpointRepoDirs, detectedRepoDirs, detectFolderLayout } from "../workspace/folders/layout.ts";
import type { Admission } from "./admission.ts";
import type { ProjectFolders } from "./project-folders.ts";
import type { SourceClaims } from "./source-claims.ts";

/** What a copy of a project's folder holds. */
export type SourceSnapshot = {
  /** Tells one state of the project's repositories from another. */
  head: string;
  /** Tells one set of files from another. */
  digest: string;
  files: string[];
  /** By path, the SHA-256 of the content; null for a file that was not there. */
  hashes: ReadonlyMap<string, string | null>;
};

type SourcesFacadeOptions = {
  admission: Admission;
  database: Database;
  projects: Projects;
  prebuiltSources: PrebuiltSources;
  claims: SourceClaims;
  copyHooks: CopyHooks | undefined;
  folders: Pick<ProjectFolders, "recordDetectedRepoDirs">;
};

/** Reads projects' folders for the images that their threads' sandboxes start from. */
export class SourcesFacade {
  readonly #options: SourcesFacadeOptions;

  constructor(options: SourcesFacadeOptions) {
    this.#options = options;
  }

  /** What a new copy would start from, without making one. */
  projectSource(projectId: string, baseBranch: string | null = null): Promise<{ root: string; head: string }> {
    const { admission, folders, projects } = this.#options;
    return admission.admit(async () => {
      const { hostPath: root, includeUntracked } = await projects.assertGrant(projectId);
      const layout = await detectFolderLayout(root);
      folders.recordDetectedRepoDirs(projectId, detectedRepoDirs(layout));
      return { root, head: await readProjectSourceHead(layout, baseBranch, { includeUntracked }) };
    });
  }

  /** Copies the project's folder into a folder of the app's data, as a thread's copy is made. */
  snapshotProjectSource(projectId: string, filesPath: string): Promise<SourceSnapshot> {
    const { admission, claims, copyHooks, database, folders, prebuiltSources } = this.#options;
    return admission.admit(() => {
      const { dataDir } = database;
      if (filesPath === dataDir || !contains(dataDir, filesPath))
        throw new Error("A scratch copy belongs in the app data folder.");
      return claims.runGranted(projectId, async ({ hostPath, includeUntracked }) => {
        await ensureOwnedDirectory(dataDir, relative(dataDir, filesPath));
        const checkpoint = await prebuiltSources.use(projectId, (base) =>
          createCheckpoint(hostPath, filesPath, copyHooks, { includeUntracked, signal: admission.interrupt, base }),
        );
        folders.recordDetectedRepoDirs(projectId, checkpointRepoDirs(checkpoint));
        const files = Object.entries(checkpoint.files);
        return {
          head: projectSourceHead(checkpoint),
          digest: checkpointDigest(checkpoint),
          files: files.map(([path]) => path),
          hashes: new Map(files.map(([path, version]) => [path, version?.hash ?? null])),
        };
      });
    });
  }

  /** Copies the project's committed files ahead of the threads that will start from them. */
  prebuildProjectSource(projectId: string): Promise<PrebuiltSource> {
    const { admission, claims, prebuiltSources } = this.#options;
    return admission.admit(() =>
      prebuiltSources.prepare(projectId, (filesPath, base) =>
        claims.runGranted(projectId, ({ hostPath, includeUntracked }) =>
          createCheckpoint(hostPath, filesPath, undefined, {
            includeUntracked,
            signal: admission.interrupt,
            base,
            preferCommit: true,
            unlessSame: true,
          }),
        ),
      ),
    );
  }
}
