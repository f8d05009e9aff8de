import { QUIT_SUBSYSTEMS_MS } from "#ipc/quit-budget.ts";
import type { Execution } from "./execution.ts";

/** Ends the run side, each step also when one before it failed. Fails with the first failure. */
export async function closeExecution(execution: Execution): Promise<void> {
  if (!execution.stopTaking()) return;
  const { engine, folderRemotes, log, models, runtime, streams, threadRuns, workQueue } = execution;
  const failures: unknown[] = [];
  const attempt = async (what: string, step: () => unknown) => {
    try {
      await step();
    } catch (error) {
      log(`Could not close ${what}.`, error);
      failures.push(error);
    }
  };
  execution.automaticDelivery.close();
  execution.forumTurns.close();
  execution.tarnTurns.close();
  execution.wakeupTimer.close();
  await attempt("the work queue", () => workQueue.close());
  await attempt("the folders' remotes", () => folderRemotes.close());
  // The next start looks at the runs that end from here on.
  execution.alerts.notifier.close();
  const quits = execution.closeMode === "quit";
  const terminalsEnd = attempt("the terminals", () => runtime.terminals.end());
  const runsEnd = attempt("the run coordinator", () => threadRuns.coordinator.close(execution.closeMode));
  await Promise.all([
    terminalsEnd,
    runsEnd,
    // It may wait for the end of a run that Tarn was stopping.
    attempt("the reviews of Tarn", () => execution.tarnScheduler.close()),
    attempt("the asides", () => execution.asides.close()),
    attempt("the commit stages", () => execution.commitStage.close()),
    attempt("the goal checks", () => execution.goalStage.close()),
    attempt("the reviews", () => execution.reviews.close(execution.closeMode)),
    attempt("the projects' images", () => runtime.projectImages.close(QUIT_SUBSYSTEMS_MS)),
    attempt("the sandboxes", () => runtime.sandboxes.close()),
    // What runs in terminals is first told to end, and agents finish what they do to the files of their threads. A run
    // that is only being prepared may wait for Docker itself.
    quits &&
      Promise.all([terminalsEnd, Promise.race([runsEnd, engine.whenIdle()])]).then(() =>
        attempt("the containers", () => runtime.quit({ untilEnded: execution.closesForBackup })),
      ),
  ]);
  await Promise.all([
    attempt("the helper models", () => models.helpers.close()),
    attempt("the tools of threads", () => execution.agentTools.threadMcp.close()),
    attempt("the providers", () => models.providers.registry.close()),
    quits || attempt("Docker's commands", () => runtime.close()),
  ]);
  await attempt("the engine host", () => engine.stop());
  // Last, so that windows see how their runs ended.
  await attempt("the open streams", () => streams.close());
  if (failures.length > 0) throw failures[0];
}
