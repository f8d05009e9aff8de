/*
 * Has a model judge each criterion of a goal after a turn, and stores the verdicts with their
 * evidence. `verify` starts the judgements, which share one prepared place to look and one abort
 * signal. For each, `#ask` inserts a stage run under the turn, drives it and returns the answer,
 * while `#verify` parses and records that answer and ends the run. The folder's state is read
 * before the first verifier starts and again after the last; if the two differ or can't be read,
 * `#distrust` turns proven criteria into unproven ones.
 */
import { randomUUID } from "node:crypto";
import { GOAL_VERIFIER_SYSTEM_PROMPT, goalVerifierPrompt } from "#lib/agent-runs/goal-verify-stage/verifier-prompt.ts";
import type { ApiRun } from "#lib/agent-runs/payload/preparation.ts";
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import { cutText } from "#shared/cut-text.ts";
import { providerOfEngine, runEngineFamily } from "#shared/engines/engine-id.ts";
import { parseGoalVerification } from "#shared/goals/verdict.ts";
import { mapConcurrent } from "#shared/map-concurrent.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { Criterion, Evidence } from "../../storage/goals/goal.ts";
import type { LocalGoals } from "../../storage/goals/goals.ts";
import type { ThreadPlaces } from "../../workspace/folders/places.ts";
import { toldBy } from "../coordinator/run-events.ts";
import type { RunTarget } from "../coordinator/services.ts";
import { localAppsPrompt } from "../preparation/apps-prompt.ts";
import { stoppedEnd } from "../review/live-review.ts";
import { engineOfRun } from "../review/reviewer-engine.ts";
import type { EngineServices, ModelServices } from "../services.ts";
import type { StageEngine } from "../stage-engine.ts";
import type { GoalCheck } from "./goal-check.ts";
import type { GoalWork } from "./goal-work.ts";

export const GOAL_VERIFIER_BOT_SLUG = "goal_verifier";

/**
 * The limit for `mapConcurrent` in `verify`: of five criteria, two are judged while three wait.
 */
const AT_ONCE = 2;
/**
 * Thirty minutes for each verifier, unless the options set `timeoutMs`.
 */
const TIMEOUT_MS = 30 * 60_000;
/**
 * Shortens the criterion only in the prompt stored with the run; the model gets it through
 * `goalVerifierPrompt`, uncut here.
 */
const MAX_CRITERION = 80;
const MAX_ANSWER = 4_000;
const MAX_MESSAGE = 2_000;
const FOLDER_CHANGED =
  "The folder's files changed while this criterion was being checked (by the check's own commands, or by someone working in the folder at the same time), so its proof is not trusted. A goal check only reads the folder; run it again once the folder is settled.";

/** Where all verifiers of a check look. */
type Ground = { target: RunTarget; endpoint?: string; apps: AppsReport | null };

export type GoalVerifiersOptions = Pick<EngineServices, "activity" | "appsOf" | "database" | "log" | "runs"> & {
  goals: Pick<LocalGoals, "live" | "recordVerification">;
  stages: StageEngine;
  gate: ModelServices["gate"];
  /** Unlocks the key of a model that the person pays for. */
  apiRun(engineId: string): Promise<ApiRun>;
  places: Pick<ThreadPlaces, "current" | "target">;
  /** Fails while the engine's program is missing. */
  assertEngine(): void;
  work: Pick<GoalWork, "folder">;
  timeoutMs?: number | undefined;
};

/**
 * Lets the catch in `#verify` tell a timeout from other failures and end the run with
 * `STAGE_TIMEOUT`.
 */
class TimedOut extends Error {}

/** Has each criterion of a goal judged by a model of its own, in a run that the thread shows. */
export class GoalVerifiers {
  readonly #options: GoalVerifiersOptions;

  constructor(options: GoalVerifiersOptions) {
    this.#options = options;
  }

  /** Judges the criteria, and keeps what is found with them. A goal of research is judged by its `report`. */
  async verify(check: GoalCheck, report?: string): Promise<void> {
    const { log, work } = this.#options;
    const { goal, stop } = check;
    // Has to be read before any verifier runs, or a change made by the first one would already be
    // part of the state compared against.
    const before = await work.folder(goal.threadId);
    let ground: Promise<Ground> | undefined;
    // Keeps the promise and not its result, so two verifiers that start together share one
    // preparation. A rejection is shared too: each verifier that asks then fails with the same
    // error. Nothing is prepared if no verifier gets that far.
    const prepared = () => {
      ground ??= this.#prepare(goal.threadId);
      return ground;
    };
    await mapConcurrent(goal.criteria, AT_ONCE, async (criterion) => {
      // Once the check is stopped, criteria that still wait get no run at all.
      if (!stop.signal.aborted) await this.#verify(check, criterion, { prepared, report });
    });
    if (stop.signal.aborted) return;
    const after = await work.folder(goal.threadId);
    // Without a folder of the person's own both states are null, which counts as unchanged. Two
    // unreadable states are both undefined and equal as well, so `before` is tested by itself: not
    // knowing must not pass for no change.
    if (before !== undefined && before === after) return;
    log(
      before === undefined || after === undefined
        ? `Could not read the folder around goal ${goal.id}'s check; what it proved is not trusted.`
        : `The folder changed during goal ${goal.id}'s check; what it proved is not trusted.`,
    );
    this.#distrust(check);
  }

  async #prepare(threadId: string): Promise<Ground> {
    const { appsOf, assertEngine, places } = this.#options;
    const place = await places.current(threadId);
    if (!place) throw new Error("The thread has no workspace copy to check.");
    assertEngine();
    const ground = await places.target(place);
    return { ...ground, apps: await appsOf(threadId) };
  }

  /** Never fails: whatever happens, the verifier's run has ended then, for the thread waits for it. */
  async #verify(
    check: GoalCheck,
    criterion: Criterion,
    how: { prepared(): Promise<Ground>; report: string | undefined },
  ): Promise<void> {
    const { activity, log, runs, stages } = this.#options;
    const { goal, stop, verifierIds } = check;
    const { signal } = stop;
    const id = randomUUID();
    // Registered before the run is inserted and taken out in `finally`, so the set holds the id
    // for as long as the run can be going.
    verifierIds.add(id);
    try {
      const { answer, terminal } = await this.#ask(id, check, criterion, how);
      const { strategy, verdict } = parseGoalVerification(answer);
      const evidence = { verdict, strategy, text: cutText(answer.trim(), MAX_ANSWER), stageRunId: id };
      // An "unknown" verdict is stored with its text but passes null as the status, which leaves
      // the criterion's status alone. The record comes before `finish`, so the evidence is there
      // by the time the run shows as done.
      this.#record(check, criterion, verdict === "unknown" ? null : verdict, evidence);
      await stages.finish(id, "done", terminal);
    } catch (error) {
      // Asks the signal and not the error: whatever was thrown after a stop is told as the stop,
      // and no evidence is written for the criterion.
      if (signal.aborted) {
        const { status, event } = stoppedEnd(signal);
        await stages.finish(id, status, event);
      } else {
        log(`The goal verifier for criterion ${criterion.ordinal} failed; its status is unchanged.`, error);
        const message = cutText(sentenceOf(error, "The goal verifier failed."), MAX_MESSAGE);
        // `#ask` can throw before it inserts the run, as when the turn's model is unknown. The
        // evidence then points to no run.
        const stageRunId = runs.find(id) ? id : null;
        this.#record(check, criterion, null, { verdict: "unknown", error: message, stageRunId });
        const code = error instanceof TimedOut ? "STAGE_TIMEOUT" : "GOAL_VERIFIER_FAILED";
        await stages.finish(id, "error", { code, message });
      }
    } finally {
      verifierIds.delete(id);
      activity.change(goal.threadId, id);
    }
  }

  async #ask(
    id: string,
    { goal, stop, turn }: GoalCheck,
    criterion: Criterion,
    { prepared, report }: { prepared(): Promise<Ground>; report: string | undefined },
  ) {
    const { activity, apiRun, database, gate, runs, stages, timeoutMs = TIMEOUT_MS } = this.#options;
    const { signal } = stop;
    const { threadId } = goal;
    // The verifier runs on the engine of the turn it checks, and the same engine's fields are
    // stored with its run.
    const engine = engineOfRun(database, turn.id);
    if (!engine) throw new Error("The turn's model is not known, so its goal cannot be checked.");
    const { engineId } = engine;
    const run = runs.insertStage({
      id,
      threadId,
      parentRunId: turn.id,
      botSlug: GOAL_VERIFIER_BOT_SLUG,
      prompt: `Verify goal criterion ${criterion.ordinal}: ${cutText(criterion.text, MAX_CRITERION)}`,
      ...engine,
      status: "preparing",
    });
    activity.change(threadId, id);
    const { terminal, text, timedOut } = await stages.drive(run, {
      signal,
      timeoutMs,
      prepare: async () => {
        await stages.publish(id, { kind: "status", data: { label: `verifying criterion ${criterion.ordinal}` } });
        // The gate comes before `prepared()`, so a model that isn't ready fails its criterion
        // without the shared preparation being started for it.
        const ready = await gate(engineId);
        if (!ready.ok) throw new Error(ready.message);
        const { apps, endpoint, target } = await prepared();
        // Engines of the "api" family get no shell here, and so the browser commands aren't
        // offered to them in the apps prompt either.
        const hasShell = runEngineFamily(engineId) !== "api";
        const browser = hasShell ? ["BrowserScreenshot", "BrowserCapture"] : [];
        const { instructions, state } = localAppsPrompt(apps, browser, null, { hasShell });
        // Empty instructions or state drop out of the prompt instead of leaving blank paragraphs.
        // `apiRun`, which unlocks a key, is called only for engines whose provider is "api".
        const payload = stages.payload(run, {
          engineId,
          target,
          gate: ready,
          apps,
          input: {
            prompt: [goalVerifierPrompt(criterion, goal, report), instructions, state].filter(Boolean).join("\n\n"),
            systemPrompt: GOAL_VERIFIER_SYSTEM_PROMPT,
            // The person's own folder is only read.
            ...(target.place === "directory" ? { mode: "asking", toolSurface: "verify" } : { mode: "implementing" }),
            autoApprove: true,
          },
          ...(providerOfEngine(engineId) === "api" && { apiModel: await apiRun(engineId) }),
        });
        return { payload, gate: ready, dockerHost: endpoint };
      },
    });
    // Comes before the look at the terminal event, since a run that timed out would otherwise be
    // reported as one that merely stopped early.
    if (timedOut) throw new TimedOut("The goal verifier timed out.");
    // Whoever stops one verifier stops the check.
    if (terminal?.kind === "error" && terminal.data.code === "CANCELLED") stop.abort();
    // Throws after the abort just above as well as after one from elsewhere, which leads `#verify`
    // into its branch for stopped checks.
    signal.throwIfAborted();
    const { message, status } = (terminal && toldBy(terminal)) ?? {};
    // Both the event's kind and the status told by it must be "done"; half an answer must not be
    // parsed for a verdict.
    if (terminal?.kind !== "done" || status !== "done")
      throw new Error(message || "The goal verifier stopped before it finished.");
    // An empty final message falls back to the text that `drive` returned.
    return { answer: terminal.data.result.finalMessage || text, terminal };
  }

  #distrust(check: GoalCheck): void {
    const { goals } = this.#options;
    const { id, threadId } = check.goal;
    // Read anew because `check.goal` dates from before the verdicts were recorded. The comparison
    // of ids leaves the goal alone if another one has become the thread's live goal meanwhile.
    const live = goals.live(threadId);
    for (const criterion of live?.id === id ? live.criteria : []) {
      // Only proofs are taken back: a criterion found unproven stays as it is, with its evidence.
      if (criterion.status !== "proven") continue;
      const found = criterion.evidence?.["text"];
      this.#record(check, criterion, "not_proven", {
        ...criterion.evidence,
        verdict: "not_proven",
        // The person and the agent read the text, so it begins with why the rest proves nothing.
        ...(typeof found === "string" && { text: `${FOLDER_CHANGED}\n\n${found}` }),
        error: FOLDER_CHANGED,
        folderChanged: true,
      });
    }
  }

  #record(
    { goal, turn }: GoalCheck,
    { id: criterionId, ordinal }: Criterion,
    status: Criterion["status"] | null,
    evidence: Evidence,
  ): void {
    const { goals, log } = this.#options;
    // A failure to store is only logged, so `#verify` still goes on to end its run and `#distrust`
    // to the next criterion.
    try {
      goals.recordVerification({ goalId: goal.id, criterionId, status, evidence, checkedByRunId: turn.id });
    } catch (error) {
      log(`Could not record the goal check for criterion ${ordinal}.`, error);
    }
  }
}
