/*
 * Drives a real controller through simulated weeks and collects broken rules in `problems` instead
 * of throwing. `live` advances the clock lap by lap; in each lap it may arm a fault, then lets
 * wake-ups, runs, the person and the scheduler act, and finally checks what must hold. Every deed
 * goes through `#step`, which sorts expected errors from real ones and opens a new controller
 * after a kill. The clock, the accounts and the hanging runs live in this object, so they outlast
 * such a restart. Choices are drawn from one seeded generator, while ids are random.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { setImmediate as otherWork } from "node:timers/promises";
import type { TarnScope } from "#ipc/tarn.ts";
import type { TarnAutonomyCommand } from "#ipc/tarn-autonomy.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { planSchedule, planWakeup } from "#lib/thread-wakeups/plan.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import { TarnScheduler } from "../../src/controller/execution/tarn/tarn-scheduler.ts";
import { TarnTurns } from "../../src/controller/execution/tarn/tarn-turns.ts";
import { ThreadWakeupTimer } from "../../src/controller/execution/wakeup-timer.ts";
import { Controller } from "../../src/controller/facade/controller.ts";
import type { Run } from "../../src/controller/storage/runs/run.ts";
import { selectRuns } from "../../src/controller/storage/runs/run-rows.ts";
import { TarnRefused } from "../../src/controller/storage/tarn/refused.ts";
import type { TarnTurn } from "../../src/controller/storage/tarn/turn-queue.ts";
import type { WorkerActor } from "../../src/controller/storage/tarn/worker-results.ts";
import type { FailingDatabase } from "./failing-database.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * Within this stretch no fault is armed, no model fails and nothing hangs, so work left over from
 * the wild days can come to its end.
 */
const CALM_DAYS = 2;
const ENGINE = "api:openai/gpt-9";

type MonthOptions = {
  folder: string;
  seed: number;
  days: number;
  database: FailingDatabase;
  setClock(now: number): void;
};
/** What a run was for, and what it has cost. */
type Account = { startedAt: number; scopeKey: string; isOwn: boolean; cost: number };

/**
 * Weeks in the life of Tarn in two projects and on the device, by chance alone: a person who writes, pauses, stops,
 * archives and changes their mind, Docker that starts late, a model that is signed out at night, workers that wait or
 * hang, models that fail or spend what they can, a clock that jumps, full disks and kills at any statement. Only the
 * engines are made up. The last days are calm.
 */
export class TarnMonth {
  /** Everything that went wrong, with how often. */
  readonly problems = new Map<string, number>();
  /** What happened, to see that a month was worth its name. */
  readonly events = new Map<string, number>();
  readonly #options: MonthOptions;
  /**
   * Keyed by run id and kept apart from the controller's own bookkeeping, so that `#checkMoney`
   * can hold the controller to independent figures.
   */
  readonly #accounts = new Map<string, Account>();
  /**
   * The empty scope is the device. `#moveIn` appends the two projects, so `slice(1)` gives the
   * projects alone.
   */
  readonly #scopes: TarnScope[] = [{}];
  /**
   * All chances share this one sequence. An added or dropped draw shifts everything that follows
   * it for the same seed.
   */
  readonly #random: () => number;
  #controller!: Controller;
  #turns!: TarnTurns;
  #scheduler!: TarnScheduler;
  #now = Date.parse("2026-01-01T08:00:00Z");
  #isCalm = false;
  /** Runs that come to no end while nobody looks. */
  readonly #hanging = new Set<string>();
  #isGreedy = false;

  constructor(options: MonthOptions) {
    this.#options = options;
    this.#random = randomNumbers(options.seed);
  }

  async live(): Promise<void> {
    const { database, days } = this.#options;
    const end = this.#now + days * DAY;
    // Sets the test's clock before the controller opens, so that it doesn't start at some other
    // time.
    this.#pass(0);
    await this.#open();
    await this.#moveIn();
    while (this.#now < end) {
      // With 30 days, calm begins after day 28. From then on time moves only forward, by half an
      // hour a lap, so calm can't end again.
      this.#isCalm = this.#now > end - CALM_DAYS * DAY;
      this.#pass(this.#isCalm ? 30 * MINUTE : this.#sleep());
      // Greed comes in spells: a lap starts one with a chance of 2 % and an ongoing one lasts on
      // with 90 %, so about ten laps on average. Calm ends it at once.
      this.#isGreedy = !this.#isCalm && (this.#isGreedy ? !this.#chance(0.1) : this.#chance(0.02));
      if (!this.#isCalm && this.#chance(0.06)) database.killIn(this.#below(400));
      if (!this.#isCalm && this.#chance(0.06)) database.failIn(this.#below(400));
      await this.#step(() => this.#wakeUp());
      await this.#step(() => this.#work());
      if (this.#chance(this.#isCalm ? 0.05 : 0.3)) await this.#step(() => this.#person());
      await this.#step(() => this.#scheduler.tick());
      // Has to come before the closing looks: they are there to catch up on what a fault
      // interrupted, and `#check` judges the state they leave.
      database.mend();
      // What failed is made up for by the next looks.
      await this.#step(() => this.#turns.dispatch());
      await this.#step(() => this.#scheduler.tick());
      await this.#step(() => this.#check());
    }
    await this.#controller.close();
  }

  /**
   * Runs one deed so that its failure doesn't end the month. Refusals, kills and full disks are
   * part of the plan; any other error becomes a problem, named by the first four lines of its
   * stack so that repeats add up under one key.
   */
  async #step(action: () => unknown): Promise<void> {
    const { database } = this.#options;
    try {
      await action();
    } catch (error) {
      const isExpected = error instanceof TarnRefused || /killed|disk is full/.test(String(error));
      if (!isExpected)
        this.#problem(
          String((error as Error).stack)
            .split("\n")
            .slice(0, 4)
            .join(" "),
        );
    }
    // Asked even if the action threw nothing, since the code under it may have caught the error of
    // a kill itself.
    if (!database.isKilled) return;
    this.#count("killed");
    database.mend();
    // The old turns and database are closed before the new controller opens the same data. `#open`
    // runs outside the `try`, so a failure to open again ends the month.
    this.#turns.close();
    this.#controller.database.close();
    await this.#open();
  }

  async #open(): Promise<void> {
    const log = (message: string, error: unknown) => {
      // Work of a closed controller may still report that its database is not open. That and the
      // arranged failures are no problems; everything else logged is.
      if (!/killed|disk is full|is not open|model is away/.test(String(error))) this.#problem(`${message} ${error}`);
    };
    this.#controller = await Controller.open(join(this.#options.folder, "data"), { log });
    const controller = this.#controller;
    this.#turns = new TarnTurns({
      controller,
      whyNotNow: async () => this.#whyNotNow(),
      // There is no engine to stop, so marking the run is all that cancelling takes.
      async cancelRun(runId) {
        controller.runs.transition(runId, "cancelled");
      },
      changed() {},
      log,
    });
    this.#scheduler = new TarnScheduler({ controller, turns: this.#turns, log });
    controller.onTarnPosted(() => void this.#turns.dispatch());
    // An engine goes on beside a killed controller, or went down with it.
    for (const run of this.#runs("status = 'running'"))
      if (this.#chance(0.5)) controller.runs.transition(run.id, "error", "The engine is gone.");
  }

  async #moveIn(): Promise<void> {
    const { projects, settings } = this.#controller;
    settings.set("conversation-preferences", { defaultModelSelection: { kind: "model", engineId: ENGINE } });
    for (const ino of [1n, 2n]) {
      const folder = { root: `/code/${ino}`, source: "folder", remoteHost: null } as const;
      this.#scopes.push({ projectId: projects.upsert(folder, { dev: 1n, ino }).id });
    }
    for (const scope of this.#scopes) await this.#controller.enableTarn(scope);
  }

  /** Docker starts late in the morning, and at night the model is signed out. */
  #whyNotNow(): string | null {
    // Hours 0 to 5 give the signed-out model and hour 8 gives Docker; 7:30 and 9:00 give null. The
    // month starts at 8:00, so its first hour waits for Docker.
    const hour = new Date(this.#now).getUTCHours();
    if (this.#isCalm || (hour >= 6 && hour !== 8)) return null;
    return hour === 8 ? "Waits for Docker" : "Waits for the model: You are signed out.";
  }

  /** Looks once for the wake-ups that are due. */
  async #wakeUp(): Promise<void> {
    const timer = new ThreadWakeupTimer({
      controller: this.#controller,
      whyNotNow: async () => this.#whyNotNow(),
      changed() {},
      log() {},
    });
    timer.tick();
    // `whyNotNow` is asynchronous, so what the tick began can't be finished when `tick` returns.
    // This lets waiting work go on before the timer closes.
    await otherWork();
    timer.close();
  }

  /** Lets every live run go on a little. */
  async #work(): Promise<void> {
    // `preparing` is included because a kill can strike between that status and the next. Running
    // runs are selected only afterwards, so one that begins here already goes on in the same lap.
    for (const run of this.#runs("status IN ('queued', 'preparing')")) this.#begin(run);
    if (this.#isCalm) this.#hanging.clear();
    for (const run of this.#runs("status = 'running' AND pending_attention IS NULL"))
      if (!this.#hanging.has(run.id)) await this.#goOn(run);
  }

  #begin({ id, kind, status, threadId }: Run): void {
    const { database, runs, tarnAutonomy, tarnTurns, tarnWorkers } = this.#controller;
    // Leaves the run queued while another one works in its thread; a later lap tries again.
    if (runs.hasWorkingBesides(threadId, id)) return;
    const missing = this.#whyNotNow();
    // The rules of the run's kind decide what a missing model or Docker means: a kind that waits
    // stays as it is, any other ends below with the reason as its error.
    if (missing && RUN_RULES[kind].notReady === "waits") return;
    const turn = tarnTurns.ofRun(id);
    const worker = tarnWorkers.ofThread(threadId);
    const { scopeKey } = (turn ?? worker)!;
    if (status === "queued") runs.transition(id, "preparing");
    if (missing) {
      runs.transition(id, "error", missing);
      return;
    }
    // True for a prompt in a worker's thread that was stopped or is no longer open for review.
    // Such a run is taken as the person's own, so the checks on called-off work and on money pass
    // it by.
    const isOwn = worker !== null && kind === "prompt" && (worker.stopped || worker.reviewState !== "open");
    try {
      tarnAutonomy.assertCanStart({ id, threadId });
    } catch (error) {
      if (!(error instanceof TarnRefused)) throw error;
      this.#count("held");
      runs.transition(id, "error", error.message);
      return;
    }
    // Reached only if `assertCanStart` let the run through, so this tests that decision instead of
    // repeating it.
    if ((worker?.stopped || worker?.reviewState === "dismissed") && !isOwn)
      this.#problem(`What was called off works on: ${kind}.`);
    if (turn && tarnAutonomy.settings(scopeKey).state !== "active") this.#problem("A turn began while Tarn was off.");
    // Must precede the new account, so that the sums hold only earlier work. Manual turns are
    // exempt.
    if (turn?.origin !== "manual" && !isOwn) this.#checkMoney(scopeKey, turn !== null);
    // Here `isOwn` means a turn of Tarn itself, unlike the constant above. The account is stored
    // before the run turns `running`: after a kill between the two, `#goOn` would otherwise find a
    // running run without one.
    this.#accounts.set(id, { startedAt: this.#now, scopeKey, isOwn: turn !== null, cost: 0 });
    runs.transition(id, "running");
    database.sqlite.prepare("UPDATE runs SET engine_dispatch_key = id WHERE id = ?").run(id);
    this.#count(turn ? "turn" : "worker's run");
  }

  async #goOn({ id, kind, threadId }: Run): Promise<void> {
    const { forum, goals, runs, tarnTurns, usage } = this.#controller;
    const turn = tarnTurns.ofRun(id);
    // Each look costs something, below 0.3 for a turn and below 2 for a worker, so a run that goes
    // on for several laps adds up.
    const cost = this.#random() * (turn ? 0.3 : 2);
    const call = { callId: randomUUID(), status: "complete" as const, cost, tokens: { inputTokens: 1 } };
    usage.record(id, { kind: "modelCall", payload: call });
    this.#accounts.get(id)!.cost += cost;
    if (turn) await this.#coordinate(turn);
    else if (kind !== "prompt" && this.#waits(id, threadId)) return;
    // Four in ten looks leave the run running for the next lap, so a run may spend and coordinate
    // several times before it ends.
    if (this.#chance(0.4)) return;
    const fails = !this.#isCalm && this.#chance(this.#isGreedy ? 0.5 : 0.1);
    // A turn without failure replies, except a greedy one, which ends with no reply. Of the
    // failing turns that aren't greedy, about half have replied before they fail.
    const author = { botSlug: COORDINATOR_BOT };
    // It may fail before its reply or after it.
    if (turn && !this.#isGreedy && !(fails && this.#chance(0.5)))
      forum.reply({ topicId: turn.topicId!, body: "Done.", author, sourceRunId: id });
    if (fails) {
      runs.transition(id, "error", "The model is away.");
      return;
    }
    const goal = turn ? null : goals.live(threadId);
    if (goal) {
      // The proof names this run as its checker, and the goal is achieved before the run is
      // `done`. `#visit` looks for just that pair before it accepts the work.
      const [criterion] = goal.criteria;
      const verdict = { status: "proven", evidence: {}, checkedByRunId: id } as const;
      goals.recordVerification({ goalId: goal.id, criterionId: criterion!.id, ...verdict });
      goals.markState(goal.id, "achieved", null);
    }
    runs.transition(id, "done");
  }

  /** A worker may hang, or end its turn until it wakes up. */
  #waits(id: string, threadId: string): boolean {
    const { runs, wakeups } = this.#controller;
    // True tells `#goOn` to leave the run alone. Of the looks outside calm, 6 % make the run hang
    // (0.2 × 0.3) and 14 % end it until a wake-up.
    if (this.#isCalm || !this.#chance(0.2)) return false;
    if (this.#chance(0.3)) {
      this.#hanging.add(id);
      return true;
    }
    const now = new Date();
    const reason = "Look at the build";
    // The wake-up comes after 60 to 20,059 seconds, the schedule every 60 to 659 minutes.
    const [seconds, minutes] = [60 + this.#below(20_000), 60 + this.#below(600)];
    if (this.#chance(0.7))
      wakeups.setWakeup(threadId, id, planWakeup({ action: "set", delaySeconds: seconds, reason }, now));
    else if (wakeups.pending(threadId).length === 0)
      wakeups.createSchedule(threadId, id, planSchedule({ action: "create", everyMinutes: minutes, reason }, now));
    runs.transition(id, "done");
    this.#count("wait");
    return true;
  }

  /** Reviews the workers that it can, and commissions more: a greedy model as many as it gets. */
  async #coordinate({ projectId, runId, scopeKey }: TarnTurn): Promise<void> {
    const { tarnScopes } = this.#controller;
    const actor = { callerRunId: runId! };
    // The list is read once, before anything is commissioned, so new workers are not reviewed in
    // the same look. Each deed has its own catch, and one refusal doesn't keep the others from
    // happening.
    for (const threadId of this.#openWorkers(scopeKey)) {
      if (this.#chance(0.3) && !this.#controller.threads.get(threadId).archivedAt)
        await this.#unlessRefused(() => this.#steer(actor, threadId));
      await this.#unlessRefused(() => this.#review(actor, threadId, this.#chance(0.8) ? "resolve" : "dismiss"));
    }
    // The device's scope has no project of its own, so its workers go to one of the two at random.
    const place = tarnScopes.scopeOf({ scopeKey }).projectId ? projectId : this.#pick(this.#scopes.slice(1)).projectId!;
    for (let wish = this.#isGreedy ? 5 : this.#below(2); wish > 0; wish--)
      await this.#unlessRefused(async () => {
        await this.#controller.startTarnWorkstream({
          ...actor,
          projectId: place,
          threadId: randomUUID(),
          title: "Job",
          prompt: "Do it",
          mode: "implementing",
          engineId: ENGINE,
          requestKey: randomUUID(),
          requestHash: "hash",
          ...(this.#isGreedy && { budgetUsd: this.#pick([1, 20, 1000]) }),
        });
        this.#count("worker");
        const { autonomy, maxInFlight, totalDailySpendCapUsd } = this.#controller.tarnAutonomy.settings(scopeKey);
        const { reservedUsd, totalUsd } = this.#controller.tarnAutonomy.budget(scopeKey);
        // Checked only after an accepted start, because the person may lower the cap below what
        // was promised earlier. The 0.001 allows for rounding: with a cap of 5 and 3 spent, 2
        // reserved pass and 2.01 are reported.
        if (totalUsd + reservedUsd > totalDailySpendCapUsd + 0.001) this.#problem("More was promised than is there.");
        if (autonomy === "autonomous" && this.#controller.tarnAutonomy.inFlight(scopeKey) > maxInFlight)
          this.#problem("More workers than places.");
      });
  }

  async #steer(actor: { callerRunId: string }, threadId: string): Promise<void> {
    const { runs, submitTarnMessage } = this.#controller;
    const expectedLatestRunId = runs.listPrompts(threadId).at(-1)!.id;
    await submitTarnMessage({ ...actor, threadId, expectedLatestRunId, runId: randomUUID(), message: "In red" });
    this.#count("direction");
  }

  #review(actor: WorkerActor, threadId: string, action: "resolve" | "dismiss"): void {
    const { tarnWorkers } = this.#controller;
    // The review names the run that was just read as the latest, so it refers to the state that
    // the reviewer saw. Both the coordinating turn and the person come through here, told apart by
    // `actor`.
    const { latestRunId } = tarnWorkers.read(actor, threadId);
    tarnWorkers.review(actor, { threadId, expectedLatestRunId: latestRunId!, action, reason: "Looked at it." });
    this.#count("review");
  }

  async #person(): Promise<void> {
    const controller = this.#controller;
    const { tarnAutonomy, tarnScopes } = controller;
    const scope = this.#pick(this.#scopes);
    const settings = tarnAutonomy.settings(tarnScopes.key(scope));
    const workers = this.#openWorkers(tarnScopes.key(scope));
    const command = (action: TarnAutonomyCommand["action"]) =>
      controller.tarnAutonomyCommand({ ...scope, action, requestId: randomUUID() });
    // One draw decides: 60 % write, 5 % pause or disable, 15 % resume, 5 % run now, 8 % change
    // settings, and the remaining 7 % do nothing in the scope.
    const deed = this.#random();
    if (deed < 0.6) {
      const message = { ...scope, requestId: randomUUID(), body: "Please" };
      await controller.sendToTarn(message);
      this.#count("message");
      // Repeats the same `requestId`, so the controller also meets a message that it has already
      // had.
      await controller.sendToTarn(message);
    } else if (deed < 0.65) await command(this.#pick(["pause", "pause", "disable"]));
    else if (deed < 0.8) await command("resume");
    else if (deed < 0.85) await command("run_now");
    else if (deed < 0.93)
      await controller.tarnAutonomySet({
        ...scope,
        settings: {
          ...settings,
          autonomy: this.#pick(["guided", "autonomous"]),
          direction: this.#pick(["", "Make it faster"]),
          cadenceCron: this.#pick([null, "0 * * * *", "*/10 * * * *"]),
          dailySpendCapUsd: this.#pick([1, 5]),
          totalDailySpendCapUsd: this.#pick([5, 50]),
        },
      });
    if (workers.length > 0 && this.#chance(0.5)) await this.#visit(this.#pick(workers), scope);
  }

  /** What the person does in a worker's thread. */
  async #visit(threadId: string, scope: TarnScope): Promise<void> {
    const controller = this.#controller;
    const { database, goals, runs, tarn, tarnWorkers, threads } = controller;
    const cancel = async (id: string) => runs.transition(id, "cancelled");
    this.#count("visit");
    // An archived thread is always brought back, whatever is drawn. Otherwise 10 % archive it, 40
    // % ask something, 15 % stop a live run and 35 % try to accept the work.
    const isArchived = threads.get(threadId).archivedAt !== null;
    const deed = this.#random();
    if (isArchived || deed < 0.1) await controller.setThreadArchived(threadId, !isArchived, cancel);
    else if (deed < 0.5)
      database.transaction(() => runs.insert(randomUUID(), threadId, { prompt: "Why?", engineId: ENGINE }));
    else if (deed < 0.65)
      for (const id of runs.liveIds(threadId).slice(0, 1))
        for (const one of [...tarn.runStopped(id), id]) await cancel(one);
    else {
      const newest = runs.listPrompts(threadId).at(-1)!;
      const goal = goals.find(tarnWorkers.ofThread(threadId)!.goalId!);
      // Leaves unless the last prompt is done, the thread is at rest and the goal is achieved.
      // Only then is a refusal wrong, and it must be caught here, because `#step` would let it
      // pass as expected.
      if (newest.status !== "done" || !threads.isAtRest(threadId) || goal?.state !== "achieved") return;
      try {
        this.#review({ scope }, threadId, "resolve");
      } catch (error) {
        if (error instanceof TarnRefused) this.#problem(`Finished work can't be accepted: ${error.message}`);
        else throw error;
      }
    }
  }

  /** What must hold at any time, once Tarn has looked after everything. */
  #check(): void {
    const { database, tarn, tarnAutonomy, tarnScopes } = this.#controller;
    for (const scope of this.#scopes) {
      const { settings, status } = tarnAutonomy.view(scope);
      const { automatic, automaticLimit, human, humanLimit } = status.cycles24h;
      if (automatic > automaticLimit || human > humanLimit) this.#problem("Too many reviews within 24 hours.");
      const isAtWork = this.#controller.tarnTurns.hasRunning(tarnScopes.key(scope));
      // Waiting is fine as long as a reason or a last error explains it. Events that are pending
      // in an active scope with no turn at work and neither of these count as a standstill.
      const isWaiting = settings.state === "active" && status.pendingEvents > 0 && !isAtWork;
      if (isAtWork && settings.state !== "active") this.#problem("A turn goes on although Tarn is paused.");
      if (isWaiting && !status.blockedReason && !tarn.context(scope).lastError)
        this.#problem("Tarn stands still without saying why.");
    }
    // Each query gives a row per breach, with its text as `problem`, and no rows if all is well.
    for (const wrong of [WRONG_ANSWERS, WRONG_NEWS])
      for (const { problem } of database.sqlite.prepare(wrong).all()) this.#problem(problem as string);
  }

  #checkMoney(scopeKey: string, isOwn: boolean): void {
    // Counts by the start of a run, so its whole cost leaves the sum a day after it began.
    // Accounts from after a clock that was set back stay in, as there is no upper bound.
    const recent = [...this.#accounts.values()].filter(
      (account) => account.scopeKey === scopeKey && account.startedAt >= this.#now - DAY,
    );
    const sum = (accounts: Account[]) => accounts.reduce((total, { cost }) => total + cost, 0);
    const { dailySpendCapUsd, totalDailySpendCapUsd } = this.#controller.tarnAutonomy.settings(scopeKey);
    // With an allowance of 5, a turn may begin at 4.99 but not at 5. What it then spends beyond
    // that is no problem here.
    if (isOwn && sum(recent.filter((account) => account.isOwn)) >= dailySpendCapUsd)
      this.#problem("A turn began although Tarn's own allowance was spent.");
    if (sum(recent) >= totalDailySpendCapUsd) this.#problem("Work began although the whole allowance was spent.");
  }

  #runs(condition: string): Run[] {
    // The condition is pasted in behind `AND`, so one with `OR` at its top would need brackets of
    // its own. Runs with a parent are left out.
    return selectRuns(this.#controller.database.sqlite, `parent_run_id IS NULL AND ${condition}`);
  }

  #openWorkers(scopeKey: string): string[] {
    return this.#controller.database.sqlite
      .prepare("SELECT thread_id AS id FROM tarn_workstreams WHERE scope_key = ? AND review_state = 'open'")
      .all(scopeKey)
      .map(({ id }) => id as string);
  }

  async #unlessRefused(action: () => unknown): Promise<void> {
    try {
      await action();
    } catch (error) {
      // Only refusals end here. A kill or a full disk goes on to `#step`, which also cuts short
      // the rest of the deed.
      if (!(error instanceof TarnRefused)) throw error;
      this.#count("refused");
    }
  }

  /** Mostly an hour or so, now and then a weekend; rarely the clock is set back. */
  #sleep(): number {
    const kind = this.#random();
    // The ranges give under two hours in about 90 % of the laps, under eight in 8 % and under two
    // days in 2 %. That averages some 1.7 hours forward, so the rare steps back don't keep `live`
    // from reaching its end.
    if (kind < 0.003) return -this.#below(6 * HOUR);
    return this.#below(kind < 0.9 ? 2 * HOUR : kind < 0.98 ? 8 * HOUR : 2 * DAY);
  }

  #pass(time: number): void {
    // Time changes only here, so the accounts, which use `#now`, and the clock handed to the test
    // stay together.
    this.#now += time;
    this.#options.setClock(this.#now);
  }

  #below(limit: number): number {
    // Whole numbers from 0 up to, but not including, the limit.
    return Math.floor(this.#random() * limit);
  }

  #chance(share: number): boolean {
    return this.#random() < share;
  }

  #pick<Item>(items: readonly Item[]): Item {
    // The list must not be empty: the `!` would hide an undefined item. `#person` therefore looks
    // at the number of workers first.
    return items[this.#below(items.length)]!;
  }

  #problem(text: string): void {
    this.problems.set(text, (this.problems.get(text) ?? 0) + 1);
  }

  #count(event: string): void {
    this.events.set(event, (this.events.get(event) ?? 0) + 1);
  }
}

/** The person's messages that got several answers, or none although nobody works on them and no failure tells of it. */
const WRONG_ANSWERS = `
  WITH carried AS (
    SELECT turn.post_id, turn.id, turn.status, carrier.id AS carrier_id, carrier.status AS carrier_status,
      EXISTS (SELECT 1 FROM forum_posts WHERE source_run_id = carrier.run_id) AS is_answered
    FROM tarn_turns AS turn LEFT JOIN tarn_turn_claims AS claim ON claim.turn_id = turn.id
      LEFT JOIN tarn_cycles AS cycle ON cycle.id = claim.cycle_id
      LEFT JOIN tarn_turns AS carrier ON carrier.id = cycle.turn_id
    WHERE turn.origin = 'human'
  )
  SELECT CASE WHEN sum(is_answered) > 1 THEN 'A message was answered twice.'
    ELSE 'A message was forgotten.' END AS problem
  FROM carried GROUP BY post_id
  HAVING sum(is_answered) > 1 OR NOT max(
    status IN ('pending', 'running') OR ifnull(carrier_status IN ('running', 'answered'), 0)
      OR ifnull(carrier_id = id AND status = 'failed', 0))`;

/** What Tarn was told of its workers although it had been told before, or that was no work of its any more. */
const WRONG_NEWS = `
  SELECT 'The end of a worker was told twice.' AS problem FROM forum_posts
    WHERE author_bot_slug = 'tarnwick' AND source_run_id IS NOT NULL GROUP BY source_run_id HAVING count(*) > 1
  UNION ALL
  SELECT 'Tarn was told of what came after its work.' FROM forum_posts AS post
    JOIN runs ON runs.id = post.source_run_id JOIN tarn_workstreams AS worker ON worker.thread_id = runs.thread_id
    WHERE author_bot_slug = 'tarnwick' AND runs.rowid > (SELECT rowid FROM runs WHERE id = reviewed_run_id)`;

/** Always the same numbers for a seed, from 0 up to 1. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    // `| 0` keeps the state within 32 bits, so the sum wraps around instead of losing precision as
    // it grows.
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` makes the result unsigned. The largest, 4,294,967,295, divided by 2 ** 32 stays just
    // below 1, which keeps the index in `#pick` within its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}
