import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { ControllerStatus } from "#ipc/controller-status.ts";
import { controllerStartupFailureSchema, controllerStartupMessageSchema } from "#ipc/controller-status.ts";
import type { OsNotification } from "#ipc/host-messages.ts";
import { hostEventMessage, isHostEventShape, isHostRequestShape } from "#ipc/host-messages.ts";
import { MAIN_QUIT_MS } from "#ipc/quit-budget.ts";
import type { WorkerMessage } from "#ipc/worker-messages.ts";
import { readyMessage, workerReply } from "#ipc/worker-messages.ts";
import type { Log } from "#lib/log.ts";
import type { Child, Port } from "#platform/types.ts";
import { Emitter } from "#shared/emitter.ts";
import type { HostHandler } from "./host-answers.ts";
import { HostAnswers } from "./host-answers.ts";
import { PendingReplies } from "./pending-replies.ts";
import { StartupDeadline } from "./startup-deadline.ts";
import { WorkerRequestError } from "./worker-request-error.ts";

const DEFAULTS = {
  readyTimeoutMs: 20_000,
  migrationTimeoutMs: 300_000,
  readTimeoutMs: 30_000,
  closeTimeoutMs: MAIN_QUIT_MS,
  maxPending: 256,
  /** One delay for each restart that the budget holds. */
  restartDelaysMs: [500, 1_500, 4_000] as readonly number[],
  /** A controller that runs this long after its start renews the budget. */
  stableMs: 30_000,
};

export type WorkerClientOptions = Partial<typeof DEFAULTS> & { spawn(): Child; log: Log };

export type RequestOptions = {
  /** The operation changes state. It may take as long as it needs: a slow write must never be reported as failed. */
  mutation?: boolean;
  timeoutMs?: number;
};

/** One controller process, from its start to its exit. */
type Run = {
  child: Child;
  ready: PromiseWithResolvers<void>;
  deadline: StartupDeadline;
  phase: "starting" | "ready" | "late";
};

/** Main's one link to the controller process: starts it, restarts it when it exits, and carries what passes between them. */
export class WorkerClient {
  readonly #settings: typeof DEFAULTS;
  readonly #spawn: () => Child;
  readonly #log: Log;
  readonly #pending = new PendingReplies();
  readonly #answers = new HostAnswers();
  readonly #statuses: Emitter<[status: ControllerStatus]>;
  #hostEventHandler: ((notification: OsNotification) => void) | null = null;

  #state: ControllerStatus["state"] = "starting";
  /** Why the last start failed, as far as the controller told it. */
  #problem: string | undefined;
  /** No start would change that. */
  #isLasting = false;
  /** Null while no controller process runs. */
  #run: Run | null = null;
  #generation = 0;
  /** Restarts made from the current budget. */
  #attempts = 0;
  /** Never starts anew: a restarted controller sees no id again. */
  #nextId = 0;
  #restartTimer: NodeJS.Timeout | undefined;
  #stableTimer: NodeJS.Timeout | undefined;
  #suspended = false;
  #closed: Promise<void> | null = null;

  constructor({ spawn, log, ...settings }: WorkerClientOptions) {
    this.#settings = { ...DEFAULTS, ...settings };
    this.#spawn = spawn;
    this.#log = log;
    this.#statuses = new Emitter((error) => log("Could not follow the controller's status.", error));
    this.#start();
  }

  get status(): ControllerStatus {
    return {
      state: this.#state,
      generation: this.#generation,
      attempt: this.#attempts,
      canRetry: this.#state === "disconnected" && !this.#run && !this.#suspended && !this.#isLasting,
      ...(this.#problem && { problem: this.#problem }),
    };
  }

  /** Whether the controller could not start, and is not tried again. */
  get isGivenUp(): boolean {
    return this.#state === "disconnected" && !this.#run;
  }

  /** Follows the status; the answer ends it. */
  onStatus(listener: (status: ControllerStatus) => void): () => void {
    return this.#statuses.on(listener);
  }

  onHostEvent(handler: (notification: OsNotification) => void): void {
    this.#hostEventHandler = handler;
  }

  serveMcpCredentials(unlock: HostHandler<"unlockMcpCredential">): void {
    this.#answers.serve("unlockMcpCredential", unlock);
  }

  serveMcpSeal(seal: HostHandler<"sealMcpCredential">): void {
    this.#answers.serve("sealMcpCredential", seal);
  }

  serveInstallationSecrets(
    seal: HostHandler<"sealInstallationSecret">,
    unlock: HostHandler<"unlockInstallationSecret">,
  ): void {
    this.#answers.serve("sealInstallationSecret", seal);
    this.#answers.serve("unlockInstallationSecret", unlock);
  }

  serveApiCredentials(unlock: HostHandler<"unlockApiCredential">): void {
    this.#answers.serve("unlockApiCredential", unlock);
  }

  serveSandboxSecrets(unlock: HostHandler<"unlockSandboxSecrets">): void {
    this.#answers.serve("unlockSandboxSecrets", unlock);
  }

  serveOnePasswordToken(unlock: HostHandler<"unlockOnePasswordToken">): void {
    this.#answers.serve("unlockOnePasswordToken", unlock);
  }

  /** Runs one operation of the controller and gives its result. Every failure of the link is a `WorkerRequestError`. */
  async request(
    operation: ControllerOperation,
    input: unknown,
    { mutation = false, timeoutMs = this.#settings.readTimeoutMs }: RequestOptions = {},
  ): Promise<unknown> {
    const run = this.#run;
    if (!run || !this.#admits(operation, mutation)) {
      throw rejected("The local controller is disconnected. Wait for recovery, then try again.");
    }
    await run.ready.promise;
    if (this.#run !== run) {
      throw rejected(this.#run ? "The local controller restarted. Try again." : "The local controller stopped.");
    }
    if (this.#closed) throw rejected("The local controller is closing.");
    if (this.#pending.size >= this.#settings.maxPending) {
      throw rejected("The local controller is busy. Try again.");
    }
    return this.#ask(run, { type: "operation", operation, input }, mutation ? null : timeoutMs);
  }

  /** Hands a message over with its ports. Nothing answers it. */
  send(message: unknown, ports: Port[]): void {
    if (!this.#run || this.#state !== "connected" || this.#closed) {
      throw rejected("The local controller is disconnected.");
    }
    this.#run.child.post(message, ports);
  }

  /** Leaves the controller stopped when it exits, as maintenance, an update and a quit need it. */
  suspendRecovery(): void {
    this.#suspended = true;
    clearTimeout(this.#stableTimer);
    clearTimeout(this.#restartTimer);
    this.#restartTimer = undefined;
  }

  resumeRecovery(): void {
    if (this.#closed) return;
    this.#suspended = false;
    // The data may have been replaced meanwhile.
    this.#isLasting = false;
    if (this.#run?.phase === "ready") this.#awaitStability();
    if (!this.#run && !this.#restartTimer) this.#scheduleRestart();
  }

  /** Starts the controller again with a new budget, once it is given up. */
  retry(): ControllerStatus {
    if (this.status.canRetry) {
      this.#attempts = 0;
      this.#scheduleRestart();
    }
    return this.status;
  }

  /** Lets the controller close, and ends it when it does not in time. Never fails; there is no way back. */
  close(): Promise<void> {
    this.suspendRecovery();
    this.#closed ??= this.#close();
    return this.#closed;
  }

  async #close(): Promise<void> {
    const run = this.#run;
    if (run) {
      // Its exit fails the request, and so does the limit: any end of it will do.
      await this.#ask(run, { type: "close" }, this.#settings.closeTimeoutMs).catch(() => {});
      if (this.#run === run) this.#kill(run);
    }
    this.#pending.failAll(new WorkerRequestError("The local controller closed.", "unknown"));
  }

  #ask(run: Run, request: WorkerMessage["request"], limitMs: number | null): Promise<unknown> {
    const id = this.#nextId++;
    const reply = this.#pending.wait(id, limitMs);
    try {
      run.child.post({ id, request } satisfies WorkerMessage);
    } catch (error) {
      const unreachable = new WorkerRequestError("Could not reach the local controller.");
      this.#pending.fail(id, error instanceof Error ? error : unreachable);
    }
    return reply;
  }

  /** A change waits for a healthy controller; what only reads may wait for one that restarts. */
  #admits(operation: ControllerOperation, mutation: boolean): boolean {
    if (this.#state === "recovering") return !mutation || operation === "setCloseMode";
    return this.#state !== "disconnected";
  }

  #start(): void {
    let child: Child;
    try {
      child = this.#spawn();
    } catch (error) {
      this.#log("The local controller could not start.", error);
      this.#scheduleRestart();
      return;
    }
    const run: Run = {
      child,
      ready: Promise.withResolvers<void>(),
      deadline: new StartupDeadline(this.#settings, () => this.#giveUp(run)),
      phase: "starting",
    };
    // Often nobody waits for it, and a rejection that nobody hears would end main.
    run.ready.promise.catch(() => {});
    this.#run = run;
    this.#generation += 1;
    child.onMessage((message) => this.#receive(run, message));
    child.onExit(() => this.#exited(run));
    this.#publish(this.#attempts > 0 ? "recovering" : "starting");
  }

  #receive(run: Run, message: unknown): void {
    if (run !== this.#run || run.phase === "late") return;
    if (run.phase === "starting" && this.#followStartup(run, message)) return;
    if (isHostRequestShape(message)) {
      void this.#answerHost(run, message);
    } else if (isHostEventShape(message)) {
      this.#passHostEvent(message);
    } else {
      const reply = workerReply.safeParse(message);
      if (reply.success) this.#pending.settle(reply.data.id, reply.data.reply);
    }
  }

  #followStartup(run: Run, message: unknown): boolean {
    const progress = controllerStartupMessageSchema.safeParse(message);
    if (progress.success) {
      run.deadline.progress(progress.data.startup);
      return true;
    }
    const failure = controllerStartupFailureSchema.safeParse(message);
    if (failure.success) {
      this.#problem = failure.data.startupFailed;
      this.#isLasting = failure.data.isLasting === true;
      return true;
    }
    if (!readyMessage.safeParse(message).success) return false;
    this.#problem = undefined;
    run.phase = "ready";
    run.deadline.clear();
    run.ready.resolve();
    this.#awaitStability();
    this.#publish("connected");
    return true;
  }

  async #answerHost(run: Run, message: unknown): Promise<void> {
    const answer = await this.#answers.answer(message);
    // The controller may have been replaced meanwhile, and the new one did not ask.
    if (!answer || this.#run !== run) return;
    try {
      run.child.post(answer);
    } catch {
      // The controller is ending; it gives up on the answer by itself.
    }
  }

  #passHostEvent(message: unknown): void {
    const event = hostEventMessage.safeParse(message);
    if (!event.success) return;
    try {
      this.#hostEventHandler?.(event.data.hostEvent);
    } catch (error) {
      this.#log("Could not show a notification.", error);
    }
  }

  #giveUp(run: Run): void {
    run.phase = "late";
    run.ready.reject(rejected("The local controller did not start in time."));
    this.#publish("disconnected");
    this.#kill(run);
  }

  #exited(run: Run): void {
    if (run !== this.#run) return;
    this.#run = null;
    run.deadline.clear();
    run.ready.reject(rejected("The local controller stopped."));
    this.#pending.failAll(
      new WorkerRequestError(
        "The local controller stopped. Check the result before trying the action again.",
        "unknown",
      ),
    );
    this.#scheduleRestart();
  }

  #scheduleRestart(): void {
    clearTimeout(this.#stableTimer);
    const delay = this.#settings.restartDelaysMs[this.#attempts];
    if (this.#suspended || this.#isLasting || delay === undefined) {
      this.#publish("disconnected");
      return;
    }
    this.#attempts += 1;
    this.#restartTimer = setTimeout(() => {
      this.#restartTimer = undefined;
      this.#start();
    }, delay).unref();
    this.#publish("recovering");
  }

  #awaitStability(): void {
    clearTimeout(this.#stableTimer);
    this.#stableTimer = setTimeout(() => {
      this.#attempts = 0;
    }, this.#settings.stableMs).unref();
  }

  #kill(run: Run): void {
    try {
      run.child.kill();
    } catch {
      // It ended by itself.
    }
  }

  #publish(state: ControllerStatus["state"]): void {
    this.#state = state;
    this.#statuses.tell(this.status);
  }
}

function rejected(message: string): WorkerRequestError {
  return new WorkerRequestError(message, "rejected");
}
