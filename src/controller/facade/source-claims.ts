import type { Projects } from "../storage/projects.ts";
import { ProjectRefused } from "../storage/projects.ts";
import type { FolderGrant } from "../workspace/folders/folder-grants.ts";
import { SourceOwnership } from "../workspace/folders/source-ownership.ts";

const FOLDER_CHANGED = "The project folder changed while this operation was waiting. Try again.";

/**
 * Lets one piece of work at a time have a folder of the person's, so that no copy reads it while something else writes
 * there. An action must not claim its own folder again: it would wait for itself.
 */
export class SourceClaims {
  readonly #projects: Projects;
  readonly #ownership = new SourceOwnership();

  constructor(projects: Projects) {
    this.#projects = projects;
  }

  /** Runs the action once the folders are free, unless one of them has come to belong elsewhere meanwhile. */
  run<Result>(roots: readonly string[], action: () => Result | Promise<Result>): Promise<Result> {
    const awaited = roots.flatMap((root) => this.#projects.findByPath(root)?.grant ?? []);
    return this.#ownership.run(roots, () => {
      for (const { projectId, revision } of awaited)
        if (this.#projects.grant(projectId).revision !== revision) throw new ProjectRefused(FOLDER_CHANGED);
      return action();
    });
  }

  /** Runs the action over a project's folder, once it is free and was found to be the one that the person granted. */
  runGranted<Result>(projectId: string, action: (grant: FolderGrant) => Result | Promise<Result>): Promise<Result> {
    const { grant } = this.#projects.get(projectId);
    return this.run([grant.hostPath], async () => action(await this.#projects.assertGrant(projectId)));
  }
}
