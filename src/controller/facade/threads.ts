/*
 * Runs each thread operation inside `admission.admit`, handing it the options object that all
 * methods share. Operations that alter a thread under an id known beforehand go through `#change`,
 * which tells the listeners once the action has succeeded; `startThread` notifies by itself, with
 * the id that the store gives back. Starting and forking both write files before the database
 * knows of them, so each has a path that removes the files again when the store refuses.
 */
import { runSettingsSchema } from "#ipc/runs.ts";
import type { SandboxStarter } from "#ipc/threads.ts";
import type {
  LocalThreadSettings,
  LocalThreadSettingsTarget,
  LocalThreadSettingsView,
} from "#shared/product/delivery-settings.ts";
import { DEFAULT_LOCAL_THREAD_SETTINGS } from "#shared/product/delivery-settings.ts";
import { checked } from "../base/checked.ts";
import type { RunAttachments } from "../storage/attachments.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import type { Projects } from "../storage/projects.ts";
import type { Runs } from "../storage/runs/runs.ts";
import { threadStartRequest } from "../storage/threads/start-requests.ts";
import { commitThreadFork, planThreadFork } from "../storage/threads/thread-fork.ts";
import type { Threads } from "../storage/threads/threads.ts";
import { forkTitle, onOneLine } from "../storage/threads/titles.ts";
import { checkedStartDir, DIRECTORY_THREAD } from "../workspace/folders/directory.ts";
import type { Admission } from "./admission.ts";
import type { DeliverySources } from "./delivery-availability.ts";
import { deliveryAvailability } from "./delivery-availability.ts";
import { acceptGoalPrompt } from "./goal-prompts.ts";
import type { Listeners } from "./listeners.ts";
import type { ConversationSources } from "./load-conversation.ts";
import { loadConversation } from "./load-conversation.ts";
import type { CancelRun, ThreadArchive } from "./thread-archive.ts";
import { withAttachments } from "./with-attachments.ts";

/** The request of a start as it comes, with the files and run settings of the first prompt beside it. */
export type ThreadStart = { attachments?: unknown; runSettings?: unknown; [field: string]: unknown };

export type ThreadFork = { sourceThreadId: string; threadId: string; title?: string | undefined };

/**
 * The keys follow `LocalThreadSettings`, so a setting added there can be patched here too. A key
 * may be absent or explicitly undefined.
 */
export type DeliverySettingsPatch = { [Setting in keyof LocalThreadSettings]?: boolean | undefined };

type ThreadsFacadeOptions = ConversationSources & {
  admission: Admission;
  projects: Projects;
  runs: Runs;
  threads: Threads;
  attachments: RunAttachments;
  goals: LocalGoals;
  deliverySources: DeliverySources;
  archive: ThreadArchive;
  listeners: Listeners;
};

/** The operations on threads. Whoever lists threads hears of a change once it is stored. */
export class ThreadsFacade {
  readonly #options: ThreadsFacadeOptions;

  constructor(options: ThreadsFacadeOptions) {
    this.#options = options;
  }

  /** Starts a thread with its first run, or finds what the same request started before. */
  startThread({ attachments, runSettings, ...request }: ThreadStart) {
    return this.#admit(async ({ attachments: files, goals, listeners, projects, runs, threads }) => {
      // `attachments` and `runSettings` were split off in the parameter list, so this schema sees
      // only the remaining fields. The other two are checked separately below.
      const start = checked(threadStartRequest, request);
      // A repeated start is answered even when the folder is gone by now.
      if (start.startDir && !threads.findStart(start.threadId)) {
        // The grant comes first because the start folder is checked against the host path that it
        // yields.
        const { hostPath } = await projects.assertGrant(start.projectId);
        await checkedStartDir(hostPath, start.startDir);
      }
      // Absent settings pass as undefined. Checking them before any file is staged means that a
      // refusal here has nothing to clean up.
      const settings = checked(runSettingsSchema.optional(), runSettings);
      // The id has to exist before the run does, since the files are staged under it. For a
      // repeated request the store reports a replay, and what was staged under this new id is
      // discarded.
      const firstRunId = runs.newId();
      // The callback must return its result directly, not a promise: `withAttachments` reads
      // `replay` from it at once to decide whether the files stay.
      const started = await withAttachments(files, firstRunId, attachments, (staged) =>
        threads.start(start, {
          attachments: staged,
          firstRunId,
          runSettings: settings,
          accepted: (threadId, runId, prompt) => acceptGoalPrompt(goals, threadId, runId, prompt),
        }),
      );
      // This is reached for a repeated start as well, and not when staging or storing throws.
      listeners.notifyAccepted(started.thread.id);
      return started;
    });
  }

  /** Makes an untitled thread ahead of its first prompt, or finds it. */
  createSandboxStarter(request: SandboxStarter) {
    return this.#change(request.threadId, ({ threads }) => threads.createSandboxStarter(request));
  }

  loadConversation(threadId: string) {
    return this.#admit((sources) => loadConversation(sources, threadId));
  }

  /** How the thread delivers its work, or a new one of the project would, and why it can't where it can't. */
  threadSettings(target: LocalThreadSettingsTarget): Promise<LocalThreadSettingsView> {
    return this.#admit(async ({ deliverySources, projects, threads }) => {
      // A target without a `threadId` stands for a thread yet to be made: it gets no base branch,
      // the default settings and the place "sandbox", so it passes the directory case below. The
      // defaults are spread into a new object so that the shared constant is not handed out.
      const { projectId, baseBranch, deliverySettings, place } =
        "threadId" in target
          ? threads.get(target.threadId)
          : { ...target, baseBranch: null, deliverySettings: { ...DEFAULT_LOCAL_THREAD_SETTINGS }, place: "sandbox" };
      // Both ways of delivery get the same reason here, and neither the grant nor the folder is
      // looked at.
      if (place === "directory") {
        const reason = DIRECTORY_THREAD.delivery;
        return { settings: deliverySettings, commitUnavailable: reason, prUnavailable: reason };
      }
      // Passed on as a function, so the grant is asserted only when `deliveryAvailability` asks
      // for the folder.
      const folder = async () => (await projects.assertGrant(projectId)).hostPath;
      return { settings: deliverySettings, ...(await deliveryAvailability(deliverySources, folder, baseBranch)) };
    });
  }

  updateThreadSettings(threadId: string, patch: DeliverySettingsPatch) {
    return this.#change(threadId, ({ threads }) => threads.setDeliverySettings(threadId, patch));
  }

  renameThread(threadId: string, title: string) {
    return this.#change(threadId, ({ threads }) => threads.rename(threadId, title));
  }

  setThreadStarred(threadId: string, value: boolean) {
    return this.#change(threadId, ({ threads }) => threads.setStarred(threadId, value));
  }

  setThreadPinned(threadId: string, value: boolean) {
    return this.#change(threadId, ({ threads }) => threads.setPinned(threadId, value));
  }

  /**
   * The store of runs makes this change, but listeners are still told by thread id.
   */
  dismissThreadAttention(threadId: string, runId: string) {
    return this.#change(threadId, ({ runs }) => runs.dismissResponseAttention(threadId, runId));
  }

  /** Makes a new thread out of another one's finished turns. */
  forkThread({ sourceThreadId, threadId, title = "" }: ThreadFork) {
    return this.#change(threadId, async ({ attachments, database, threads }) => {
      // Planning comes before any write, so a source that cannot be forked fails with nothing to
      // undo.
      const plan = planThreadFork(database, sourceThreadId);
      // A title that is empty once on one line counts as none given, and the name is then derived
      // from the source thread's title.
      const forkedTitle = onOneLine(title) || forkTitle(threads.get(sourceThreadId).title);
      // Files are copied before the commit, so a stored fork does not point at files still to be
      // written. A failure of the copying itself lies outside the `try` and does not reach
      // `uncopy`.
      await attachments.copy(plan.attachments);
      try {
        commitThreadFork(database, plan, threadId, forkedTitle);
      } catch (error) {
        // What cannot be removed now goes at the next start.
        await attachments.uncopy(plan.attachments).catch(() => {});
        // The caller gets the error of the commit, even when removing the files failed too.
        throw error;
      }
      return { thread: threads.get(threadId), runs: plan.runIds.size };
    });
  }

  /**
   * Uses `#admit` and not `#change`, so this class sends no notification of its own here; `cancel`
   * is passed through to the archive.
   */
  setThreadArchived(threadId: string, value: boolean, cancel?: CancelRun) {
    return this.#admit(({ archive }) => archive.setArchived(threadId, value, cancel));
  }

  #admit<Result>(action: (options: ThreadsFacadeOptions) => Result | Promise<Result>): Promise<Result> {
    return this.#options.admission.admit(() => action(this.#options));
  }

  /** Admits an action and tells of the thread's change after it. */
  #change<Result>(
    threadId: string,
    action: (options: ThreadsFacadeOptions) => Result | Promise<Result>,
  ): Promise<Result> {
    // The action is awaited first, so listeners that read the thread again find the stored change.
    // If it throws, nobody is notified and the error goes to the caller.
    return this.#admit(async (options) => {
      const result = await action(options);
      options.listeners.notifyChanged(threadId);
      return result;
    });
  }
}
