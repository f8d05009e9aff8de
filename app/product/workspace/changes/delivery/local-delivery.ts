import { useDocumentVisibility } from "@vueuse/core";
import {
  computed,
  type InjectionKey,
  inject,
  onScopeDispose,
  provide,
  type Ref,
  ref,
  shallowReactive,
  shallowRef,
  watch,
} from "vue";
import type { CommitResult, DeliveryState, PullRequestResult, PushResult } from "#ipc/delivery.ts";
import { copyText } from "#kit/copy-text.ts";
import { toast } from "#kit/toast.ts";
import { counted } from "../../../shell/base/figure-texts.ts";
import { joinRefreshes } from "../../../shell/base/joined-refresh.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { DeliveryService } from "../../../shell/services/delivery/delivery-service.ts";
import { followChanges } from "../follow-changes.ts";
import { usePullRequestStatuses } from "../pull-requests/pull-request-statuses.ts";
import { repoIdOf, toWorkspaceRepo, type WorkspaceRepo } from "../repos/workspace-repo.ts";
import { leftOutText } from "./exclusion-texts.ts";
import { pushTones, summarizePush } from "./push-summary.ts";
import type { DeliveryBusy, DeliveryVerb, Refused } from "./work-places.ts";

export type LocalDelivery = ReturnType<typeof createLocalDelivery>;
export type CommitSelection = { repoId: string; sha: string };

type LocalDeliveryOptions = {
  threadId: string;
  service: DeliveryService;
  /** The project of the thread, once that is known. */
  projectId: Readonly<Ref<string | undefined>>;
  /** The person has the thread in view. */
  visible: Readonly<Ref<boolean>>;
  /** Changes when something about the thread may have changed. */
  version: Readonly<Ref<unknown>>;
  isWorking: Readonly<Ref<boolean>>;
  /** The thread works in the person's own folder, so there is nothing to bring home. */
  inFolder: Readonly<Ref<boolean>>;
  /** Shows what the thread changed. */
  showChanges(): void;
  /** Puts words into the composer, for the person to send. */
  propose(text: string): void;
};

const localDeliveryKey: InjectionKey<LocalDelivery> = Symbol("tarn.local-delivery");

export const useLocalDelivery = (): LocalDelivery => inject(localDeliveryKey)!;

/** One for each open thread, so that all who show its delivery agree on what is under way. */
export function provideLocalDelivery(options: LocalDeliveryOptions): LocalDelivery {
  const delivery = createLocalDelivery(options);
  provide(localDeliveryKey, delivery);
  return delivery;
}

/** How far a thread's work has come home, and what the person does to bring it on. */
export function createLocalDelivery(options: LocalDeliveryOptions) {
  const { inFolder, isWorking, propose, service, projectId, showChanges, threadId, version, visible } = options;
  const state = shallowRef<DeliveryState | null>(null);
  const error = shallowRef<string | null>(null);
  /** How the person's files that lie in no repository compare with the thread's. */
  const folderCounts = computed(() => (state.value && "unapplied" in state.value && state.value.unapplied) || null);
  const busy = shallowRef<DeliveryBusy | null>(null);
  /** By verb and repository, since the last try. */
  const refusals = shallowReactive(new Map<string, Refused>());
  const selectedCommit = shallowRef<CommitSelection | null>(null);

  const git = computed(() => (state.value?.kind === "git" ? state.value : null));
  const repos = computed(() => git.value?.repos.map(toWorkspaceRepo) ?? []);
  const nameOf = (dir: string) => repos.value.find(({ repoId }) => repoId === repoIdOf(dir))?.displayName ?? dir;

  const load = joinRefreshes(async () => {
    try {
      const next = await service.state(threadId);
      // What did not change is not drawn anew.
      if (JSON.stringify(next) !== JSON.stringify(state.value)) state.value = next;
      error.value = null;
    } catch (failure) {
      error.value = failureMessage(failure, "Could not read where the work of this thread is.");
    }
  });

  async function look(): Promise<void> {
    if (inFolder.value) return;
    await load();
    const hasOpen = git.value?.repos.some(({ pullRequests }) => pullRequests.some(({ status }) => status === "open"));
    // GitHub is asked once a minute at most. Without an answer what was known stays.
    if (hasOpen && (await service.syncPullRequests(threadId).catch(() => null))?.changed) await load();
  }
  const page = useDocumentVisibility();
  const isSeen = computed(() => visible.value && page.value === "visible");
  const follower = followChanges({ refresh: look, version, watched: isSeen, isWorking });
  onScopeDispose(follower.stop);

  const { statusEntry } = usePullRequestStatuses({
    openItems: computed(() =>
      repos.value.flatMap(({ prs, state: { dir: repoDir } }) =>
        prs.flatMap(({ number, status }) => (status === "open" ? { repoDir, number } : [])),
      ),
    ),
    fetchStatus: (item) => service.pullRequestStatus({ threadId, ...item }),
    onChanged: () => void look(),
    active: isSeen,
  });

  // What stood in the way before a run may be gone after it.
  watch(isWorking, () => refusals.clear());

  /** One action at a time. What it changed is read before the next one can begin. */
  async function act(doing: DeliveryBusy, action: () => Promise<void>): Promise<void> {
    if (busy.value) return;
    busy.value = doing;
    for (const { repoId } of repos.value) {
      if (doing.repoId === null || doing.repoId === repoId) refusals.delete(`${doing.verb} ${repoId}`);
    }
    try {
      await action();
    } finally {
      await load();
      busy.value = null;
    }
  }
  function refuse(verb: DeliveryVerb, dir: string, refused: Refused): void {
    refusals.set(`${verb} ${repoIdOf(dir)}`, refused);
  }
  /** A failure of the whole action, of which no repository tells. */
  function fail(title: string, failure: unknown): void {
    toast.error(title, { id: noteOf(""), description: failureMessage(failure, "Try again.") });
  }
  /** What is told of a repository takes the place of what was told before. */
  const noteOf = (dir: string) => `delivery ${threadId} ${dir}`;
  const dirsOf = (repo: WorkspaceRepo | undefined) => repo && [repo.state.dir];
  const why = { label: "Show why", onClick: showChanges };

  /** Reads the changes that the person looks at again, and gives those that came since. Null while nobody looks. */
  const findUnseen = shallowRef<(() => Promise<readonly string[]>) | null>(null);
  let isWarned = false;
  /** Says which files came since the person looked. Asked again it lets them go: an app may write some all the time. */
  async function warnOfUnseen(): Promise<boolean> {
    const unseen = isWarned ? [] : ((await findUnseen.value?.()) ?? []);
    isWarned = unseen.length > 0;
    if (!isWarned) return false;
    const more = unseen.length > 1 ? ` and ${unseen.length - 1} more` : "";
    const description = `${unseen[0]}${more} came since you looked. Commit again to take ${more ? "them" : "it"} in.`;
    toast.show("Not committed yet", { id: noteOf(""), tone: "attention", description });
    return true;
  }

  function commit(repo?: WorkspaceRepo): Promise<void> {
    return act({ verb: "commit", label: "Committing…", repoId: repo?.repoId ?? null }, async () => {
      try {
        if (await warnOfUnseen()) return;
        for (const result of (await service.commit(threadId, dirsOf(repo))).results) tellCommit(result);
      } catch (failure) {
        fail("Could not commit", failure);
      }
    });
  }
  function tellCommit(result: CommitResult): void {
    const where = repos.value.length > 1 ? ` in ${nameOf(result.dir)}` : "";
    const id = noteOf(result.dir);
    if (result.status === "hook-failed") {
      const description = result.followUpRunId ? "The agent fixes it now, then it is committed again." : undefined;
      toast.error(`The ${result.blockedBy} refused the commit${where}`, { id, description, action: why });
    } else if (result.status === "refused") {
      refuse("commit", result.dir, result);
      toast.error(`Not committed${where}`, { id, description: result.message });
    } else {
      const description = leftOutText(result.skipped);
      const options = { id, description, ...(description && { tone: "attention" as const }) };
      if (result.status === "no-changes") toast.show(`Nothing to commit${where}`, options);
      else toast.success(`Committed${where}: ${result.commit.message.split("\n", 1)[0]}`, options);
    }
  }

  const merging = shallowRef<WorkspaceRepo | null>(null);
  const mergeRefusal = shallowRef<Refused | null>(null);
  /** The repository as it is now, not as it was when the dialog opened. */
  const mergeRepo = computed(() => repos.value.find(({ repoId }) => repoId === merging.value?.repoId) ?? null);

  /** Asks before the folder changes, with what will. */
  async function requestMerge({ repoId }: WorkspaceRepo): Promise<void> {
    if (busy.value) return;
    await load();
    const repo = repos.value.find((each) => each.repoId === repoId);
    if (!repo) return;
    const { merge } = repo.state;
    mergeRefusal.value = null;
    if (merge.state === "ready" || merge.state === "behind") merging.value = repo;
    else if (merge.state === "resolving") await land(repo);
    else if (merge.state === "blocked")
      toast.error("Not merged", { id: noteOf(repo.state.dir), description: merge.message, action: why });
  }
  async function confirmMerge(): Promise<void> {
    if (!mergeRepo.value) return;
    await land(mergeRepo.value);
    if (!mergeRefusal.value) merging.value = null;
  }
  function land(repo: WorkspaceRepo): Promise<void> {
    const { dir, merge } = repo.state;
    const target = "target" in merge && merge.target ? merge.target : undefined;
    const id = noteOf(dir);
    return act({ verb: "merge", label: "Merging…", repoId: repo.repoId }, async () => {
      mergeRefusal.value = null;
      try {
        const result = await service.merge(threadId, dir, target);
        if (result.status === "refused") {
          mergeRefusal.value = result;
          refuse("merge", dir, result);
        } else if (result.status === "resolving") {
          toast.show("The merge has conflicts", { id, description: result.message });
        } else if (result.status === "merged") {
          // The person may look at another thread by now.
          toast.success(`Merged ${repo.branchName} into ${result.target}`, { id });
        } else toast.show(`${result.target} has these commits already`, { id });
      } catch (failure) {
        mergeRefusal.value = { message: failureMessage(failure, "Could not merge. Try again.") };
      }
    });
  }

  /** Brings what was merged on GitHub into the person's own branch. */
  function pull({ repoId, state: { dir, merge } }: WorkspaceRepo): Promise<void> {
    return act({ verb: "pull", label: "Pulling…", repoId }, async () => {
      const id = noteOf(dir);
      try {
        const target = "target" in merge ? merge.target : null;
        const { repos: pulled } = await service.pull(projectId.value!, target);
        const outcome = pulled.find((repo) => repo.dir === dir);
        if (outcome?.status === "pulled")
          toast.success(`Pulled ${counted(outcome.count, "commit")} into ${target}`, { id });
        else if (outcome?.status === "refused") refuse("pull", dir, outcome);
        else toast.show("There was nothing new to pull", { id });
      } catch (failure) {
        refuse("pull", dir, { message: failureMessage(failure, "Could not pull. Try again.") });
      }
    });
  }

  function push(repo?: WorkspaceRepo): Promise<void> {
    return act({ verb: "push", label: "Pushing…", repoId: repo?.repoId ?? null }, async () => {
      try {
        tellPush((await service.push(threadId, dirsOf(repo) ?? committedDirs())).results);
      } catch (failure) {
        fail("Could not push", failure);
      }
    });
  }
  const committedDirs = () => repos.value.filter(({ commitCount }) => commitCount > 0).map(({ state }) => state.dir);
  function tellPush(results: readonly PushResult[]): void {
    const failed = results.filter((result) => result.status === "refused");
    for (const result of failed) refuse("push", result.dir, result);
    const pushed = results.filter((result) => result.status === "pushed");
    const summary = summarizePush(
      pushed.map(({ branch, dir, remote }) => {
        const onGithub = Boolean(git.value?.repos.find((repo) => repo.dir === dir)?.remote?.githubPush);
        return { repo: nameOf(dir), branch, remote, onGithub };
      }),
      failed.map(({ dir, message }) => ({ repo: nameOf(dir), reason: message })),
    );
    const { checkoutCommand, description, title, tone } = summary;
    toast.show(title, {
      id: noteOf(results[0]?.dir ?? ""),
      tone: pushTones[tone],
      description,
      ...(checkoutCommand && {
        action: { label: "Copy checkout command", onClick: () => void copyText(checkoutCommand) },
      }),
    });
  }

  type PullRequestRequest = { repos: readonly WorkspaceRepo[]; draft?: boolean };
  /** Opens pull requests for these repositories, or brings the open ones up to date. */
  function openPr({ repos: chosen, draft }: PullRequestRequest): Promise<void> {
    const updates = chosen.every(({ prs: [current] }) => current?.status === "open");
    const label = `${updates ? "Updating" : "Opening"} pull request${chosen.length === 1 ? "" : "s"}…`;
    const repoId = chosen.length === 1 ? chosen[0]!.repoId : null;
    return act({ verb: "pull-request", label, repoId }, async () => {
      const repoDirs = chosen.map(({ state }) => state.dir);
      try {
        const request = { repoDirs, ...(draft && { draft }) };
        for (const result of (await service.pullRequest(threadId, request)).results) tellPullRequest(result);
      } catch (failure) {
        fail("Could not open a pull request", failure);
      }
    });
  }
  function tellPullRequest(result: PullRequestResult): void {
    if (result.status === "refused") {
      refuse("pull-request", result.dir, result);
      toast.error("No pull request was opened", { id: noteOf(result.dir), description: result.message });
      return;
    }
    const { number, url } = result.pullRequest;
    toast.success(`${result.status === "created" ? "Opened" : "Updated"} pull request #${number}`, {
      id: noteOf(result.dir),
      action: { label: "Show on GitHub", onClick: () => void window.open(url, "_blank", "noopener") },
    });
  }

  return {
    threadId,
    service,
    state,
    /** Why that could not be read anew. */
    error,
    git,
    repos,
    folderCounts,
    isWorking,
    busy,
    /** What is being done with pull requests; empty when nothing is. */
    prBusyLabel: computed(() => (busy.value?.verb === "pull-request" ? busy.value.label : "")),
    /** What GitHub says of a repository's pull request. */
    pullRequestStatus: ({ state }: WorkspaceRepo, number: number) => statusEntry({ repoDir: state.dir, number }),
    refused: (verb: DeliveryVerb, repoId: string) => refusals.get(`${verb} ${repoId}`),
    load,
    act,
    commit,
    findUnseen,
    push,
    openPr,
    requestMerge,
    confirmMerge,
    mergeRepo,
    mergeRefusal,
    closeMerge(): void {
      merging.value = null;
    },
    /** The person is asked what goes into a folder without Git. */
    applyOpen: ref(false),
    /** The commit that is shown in place of all changes. */
    selectedCommit,
    showCommit(commit: CommitSelection): void {
      selectedCommit.value = commit;
      showChanges();
    },
    /** Writes to the agent what a hook refused. */
    askAgent({ state: { refusal } }: WorkspaceRepo): void {
      if (refusal?.status !== "hook-failed") return;
      const help = refusal.fixable
        ? "Fix what it names, then commit again."
        : "Commit again in the way that it asks for.";
      propose(`The ${refusal.blockedBy} refused the commit of this thread’s changes. ${help}\n\n${refusal.output}`);
    },
    /** Does what a verb says for one repository. What changes the person's folder is asked first. */
    run(verb: DeliveryVerb, repo: WorkspaceRepo): Promise<void> {
      if (verb === "commit") return commit(repo);
      if (verb === "merge") return requestMerge(repo);
      if (verb === "pull") return pull(repo);
      return verb === "push" ? push(repo) : openPr({ repos: [repo] });
    },
  };
}
