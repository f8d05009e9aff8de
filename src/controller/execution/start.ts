/*
 * Builds the Execution and sets it going in three steps: it takes up what storage shows as
 * unfinished, subscribes to the controller's events, and then starts what the queries at the
 * bottom find waiting. Asynchronous work is mostly handed to `background.track` and not awaited,
 * so the function returns while recoveries still go on. The work queue is resumed only once the
 * main recoveries have settled. Parts with timers or watchers of their own register a closer
 * beside their start.
 */
import { hasEnded } from "#shared/product/run-status.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import type { Controller } from "../facade/controller.ts";
import type { Database } from "../storage/database.ts";
import { IS_LIVE } from "../storage/runs/run-kinds.ts";
import { removeAbandonedScratch } from "../workspace/git/git-scratch.ts";
import { sendForumPostAlerts } from "./alerts/forum-alerts.ts";
import { closeExecution } from "./close.ts";
import { Execution } from "./execution.ts";
import type { ExecutionOptions } from "./options.ts";
import { keepPricesFresh } from "./price-refresh.ts";
import { startStarter } from "./sandboxes/start-starter.ts";

const IDLE_SWEEP_MS = 60_000;
/** By then it is known which models answer. */
const WAKEUP_START_GRACE_MS = 10_000;

/** Builds the run side, takes up what the last controller left, and registers its end with the controller. */
export function startExecution(controller: Controller, options: ExecutionOptions): Execution {
  const execution = new Execution(controller, options);
  const { fetchPriceCatalog, idleSweepMs = IDLE_SWEEP_MS, warmSandboxTiers = true } = options;
  const { activity, background, folderRemotes, log, runtime, workQueue } = execution;
  const { coordinator, steering } = execution.threadRuns;
  const { database, runs } = controller;
  // First, so that a start that fails on its way leaves no engine without an end.
  controller.registerCloser("execution", () => closeExecution(execution));
  // Before anything is taken up, so that it hears of what comes of that.
  execution.alerts.notifier.start();
  background.track(removeAbandonedScratch());
  // A run that storage does not find is judged by the status "running".
  background.track(execution.models.sessions.removeLeft((runId) => hasEnded(runs.find(runId)?.status ?? "running")));
  execution.agentTools.threadMcp.start();

  // A failure here is only logged, so the recoveries below still get their turn.
  try {
    runs.endOrphanedWorkers();
  } catch (error) {
    log("Could not end worker runs left from the last session.", error);
  }
  coordinator.recover();
  execution.cutOffRuns.recover();
  // The query and the calls run at once, so the list of threads is fixed before the recoveries
  // below begin.
  const recoveries: Promise<unknown>[] = archivedThreadsAtWork(database).map((threadId) =>
    // Its runs were being stopped, or a prompt waits there again.
    controller.setThreadArchived(threadId, true, (runId) => execution.cancelRun(runId)),
  );
  recoveries.push(
    execution.asides.recover(),
    execution.commitStage.recover(),
    execution.goalStage.recover(),
    execution.reviews.recover(),
    execution.delivery.recover(),
  );
  for (const recovery of recoveries) background.track(recovery);
  // `allSettled` does not reject, so a recovery that fails cannot keep the queue from resuming,
  // while one that never settles would. Automatic delivery comes after that, when the queue runs
  // again.
  const recovered = Promise.allSettled(recoveries).then(() => workQueue.resume());
  background.track(recovered.then(() => execution.automaticDelivery.recover()));
  controller.registerCloser("pr-watcher", () => execution.github.watcher.close());
  execution.github.watcher.start();

  // Not among the background work, which a backup waits for: a quit may cut this off.
  execution.models.helpers
    .recover()
    .catch((error) => log("Could not make up for what small models had no time for.", error));
  execution.alerts.notifier.recover();

  background.track(runtime.reconcile());
  // Zero or a negative number turns the sweep off.
  if (idleSweepMs > 0) putIdleToSleep(execution, idleSweepMs);
  if (warmSandboxTiers) {
    const { projectImages } = runtime;
    background.track(projectImages.start((projectId) => folderRemotes.fetch(projectId)));
    controller.onProjectGranted((projectId) => background.track(projectImages.projectGranted(projectId)));
    controller.onProjectRemoved(() => {
      background.track(projectImages.followProjects());
      background.track(runtime.projectRemoved());
    });
  }

  controller.onBeforeFirstCopy((thread) => folderRemotes.beforeCopy(thread));
  controller.onThreadChanged((threadId) => activity.change(threadId));
  // Hears only of runs accepted from here on; those stored earlier get their kick near the end of
  // this function.
  controller.onRunAccepted((threadId) => {
    activity.change(threadId);
    coordinator.kick(threadId);
    background.track(steering.signalWaiting(threadId));
  });
  controller.onForumStored((post) => {
    sendForumPostAlerts(post, { database, alerts: execution.alerts.sender });
    activity.publish({ kind: "change" });
  });
  controller.onForumPosted((topicId, summons) => background.track(execution.forumTurns.posted(topicId, summons)));
  // The listener above is in place by now, so posts made while this recovery runs are heard too.
  background.track(execution.forumTurns.recover());
  controller.onTarnPosted(() => background.track(execution.tarnTurns.dispatch()));
  execution.tarnScheduler.start();
  execution.wakeupTimer.start(WAKEUP_START_GRACE_MS);
  recoverArtifactRevisions(execution);
  // Both lists come straight from storage, so it does not matter how the last session ended.
  for (const threadId of threadsWithWaitingRuns(database)) coordinator.kick(threadId);
  for (const threadId of startersWithoutCopy(database)) startStarter(execution, threadId);
  if (fetchPriceCatalog) keepPricesFresh(controller, fetchPriceCatalog);
  return execution;
}

function recoverArtifactRevisions({ controller, log }: Execution): void {
  try {
    // Runs synchronously; a throw is logged and the rest of the start goes on.
    const count = controller.artifactFeedback.recoverPending();
    if (count > 0) log(`Delivered ${count} artifact revision request(s) left from the last session.`);
  } catch (error) {
    log("Could not take up the artifact revisions that were asked for in the last session.", error);
  }
}

/** Looks now and then for sandboxes that nobody uses. */
function putIdleToSleep(execution: Execution, everyMs: number): void {
  const { background, controller, runtime } = execution;
  let isSweeping = false;
  const sweep = () => {
    // Restarted before the check, so that a skipped look does not end the series. With 60 s
    // between looks, a tidy-up that begins at 60 s and takes 150 s makes the looks at 120 s and
    // 180 s pass, and the one at 240 s tidies again.
    pause.restart();
    if (isSweeping || execution.closed) return;
    isSweeping = true;
    background.track(
      runtime.tidy().finally(() => {
        // In `finally`, because a failed tidy-up would otherwise block all later ones.
        isSweeping = false;
      }),
    );
  };
  // `sweep` refers to `pause` above its declaration, which works because it first runs when the
  // time is up.
  const pause = new TimeLimit(everyMs, sweep, () => runtime.sandboxes.machineWoke()).unref();
  controller.registerCloser("idle-sweep", () => pause.stop());
}

function archivedThreadsAtWork({ sqlite }: Database): string[] {
  return sqlite
    .prepare(
      `SELECT id FROM threads
       WHERE archived_at IS NOT NULL AND id IN (SELECT thread_id FROM runs WHERE ${IS_LIVE})`,
    )
    .all()
    .map(({ id }) => id as string);
}

function threadsWithWaitingRuns({ sqlite }: Database): string[] {
  // DISTINCT, so that a thread with three waiting runs is kicked once. Runs that have a parent or
  // already carry a dispatch key are left out.
  return sqlite
    .prepare(
      `SELECT DISTINCT thread_id AS id FROM runs
       WHERE status IN ('queued', 'preparing') AND engine_dispatch_key IS NULL AND parent_run_id IS NULL`,
    )
    .all()
    .map(({ id }) => id as string);
}

/** Threads made ahead of their first prompt, the only ones without a run, whose sandbox was never started to the end. */
function startersWithoutCopy({ sqlite }: Database): string[] {
  // A workspace in any status but 'prepared' counts as unfinished, so its thread is found again at
  // the next start. A single run, even an ended one, rules the thread out.
  return sqlite
    .prepare(
      `SELECT threads.id FROM threads JOIN projects ON projects.id = threads.project_id
       WHERE threads.archived_at IS NULL AND threads.place = 'sandbox' AND projects.removed_at IS NULL
         AND NOT EXISTS (SELECT 1 FROM runs WHERE thread_id = threads.id)
         AND NOT EXISTS (SELECT 1 FROM workspaces WHERE thread_id = threads.id AND status = 'prepared')`,
    )
    .all()
    .map(({ id }) => id as string);
}
