import type { MergeState } from "#ipc/delivery.ts";
import { counted } from "../../../shell/base/figure-texts.ts";
import type { NextStep } from "../repos/repo-status.ts";
import { isMergedElsewhere, needsPullRequest, type WorkspaceRepo } from "../repos/workspace-repo.ts";
import type { DeliveryBusy, DeliveryVerb } from "./work-places.ts";

/** A way to bring work on, or why it is closed. */
export type WayOut = {
  verb: DeliveryVerb;
  label: string;
  /** The same where there is little room, as beside the name of a repository. */
  short: string;
  /** What it does, in a few words. */
  note: string;
  /** Why it can't be gone now. */
  closed: string | null;
};

type Standing = { isWorking: boolean; busy: DeliveryBusy | null };

/** All ways out for the work of one repository. */
export function waysOut(repo: WorkspaceRepo, { busy, isWorking }: Standing): WayOut[] {
  const { isCommitting, merge, remote } = repo.state;
  const waits = busy || isCommitting ? "another one is under way" : isWorking ? "a run is at work" : null;
  const target = "target" in merge && merge.target ? merge.target : "your folder";
  const commits = counted(repo.newCommitCount, "commit");
  const nothing = repo.commitCount === 0 ? "commit first" : null;
  const [current] = repo.prs;
  const isUpdate = current?.status === "open";
  return [
    {
      verb: "commit",
      label: "Commit changes",
      short: "Commit",
      note: "onto the thread’s branch",
      closed: repo.hasChanges ? waits : "nothing to commit",
    },
    {
      verb: "merge",
      ...mergeWords(merge.state, target),
      note: merge.state === "resolving" ? "an agent resolves the conflicts" : commits,
      closed: nothing ?? (merge.state === "merged" ? "merged already" : (waits ?? mergeObstacle(repo))),
    },
    {
      verb: "push",
      label: "Push",
      short: "Push",
      note: remote ? `to ${remote.name}` : "",
      closed: nothing ?? (remote ? (remote.ahead ? busyOnly(busy) : "pushed already") : "no remote"),
    },
    {
      verb: "pull-request",
      label: isUpdate ? `Update pull request #${current.number}` : "Open pull request",
      short: isUpdate ? "Update PR" : "Open PR",
      note: "pushes first",
      closed: nothing ?? (remote?.github ? (busyOnly(busy) ?? pullRequestObstacle(repo)) : "not on GitHub"),
    },
    ...(isMergedElsewhere(repo)
      ? [
          {
            verb: "pull" as const,
            label: `Pull into ${target}`,
            short: "Pull",
            note: "what was merged on GitHub",
            closed: busyOnly(busy),
          },
        ]
      : []),
  ];
}

function mergeWords(state: MergeState["state"], target: string): Pick<WayOut, "label" | "short"> {
  if (state === "resolving") return { label: "Resolve the conflicts", short: "Resolve" };
  if (state === "behind") return { label: `Update and merge into ${target}…`, short: "Update…" };
  return { label: `Merge into ${target}…`, short: "Merge…" };
}

const busyOnly = (busy: DeliveryBusy | null) => (busy ? "another one is under way" : null);

function mergeObstacle({ hasChanges, state }: WorkspaceRepo): string | null {
  // What is merged without its base needs no clean copy.
  return hasChanges && state.merge.state === "behind" ? "commit first" : null;
}

function pullRequestObstacle(repo: WorkspaceRepo): string | null {
  if (needsPullRequest(repo)) return null;
  if (repo.state.merge.state === "resolving") return "conflicts are being resolved";
  return repo.prs[0]?.status === "open" ? "up to date" : "merged already";
}

/** The way that takes a next step. A closed one is opened by a commit where something is left to commit. */
export function wayFor({ hasChanges }: WorkspaceRepo, ways: readonly WayOut[], step: NextStep | undefined) {
  const way = ways.find(({ verb }) => verb === step?.verb);
  return way?.closed && hasChanges ? ways.find(({ verb }) => verb === "commit") : way;
}

/** The one step that comes next for the work of a repository. Null when nothing is left to do. */
export function nextWay(repo: WorkspaceRepo, ways: readonly WayOut[]): WayOut | null {
  const [commit, merge, , pullRequest, pull] = ways as [WayOut, WayOut, WayOut, WayOut, WayOut?];
  if (repo.state.merge.state === "resolving") return merge;
  if (repo.hasChanges) return commit;
  if (repo.commitCount === 0) return null;
  if (repo.prs[0]?.status === "open") return repo.prs[0].needsUpdate ? pullRequest : null;
  if (pull) return pull;
  if (repo.prs[0]?.status === "merged" || repo.projectGit === "merged") return null;
  return merge;
}
