import type { ApplyRequestEntry } from "#ipc/delivery.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

type CallOptions = { signal?: AbortSignal | undefined };

/** One of a thread's pull requests, in one of its repositories. */
export type OpenPullRequest = { threadId: string; repoDir: string; number: number };

export type DeliveryService = ReturnType<typeof createDeliveryService>;

/** Brings a thread's work home. Repositories are named by their folders; without names it is about all of the thread's. */
export function createDeliveryService(bridge: Pick<WindowBridge, "invoke">) {
  const some = (repoDirs: readonly string[] | undefined) => (repoDirs ? { repoDirs: [...repoDirs] } : {});
  return {
    state: (threadId: string, options?: CallOptions) => callOperation(bridge, "delivery.state", { threadId }, options),
    commit: (threadId: string, repoDirs?: readonly string[]) =>
      callOperation(bridge, "delivery.commit", { threadId, ...some(repoDirs) }),
    /** Into this branch and no other. */
    merge: (threadId: string, repoDir: string, target?: string) =>
      callOperation(bridge, "delivery.merge", { threadId, repoDir, ...(target && { target }) }),
    push: (threadId: string, repoDirs?: readonly string[]) =>
      callOperation(bridge, "delivery.push", { threadId, ...some(repoDirs) }),
    /** Brings a branch of the project's folder up to its remote. */
    pull: (projectId: string, baseBranch: string | null) =>
      callOperation(bridge, "projects.pull", { projectId, baseBranch }),
    pullRequest: (threadId: string, { repoDirs, draft }: { repoDirs?: readonly string[]; draft?: boolean } = {}) =>
      callOperation(bridge, "delivery.pullRequest", { threadId, ...some(repoDirs), ...(draft && { draft }) }),
    syncPullRequests: (threadId: string) => callOperation(bridge, "delivery.syncPullRequests", { threadId }),
    pullRequestStatus: (pull: OpenPullRequest) => callOperation(bridge, "delivery.pullRequestStatus", { ...pull }),
    closePullRequest: (pull: OpenPullRequest) => callOperation(bridge, "delivery.closePullRequest", { ...pull }),

    /** What applying the thread's copy to a plain folder would do. */
    plan: (threadId: string) => callOperation(bridge, "workspace.applyPlan", { threadId }),
    apply: (threadId: string, entries: readonly ApplyRequestEntry[]) =>
      callOperation(bridge, "delivery.apply", {
        threadId,
        entries: entries.map((entry) => {
          const { action, path } = entry;
          return action === "keep" ? { path, action } : { path, action, copyHash: entry.copyHash };
        }),
      }),

    commits: async (threadId: string, repoDir: string) =>
      (await callOperation(bridge, "delivery.commits", { threadId, repoDir })).commits,
    commitFiles: async (threadId: string, repoDir: string, sha: string, options?: CallOptions) =>
      (await callOperation(bridge, "delivery.commitFiles", { threadId, repoDir, sha }, options)).files,
    commitFileContent: (
      threadId: string,
      commit: { repoDir: string; sha: string; path: string },
      options?: CallOptions,
    ) => callOperation(bridge, "delivery.commitFileContent", { threadId, ...commit }, options),
  };
}
