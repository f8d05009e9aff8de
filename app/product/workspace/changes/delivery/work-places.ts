/*
 * Describes how far one repository's work has come as three places in a fixed order: the thread,
 * the person's folder and the remote. Each place is worked out on its own from the same standing,
 * by a chain of checks in which the first match wins, so the order of the checks decides what is
 * shown. Work under way comes first in each chain, and refusals generally stand before the plain
 * states. A place carries its text and tone, and where something can be done, the verb to do it
 * with.
 */
import type { MergeRefusal, PullRequestStatus } from "#ipc/delivery.ts";
import type { Tone } from "#kit/tones.ts";
import { counted } from "../../../shell/base/figure-texts.ts";
import { pullRequestDisplay } from "../../../transcript/stages/pull-request-display.ts";
import { isMergedElsewhere, type RepoPullRequest, type WorkspaceRepo } from "../repos/workspace-repo.ts";
import { leftOutText } from "./exclusion-texts.ts";

/** What a person can do to bring a repository's work on. */
export type DeliveryVerb = "commit" | "merge" | "push" | "pull-request" | "pull";

/** What is under way now, and where: null means in all repositories. */
export type DeliveryBusy = { verb: DeliveryVerb | "apply" | "close"; label: string; repoId: string | null };

/** Why a verb came to nothing when it was last tried. */
export type Refused = { message: string; paths?: readonly string[] | undefined };

/** One of the places where work can be, and how much of it has arrived there. */
export type WorkPlace = {
  id: "thread" | "folder" | "remote";
  name: string;
  tone: Tone;
  /** Something is on its way there. */
  live?: boolean;
  text: string;
  pullRequest?: RepoPullRequest | undefined;
  /**
   * A place that is live carries none, so a step can't be started twice from here.
   */
  action?: { verb: DeliveryVerb; label: string } | undefined;
  /** What a program said, as it said it. */
  output?: string | undefined;
  /** What stops it, and what helps. */
  reason?: string | undefined;
  /** The files that are meant. */
  paths?: readonly string[] | undefined;
};

type Standing = {
  repo: WorkspaceRepo;
  /** A run of the thread is at work. */
  isWorking: boolean;
  /**
   * May concern another repository; isDoing tells whether it touches this one.
   */
  busy: DeliveryBusy | null;
  refused: (verb: DeliveryVerb) => Refused | undefined;
  /** What GitHub says of the open pull request, once it is known. */
  status?: PullRequestStatus | null;
};

/** Where the work of one repository is: in the thread, in the person's folder, and at its remote. */
export function workPlaces(standing: Standing): WorkPlace[] {
  return [threadPlace(standing), folderPlace(standing), remotePlace(standing)];
}

/**
 * A null repoId matches here too, as it stands for all repositories. With nothing busy the verb is
 * undefined and the result is false.
 */
const isDoing = ({ busy, repo }: Standing, verb: DeliveryVerb) =>
  busy?.verb === verb && (busy.repoId === null || busy.repoId === repo.repoId);

/**
 * Open changes are looked at before files left out and before the commit count, so “Everything
 * committed” appears only when neither of the first two applies.
 */
function threadPlace(standing: Standing): WorkPlace {
  const { isWorking, refused, repo } = standing;
  const place = { id: "thread", name: "This thread" } as const;
  if (isDoing(standing, "commit") || repo.state.isCommitting)
    return { ...place, tone: "active", live: true, text: "Committing…" };
  // A refusal kept in the repository's state tells more than the one from the last try, which is
  // used only when there is none.
  if (repo.hasChanges) return refusedCommit(standing) ?? { ...place, ...uncommitted(isWorking, refused("commit")) };
  const reason = leftOutText(repo.state.leftOut);
  if (reason) return { ...place, tone: "attention", text: "Not everything can be committed", reason };
  if (repo.commitCount > 0) return { ...place, tone: "success", text: "Everything committed" };
  return { ...place, tone: "neutral", text: "Nothing changed yet" };
}

function uncommitted(isWorking: boolean, refused: Refused | undefined): Omit<WorkPlace, "id" | "name"> {
  const action = { verb: "commit", label: refused ? "Commit again" : "Commit" } as const;
  if (refused) return { tone: "danger", text: "Not committed", action, reason: refused.message };
  return { tone: isWorking ? "neutral" : "attention", text: "Changes not committed", action };
}

/**
 * Gives null when the state holds no refusal, which sends threadPlace on to the plain text for
 * uncommitted changes.
 */
function refusedCommit({ isWorking, repo }: Standing): WorkPlace | null {
  const { refusal } = repo.state;
  if (!refusal) return null;
  const place = { id: "thread", name: "This thread" } as const;
  const action = { verb: "commit", label: "Commit again" } as const;
  if (refusal.status === "refused") {
    // What a hook said stands below.
    const [reason, ...output] = refusal.message.split("\n\n");
    // A message of three paragraphs gives the first as the reason and the other two as output.
    // With a single paragraph the join is empty and the output becomes undefined.
    const said = output.join("\n\n") || undefined;
    return { ...place, tone: "danger", text: "Not committed", action, reason, output: said };
  }
  const { blockedBy, fixable, followUpRunId, output } = refusal;
  // Both are needed: once no run is at work, a follow-up that did not lead to a commit falls
  // through to the refusal below, where the person can commit again.
  if (followUpRunId && isWorking)
    return {
      ...place,
      tone: "active",
      live: true,
      text: "Commits again once the agent has fixed this",
      output,
      reason: `Refused by the ${blockedBy}. Your changes are safe in this thread.`,
    };
  const help = fixable
    ? "Have the agent fix this, then commit again."
    : "No change to the files would help: ask the agent to commit in the way that is asked for, or change the hook.";
  const text = blockedBy === "git" ? "Refused by Git" : `Refused by the ${blockedBy}`;
  return { ...place, tone: "danger", text, action, output, reason: `Your changes are safe in this thread. ${help}` };
}

/**
 * Keyed by the refusal type, so a new reason without a text fails type checking.
 */
const obstacles: Record<MergeRefusal, string> = {
  detached: "On no branch",
  behind: "It has moved on",
  unrelated: "Its history is another one",
  dirty: "Your own work is in the way",
  "in-progress": "Git is in the middle of something",
  "branch-moved": "A branch was changed by somebody else",
  switched: "On another branch now",
  "checked-out": "Its branch is open elsewhere",
  failed: "Could not be compared",
};

/**
 * A merge or pull under way hides the stored merge state, which still tells of the time before it.
 * After that the state decides, and a refused merge gets its own text only in the default branch.
 */
function folderPlace(standing: Standing): WorkPlace {
  const { refused, repo } = standing;
  const { merge } = repo.state;
  const place = { id: "folder", name: "Your folder" } as const;
  const mergeAction = (label: string) => ({ verb: "merge", label }) as const;
  if (isDoing(standing, "merge")) return { ...place, tone: "active", live: true, text: "Merging…" };
  if (isDoing(standing, "pull")) return { ...place, tone: "active", live: true, text: "Pulling…" };
  // Used in two ways: a blocked merge takes just the paths from it, as its message comes from the
  // state, while the default branch shows its message.
  const failed = refused("merge");
  switch (merge.state) {
    case "none":
      return { ...place, tone: "neutral", text: "Has none of it yet" };
    case "merged":
      return {
        ...place,
        tone: "success",
        text: `${merge.target} has ${repo.hasChanges ? "all commits" : "all of it"}`,
      };
    // While a run is at work the place is live and offers nothing; without one the conflicts wait
    // for the person, who gets the Resolve action.
    case "resolving":
      return {
        ...place,
        tone: standing.isWorking ? "active" : "attention",
        live: standing.isWorking,
        text: `Conflicts with ${merge.target}`,
        action: standing.isWorking ? undefined : mergeAction("Resolve"),
        reason: `${merge.message} Until then nothing changes in your folder.`,
      };
    case "blocked":
      return {
        ...place,
        tone: "danger",
        text: obstacles[merge.reason],
        action: mergeAction("Merge again"),
        reason: merge.message,
        paths: failed?.paths,
      };
    default: {
      if (failed)
        return {
          ...place,
          tone: "danger",
          text: "Not merged",
          action: mergeAction("Merge again…"),
          reason: failed.message,
        };
      // Stands before the check for behind, so a folder that lacks what GitHub merged is offered a
      // pull and not another merge.
      if (isMergedElsewhere(repo))
        return {
          ...place,
          tone: "attention",
          text: `${merge.target} lacks what was merged on GitHub`,
          action: { verb: "pull", label: "Pull" },
          reason: refused("pull")?.message,
        };
      if (merge.state === "behind")
        return {
          ...place,
          tone: "attention",
          text: `${merge.target} has moved on`,
          action: mergeAction("Update and merge…"),
        };
      // With five commits of which two are new, the text counts the two. With five of five new,
      // the target has none of it yet.
      const isPart = repo.newCommitCount < repo.commitCount;
      const lacks = isPart ? `lacks ${counted(repo.newCommitCount, "commit")}` : "has none of it yet";
      return { ...place, tone: "neutral", text: `${merge.target} ${lacks}`, action: mergeAction("Merge…") };
    }
  }
}

function remotePlace(standing: Standing): WorkPlace {
  const { refused, repo } = standing;
  const { remote, tipSha } = repo.state;
  const [pullRequest] = repo.prs;
  // A missing remote also goes by the name GitHub; only a remote hosted elsewhere shows its own
  // name.
  const place = { id: "remote", name: remote && !remote.github ? remote.name : "GitHub" } as const;
  if (!remote) return { ...place, tone: "neutral", text: "This repository has no remote" };
  // Opening a pull request also pushes, so both verbs count as work at the remote. A true isDoing
  // means busy is set, which is what the non-null assertion rests on.
  if (isDoing(standing, "push") || isDoing(standing, "pull-request"))
    return { ...place, tone: "active", live: true, text: standing.busy!.label };
  const open = { verb: "pull-request", label: "Open pull request" } as const;
  // A refusal kept from before matters only while there are commits left to push; once the remote
  // is no longer ahead it is ignored.
  const earlier = remote.ahead && remote.refusal ? { message: remote.refusal } : undefined;
  const failed = refused("pull-request") ?? refused("push") ?? earlier;
  if (failed) {
    // The action repeats what was refused: a pull request is opened again, while a refused push,
    // now or earlier, is pushed again.
    const action = refused("pull-request") ? open : ({ verb: "push", label: "Push again" } as const);
    return { ...place, tone: "danger", text: "Not delivered", action, reason: failed.message, pullRequest };
  }
  // From here on a pull request speaks for the remote, so the push states below apply only to a
  // repository without one.
  if (pullRequest) return { ...place, pullRequest, ...pullRequestStanding(pullRequest, standing.status ?? null) };
  if (!tipSha) return { ...place, tone: "neutral", text: "Not pushed" };
  // On GitHub a pull request is offered even when all is pushed. Other remotes get a push, and
  // only while something is left to push.
  const action = remote.github ? open : remote.ahead ? ({ verb: "push", label: "Push" } as const) : undefined;
  if (!remote.ahead) return { ...place, tone: "success", text: "Pushed", action };
  // An earlier push is what separates a remote that has fallen behind from one that has received
  // nothing.
  return { ...place, tone: "neutral", text: remote.pushedSha ? "Lacks the latest commits" : "Not pushed", action };
}

function pullRequestStanding(
  { draft, needsUpdate, status }: RepoPullRequest,
  onGithub: PullRequestStatus | null,
): Pick<WorkPlace, "tone" | "text" | "live" | "action"> {
  // Comes before merged and closed, so newer commits ask for an update whatever became of the pull
  // request.
  if (needsUpdate)
    return { tone: "attention", text: "lacks the latest commits", action: { verb: "pull-request", label: "Update" } };
  if (status === "merged") return { tone: "success", text: "merged" };
  if (status === "closed")
    return {
      tone: "danger",
      text: "closed without a merge",
      action: { verb: "pull-request", label: "Open pull request" },
    };
  // Until GitHub's answer is there, only the draft flag can be told.
  if (!onGithub) return { tone: "success", text: draft ? "is a draft" : "is open" };
  // The answer is in hand by now, so the reading is neither loading nor failed.
  const reading = { prStatus: status, needsUpdate, loading: false, status: onGithub, error: false };
  const { label, spinning, tone } = pullRequestDisplay(reading);
  // That is all that keeps it from its merge.
  if (draft && !spinning && tone !== "danger") return { tone: "success", text: "is a draft" };
  return { tone, text: label, live: spinning };
}
