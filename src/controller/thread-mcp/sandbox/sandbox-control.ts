/*
 * Carries out the sandbox commands of a run and turns their outcome into an answer the agent can
 * act on. An app command looks at a fresh status, leaves alone what needs nothing, claims an
 * attempt for the run, app and source revision, acts, and polls until the app settles. If the app
 * failed, it is set up and started once more before the failure is told with the end of its log.
 * The shared attempts keep a run from repeating a failed start for the same source. Services get
 * the same polling, but no second try and no limit on attempts.
 */
import type { z } from "zod";
import type { EnvironmentStatus } from "#ipc/environment.ts";
import type { Log } from "#lib/log.ts";
import type { sandboxControlBodySchema } from "#lib/mcp/tools/sandbox.ts";
import type { SetupOutcome } from "#sandbox/sandboxes/app-control.ts";
import { APP_NAME } from "#shared/sandbox/unit-names.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { Caller } from "../host/callers.ts";
import { HttpError } from "../host/http-error.ts";
import type { AppControlAttempts } from "./app-control-attempts.ts";
import { endOfLog } from "./sandbox-inspect.ts";
import type { ThreadSandbox } from "./thread-sandbox.ts";

/** How long something that was started is waited for, and in which states. */
type Patience = { ms: number; pollMs: number; pending: readonly string[] };
/**
 * Allows about 45 looks. An unhealthy app is not waited for but counts as failed at once, unlike a
 * service.
 */
const FOR_APPS: Patience = { ms: 90_000, pollMs: 2_000, pending: ["starting"] };
const FOR_SERVICES: Patience = { ms: 60_000, pollMs: 1_000, pending: ["starting", "unhealthy"] };

/** What another setup may help against. */
const FAILED = ["error", "exited", "unhealthy"];

/**
 * The lines limit what is requested from the sandbox, the characters what of it reaches the
 * answer.
 */
const FAILURE_LOG = { lines: 20, characters: 4_000 };
/**
 * Compared with the error of a setup outcome, so it has to match that text exactly. Otherwise an
 * app without setup commands would be reported as one whose setup failed.
 */
const NO_SETUP = "no setup commands are defined for this target";

type Command = z.infer<typeof sandboxControlBodySchema>;
/**
 * Picks one member of the union by its `command`, so that each handler sees just the fields of its
 * own command.
 */
type CommandOf<Name extends Command["command"]> = Extract<Command, { command: Name }>;
/** An app or service in a status; undefined when the status has none of that name. */
type Finder<Unit> = (status: EnvironmentStatus) => Unit | undefined;

/** Lets runs start, stop and set up what their thread's sandbox holds, without doing the same in vain again and again. */
export class SandboxControl {
  readonly #sandbox: ThreadSandbox;
  readonly #log: Log;
  /**
   * Holds claims by run, app and source revision. It comes from outside, and this class never
   * releases a run's claims as a whole.
   */
  readonly #attempts: AppControlAttempts;

  constructor({ sandbox, attempts, log }: { sandbox: ThreadSandbox; attempts: AppControlAttempts; log: Log }) {
    this.#sandbox = sandbox;
    this.#attempts = attempts;
    this.#log = log;
  }

  /** Does what the run asks for. What did not work is told in the answer. The signal ends only the waiting. */
  async run(caller: Caller, body: Command, signal: AbortSignal): Promise<object> {
    // Switching on this constant also narrows `body`, which works only as long as `body` is not
    // reassigned.
    const { command } = body;
    const { threadId } = caller;
    switch (command) {
      case "control_app":
        return this.#controlApp(caller, body, signal);
      case "control_service":
        return this.#controlService(threadId, body, signal);
      // Not awaited: the answer says queued before the setup has ended, and the catch keeps a
      // later failure from becoming an unhandled rejection.
      case "rerun_setup":
        // The sandbox's status tells of a failure.
        this.#sandbox.rerunSetup(threadId).catch((error) => this.#log("A run's setup could not run again.", error));
        return {
          ok: true,
          command,
          queued: true,
          note: "Setup was queued and is running in the background. Check sandbox_inspect for progress.",
        };
      case "setup_target": {
        const { repo, app, include_repo: includeRepo } = body;
        // Either one is enough to name a target, but without both there is nothing to set up.
        if (repo === undefined && app === undefined) throw new HttpError(400, "repo or app is required");
        return { command, ...(await this.#sandbox.setupTarget(threadId, { repo, app, includeRepo })) };
      }
      case "restart_sandbox":
        return { command, ...(await this.#sandbox.restartSandbox(threadId)) };
      case "rebuild_sandbox":
        return {
          ok: true,
          command,
          queued: true,
          operationId: this.#sandbox.rebuildSandbox(threadId).operationId,
          note: "Rebuild queued. Repeated requests join the active operation. Use sandbox_inspect with operation_id for progress and errors; wait for completion before verification. Do not rebuild again merely because a background base build is running.",
        };
    }
  }

  /**
   * The checks come first and cost no attempt. From the claim on, each way out either clears it
   * through `unfailed` or, when the app failed twice, leaves it in place to block the next try.
   */
  async #controlApp(
    { run, threadId }: Caller,
    { command, app, action, reason }: CommandOf<"control_app">,
    signal: AbortSignal,
  ): Promise<object> {
    const sandbox = this.#sandbox;
    const answer = (outcome: object) => ({ command, app, action, ...outcome });
    const find = appNamed(app);
    const undeclared = `apps.yml declares no startable app named ${app}.`;
    // Tested before the name reaches the sandbox. A malformed name throws, whereas a well-formed
    // one that is not declared gets an answer with `ok: false`.
    if (!APP_NAME.test(app)) throw new HttpError(400, undeclared);

    const status = await this.#status(threadId);
    // With no apps file, or an invalid one, the app can't be looked up, but it can still be
    // stopped by its name. The answer is then a plain "stopped".
    if (action === "stop" && (status.state === "none" || status.state === "invalid")) {
      await sandbox.stop(threadId, app);
      return answer(stopped());
    }
    if (status.state !== "ready") return answer({ ok: false, error: whyNone(status, "apps") });
    const found = find(status);
    if (!found) {
      const isIdle = status.idle.includes(app);
      const error = isIdle ? `${app} has no startup command in apps.yml, so there is nothing to start.` : undeclared;
      return answer({ ok: false, error });
    }
    // Reads the status that the stop itself returned. An app that is missing from it counts as
    // stopped.
    if (action === "stop") return answer(stopped(find(await sandbox.stop(threadId, app))));
    // An app that is up gets past this only by a restart for changes: "start" is skipped for
    // either reason, "restart" when it is meant as recovery.
    if (found.status === "up" && (reason !== "changes" || action === "start")) {
      const note = `${app} is healthy. No restart was needed. Continue the task; log errors alone do not require recovery.`;
      return answer({ ok: true, skipped: true, status: "up", note });
    }
    // Holds for a restart for changes as well, since it would cut off the startup under way.
    if (found.status === "starting") {
      const error = `${app} is already starting. Check SandboxPreview; do not restart it while startup is in progress.`;
      return answer({ ok: false, skipped: true, status: "starting", error });
    }
    // If the revision can't be read, a fixed word takes its place. The command still goes ahead,
    // and repeated tries still count as tries for the same source.
    const revision = await sandbox.sourceRevision(threadId, app).catch((error) => {
      this.#log(`Could not tell whether the source of ${app} changed.`, error);
      return "unavailable";
    });
    // Claimed before anything is started, and only after the skips above, so that they don't use
    // up an attempt.
    if (!this.#attempts.claim(run.id, app, revision, found.status === "up"))
      return answer(alreadyTried(app, found.status));
    // Clears the claim as a failure, so that this revision may be started again once the app is
    // down. The last return of this method goes around it on purpose: there the claim must stay.
    const unfailed = (outcome: object) => {
      this.#attempts.hasNotFailed(run.id, app, revision);
      return answer(outcome);
    };

    // Only "start" and "restart" can get here, as "stop" has returned above.
    await sandbox[action](threadId, app);
    const first = await this.#settled(threadId, find, FOR_APPS, signal);
    if (first?.status === "up") return unfailed({ ok: true, status: "up", url: first.containerUrl });
    // Means still starting or stopped, where a setup would not help. An app that vanished from the
    // status is undefined and goes on to the setup like a failed one.
    if (first && !FAILED.includes(first.status)) return unfailed(notUpYet(app, first.status));

    const setup = await this.#setUpAgain(threadId, app);
    // Somebody stopped the app during the setup, so it was not started again and there is nothing
    // to wait for.
    if (setup.wasStopped) return unfailed(notUpYet(app, "stopped"));
    const second = await this.#settled(threadId, find, FOR_APPS, signal);
    if (second?.status === "up") {
      const note = `${app} came up after its setup ran again.`;
      return unfailed({ ok: true, status: "up", url: second.containerUrl, note });
    }
    if (second && !FAILED.includes(second.status)) return unfailed(notUpYet(app, second.status));
    // A setup that worked, or that has no commands, is not worth a word. One that failed with "No
    // disk." adds " (setup also failed: No disk.)" after the app's status.
    const setupNote = setup.ok || setup.error === NO_SETUP ? "" : ` (setup also failed: ${setup.error || "unknown"})`;
    const error = `${app} did not come up after setup + restart: it ${standing(second)}${setupNote}`;
    return answer(await this.#failure(threadId, find, second, error));
  }

  /**
   * Stops the app, runs the setup and starts it again. A setup that throws becomes an outcome with
   * its message, so the caller can mention it, while errors of stopping or starting are passed on.
   */
  async #setUpAgain(threadId: string, app: string): Promise<SetupOutcome> {
    await this.#sandbox.stop(threadId, app);
    const outcome = await this.#sandbox
      .setupTarget(threadId, { app, includeRepo: true })
      .catch((error: Error): SetupOutcome => ({ ok: false, error: error.message || "setup failed" }));
    // Also runs after a failed setup, since the app may come up all the same; only a stop in the
    // meantime prevents it.
    if (!outcome.wasStopped) await this.#sandbox.start(threadId, app);
    return outcome;
  }

  async #controlService(
    threadId: string,
    { command, container, action }: CommandOf<"control_service">,
    signal: AbortSignal,
  ): Promise<object> {
    const answer = (outcome: object) => ({ command, container, action, ...outcome });
    const find = serviceNamed(container);
    const status = await this.#status(threadId);
    if (status.state !== "ready") return answer({ ok: false, error: whyNone(status, "services") });
    const found = find(status);
    if (!found) {
      const error = `apps.yml declares no service named ${container}. Use sandbox_inspect to see the services.`;
      return answer({ ok: false, error });
    }
    // Such a service is declared but not run here, so starting or stopping it is refused with the
    // reason from its note.
    if (found.status === "not-run")
      return answer({ ok: false, error: `${container} is not run by Tarn Local: ${found.note}` });

    // Passed on even when the service is already up; nothing is skipped here as it is for apps.
    const after = await this.#sandbox.controlService(threadId, container, action);
    if (action === "stop") return answer(stopped(find(after)));
    const settled = await this.#settled(threadId, find, FOR_SERVICES, signal);
    if (settled?.status === "up") return answer({ ok: true, status: "up", host: settled.host });
    return answer(await this.#failure(threadId, find, settled, `${container} ${standing(settled)}`));
  }

  /** A start that failed is no reason not to try another. */
  #status(threadId: string, logLines?: number): Promise<EnvironmentStatus> {
    return this.#sandbox.status(threadId, { logLines, afresh: true });
  }

  /**
   * Polls until the unit leaves the pending states, disappears or runs out of time. It returns
   * what it saw last, so a unit that never settled comes back still pending, and undefined means
   * it is gone.
   */
  async #settled<Unit extends { status: string }>(
    threadId: string,
    find: Finder<Unit>,
    { ms, pollMs, pending }: Patience,
    signal: AbortSignal,
  ): Promise<Unit | undefined> {
    // The time limit is made once, and the sleep comes after each look. So there is at least one
    // look, and one more after the time has run out.
    for (const late = timeLimit(ms); ; await sleep(pollMs, signal)) {
      signal.throwIfAborted();
      const unit = find(await this.#status(threadId));
      if (!unit || !pending.includes(unit.status) || late.aborted) return unit;
    }
  }

  /**
   * Looks once more, this time with log lines, to explain a failure. The status told is the one
   * the decision was based on, while exit code, note and log come from the newer look; what is
   * missing becomes "unknown" or null.
   */
  async #failure(
    threadId: string,
    find: Finder<{ exitCode: number | null; note: string | null; log?: string[] | undefined }>,
    settled: { status: string } | undefined,
    error: string,
  ): Promise<object> {
    const last = find(await this.#status(threadId, FAILURE_LOG.lines));
    return {
      ok: false,
      status: settled?.status ?? "unknown",
      exitCode: last?.exitCode ?? null,
      error: last?.note ? `${error} ${last.note}` : error,
      logTail: endOfLog(last?.log, FAILURE_LOG.characters),
    };
  }
}

/**
 * Takes the name first, so that the result can be used on each new status while polling. A sandbox
 * that is no longer ready has no app to find, which ends the wait.
 */
const appNamed = (wanted: string) => (status: EnvironmentStatus) =>
  status.state === "ready" ? status.apps.find(({ name }) => name === wanted) : undefined;

const serviceNamed = (wanted: string) => (status: EnvironmentStatus) =>
  status.state === "ready" ? status.services.find(({ name }) => name === wanted) : undefined;

/**
 * The state "none" gets its own sentence here, while the others bring a message.
 */
function whyNone(status: Exclude<EnvironmentStatus, { state: "ready" }>, kind: "apps" | "services"): string {
  return status.state === "none" ? `This project has no apps.yml, so there are no ${kind} to control.` : status.message;
}

/**
 * The default steps in when the unit was not found. One that is still "up" after the stop gives
 * `ok: false` with that status.
 */
function stopped({ status }: { status: string } = { status: "stopped" }): object {
  return { ok: status === "stopped", status };
}

/** It is on its way, or somebody does not want it to run. */
function notUpYet(app: string, status: string): object {
  // Callers have ruled out "up" and the failed states, so what is not "starting" is told as
  // stopped.
  const error =
    status === "starting"
      ? `${app} is still starting. Wait for it with sandbox_inspect and its wait_seconds; do not restart it meanwhile.`
      : `${app} was stopped while it started. Start it again only when the task needs it.`;
  return { ok: false, status, error };
}

/**
 * Continues a sentence that begins with the name or "it": "is exited.", "is starting after the
 * wait.", or "is not reporting." when the unit was not found.
 */
function standing(unit: { status: string } | undefined): string {
  const status = unit?.status ?? "not reporting";
  return `is ${status}${status === "starting" ? " after the wait" : ""}.`;
}

/**
 * For an app that is up, a repeated restart is harmless and answered with `ok: true`. In other
 * states the run is told to find the cause, because only a changed source or cleared attempts let
 * it try again.
 */
function alreadyTried(app: string, status: string): object {
  if (status === "up") {
    const note = `${app} is healthy and was already restarted for this source revision. Continue the task without another restart.`;
    return { ok: true, skipped: true, status, note };
  }
  const error = `Recovery for ${app} was already attempted for this source revision. Repeated starts/restarts are blocked. Diagnose and fix the cause before retrying, or report verification blocked. Do not repeat browser attempts.`;
  return { ok: false, skipped: true, status, error };
}
