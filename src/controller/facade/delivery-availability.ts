import { sentenceOf } from "../base/sentence-of.ts";
import { detectFolderLayout } from "../workspace/folders/layout.ts";
import { createGitRunner } from "../workspace/git/git-runner.ts";
import { resolveRemote } from "../workspace/git/remote.ts";
import type { FolderLayout } from "../workspace/records.ts";

/** Why a thread's work can't leave it that way; null where it can. */
export type DeliveryAvailability = { commitUnavailable: string | null; prUnavailable: string | null };

/** Where it is read what a project's folder can take. */
export type DeliverySources = {
  layout(folder: string): Promise<FolderLayout>;
  /** The GitHub repository behind the branch's remote, or null without one. */
  githubRemote(repository: string, branch: string | null): Promise<string | null>;
};

export const deliverySources: DeliverySources = {
  layout: detectFolderLayout,
  async githubRemote(repository, branch) {
    const remote = await resolveRemote(createGitRunner(), repository, { thread: null, target: branch });
    return remote?.github ?? null;
  },
};

/** Tells whether work in the folder can be committed and become a pull request. It never fails: a failure is a reason. */
export async function deliveryAvailability(
  { layout, githubRemote }: DeliverySources,
  folder: () => Promise<string>,
  baseBranch: string | null,
): Promise<DeliveryAvailability> {
  try {
    const { rootRepo, subRepos } = await layout(await folder());
    const writable = [rootRepo, ...subRepos].filter((repo) => repo.writable);
    const remotes = await Promise.all(
      // A repository that git can't read has no remote to offer.
      writable.map(({ path, branch }) => githubRemote(path, baseBranch ?? branch).catch(() => null)),
    );
    return {
      commitUnavailable: writable.length > 0 ? null : "This folder has no writable Git repository.",
      prUnavailable: remotes.some(Boolean) ? null : "No writable repository has a GitHub remote.",
    };
  } catch (error) {
    const reason = sentenceOf(error, "The project folder is unavailable.");
    return { commitUnavailable: reason, prUnavailable: reason };
  }
}
