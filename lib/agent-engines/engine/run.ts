/*
 * Leads one run from its payload to its end: picks a driver, builds the turn with prompt, tools
 * and ways to reach the person, and hands it over. A fresh run first has its history fitted and a
 * manifest recorded, while a resumed one goes straight to the driver. Finishing, stopping, pausing
 * and losing the sandbox all tell the frames first and then abort the same controller, whose
 * signal the driver works under. What was collected for disposal is closed last, within a time
 * limit.
 */
import { resolveVisionCapability } from "#lib/ai-models/vision.ts";
import type { Log } from "#lib/log.ts";
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import { inTime, unlessAborted } from "#shared/waiting.ts";
import type { Environment } from "../account-environment.ts";
import type { RunPayload } from "../run-payload.ts";
import { LEAST_CONTEXT_WINDOW } from "../summary/summarize-in-parts.ts";
import type { StartedAgent } from "./agents/start-agent.ts";
import { Answers } from "./answers.ts";
import { askUserTool } from "./ask-user.ts";
import { callIdOf } from "./call-meta.ts";
import { contextManifest } from "./context-manifest.ts";
import { ControllerChannel } from "./controller-channel.ts";
import type { Driver, StopReason, Turn } from "./driver.ts";
import { driverOf } from "./drivers.ts";
import { fitHistory } from "./fit-history.ts";
import type { Frames, PauseCheckpoint } from "./frames.ts";
import { inputBudget } from "./input-budget.ts";
import { openPlace } from "./place-of-run.ts";
import { promptWithFiles } from "./prompt-files.ts";
import { Questions } from "./questions.ts";
import { RunningWork } from "./running-work.ts";
import { reviveSandbox } from "./sandbox-revival.ts";
import { NO_STEERING, RunSteering } from "./steering.ts";
import type { EngineTool } from "./tool.ts";
import { LongResults } from "./tools/long-results.ts";
import { toolsFor } from "./tools/tools-for.ts";
import { turnStart } from "./turn-start.ts";
import type { Team } from "./workers/team.ts";

/**
 * A token with this prefix answers no question; it asks that the running work go on in the
 * background.
 */
const BACKGROUND_NOW = "background-now:";
/** How long what the run started may take to end. The controller forces it soon after. */
const MAX_ENDING_MS = 4_000;

/** Nobody knows any more which ids the calls before a pause had. */
const EVERY_ID: Turn["callIds"] = { has: () => true, add: () => new Set() };

export type RunOptions = {
  payload: RunPayload;
  frames: Frames;
  environment: Environment;
  log: Log;
  started: StartedAgent;
  /** Settles when tools may change the workspace. */
  workspaceSeen: Promise<void>;
  /** Ends the run's turn and the agent that was started for it. */
  end: AbortController;
};

/** The one run of this process. */
export class Run {
  readonly #options: RunOptions;
  /**
   * Disposes of its entries in the reverse order of their adding. The tools get it too, through
   * the run object.
   */
  readonly #ending = new AsyncDisposableStack();
  readonly #work = new RunningWork();
  readonly #answers: Answers;
  readonly #questions: Questions;
  /**
   * The messages that the driver last passed to `remember`. A pause saves them, so until the first
   * such call it saves none.
   */
  #conversation: unknown[] = [];
  /**
   * Null until the driver is chosen; a stop before that has nothing to wind up.
   */
  #driver: Driver | null = null;
  #team: Team | null = null;

  constructor(options: RunOptions) {
    this.#options = options;
    const { answerPath, suspendOnAsk } = options.payload;
    this.#answers = this.#ending.use(new Answers(answerPath));
    // Questions and steering listen to the same Answers, and each listener picks out its own
    // tokens.
    this.#answers.on((token) => {
      if (token.startsWith(BACKGROUND_NOW)) this.#moveToBackground();
    });
    this.#questions = new Questions({
      answers: this.#answers,
      work: this.#work,
      pause: suspendOnAsk ? (ask) => this.#pause(ask) : null,
    });
  }

  /** Leads the run until its end is told. */
  async lead(): Promise<void> {
    const { payload, frames, end } = this.#options;
    const { signal } = end;
    try {
      const driver = await driverOf(this.#options);
      this.#driver = driver;
      const turn = await this.#turn();
      // A run that goes on after a question has its history already.
      if (payload.input.resume) return frames.end(await driver.lead(turn, signal));
      const contextWindow = payload.modelRow?.contextWindow ?? LEAST_CONTEXT_WINDOW;
      // An agent takes it in one message, or not at all. For other models room is made as they work.
      const longest = runEngineFamily(payload.engineId) === "api" ? Infinity : inputBudget(contextWindow);
      const fitted = await fitHistory(turn.history, { driver, turn, signal, contextWindow, longest });
      const manifest = contextManifest(payload, turn, fitted);
      turn.record({ kind: "contextManifest", writeId: "contextManifest", payload: manifest });
      frames.end(await driver.lead({ ...turn, history: fitted.history }, signal));
    } catch (error) {
      // Whatever a stopped run still does not manage is nobody's concern.
      if (!frames.isEnded) throw error;
    } finally {
      // Also when the agent that was started never got its turn.
      this.#abort("cancelled");
      // The abort above comes first, so that whatever heeds the signal is already ending when its
      // resources are closed.
      await inTime(this.#ending.disposeAsync(), MAX_ENDING_MS, () => {});
    }
  }

  /** Ends the run, or pauses it when it waits for the person. */
  async stop(): Promise<void> {
    // A stop while a question is open becomes a pause if the payload allows one, so that the run
    // can go on later with the answer.
    if (this.#questions.pause()) return;
    await this.#driver?.windUp?.();
    // Ending the frames is what lets lead() drop the error that the abort then causes.
    this.#options.frames.fail("CANCELLED", "Stopped.");
    this.#abort("cancelled");
  }

  /**
   * The way out when the sandbox cannot be revived. reviveSandbox throws right after calling it,
   * and by then the frames have been told the reason.
   */
  #fail(message: string): void {
    this.#options.frames.fail("SANDBOX_LOST", message);
    this.#abort("cancelled");
  }

  /**
   * Builds what the driver works with, in an order that matters: the place opens before the tools
   * and the prompt's files that need it, and advisor and team each wrap a turn that is otherwise
   * complete.
   */
  async #turn(): Promise<Turn> {
    const { payload, frames, environment, log, end, workspaceSeen } = this.#options;
    const { engineId, input, modelRow } = payload;
    const start = turnStart(payload);
    const { runId, resume } = start;
    // After a pause, the person's answer is told as the result of the tool call that asked, before
    // anything else of the resumed run.
    if (resume?.toolResult) {
      const { toolCallId: id, answer: result } = resume.toolResult;
      frames.event({ kind: "tool.result", data: { id, ok: true, result, elapsedMs: 0 } });
    }
    const emit = frames.event.bind(frames);
    if (input.advisorUnavailable && !resume)
      emit({ kind: "advisor.unavailable", data: { ...input.advisorUnavailable, ts: Date.now() } });
    // A model without a row is taken to see images.
    const seesImages = !modelRow || resolveVisionCapability(modelRow.metadata, modelRow.modelId);
    // Without a local channel there is neither revival of the sandbox nor steering.
    const channel = input.localChannel ? new ControllerChannel({ ...input.localChannel, runId }) : null;
    const revive =
      channel && (() => reviveSandbox({ channel, emit, giveUp: (why) => this.#fail(why), signal: end.signal }));
    const place = await openPlace(payload, environment, revive ?? undefined);
    const record: Turn["record"] = (usage) => frames.record(usage, runId);
    const run = { payload, place, environment, channel, work: this.#work, ending: this.#ending, record, log };
    const tools = (await toolsFor(run)).map((tool): EngineTool => {
      // Tools can be offered to the model at once, but a call waits here until the workspace may
      // be changed. If the call is cancelled meanwhile, it throws and the tool never runs.
      const work: EngineTool["run"] = async (input, use) => {
        await unlessAborted(workspaceSeen, use.signal, () => use.signal.throwIfAborted());
        return tool.run(input, use);
      };
      return { ...tool, run: work };
    });
    // They are put into the workspace.
    if (input.attachments || input.earlierFiles) await workspaceSeen;
    let turn: Turn = {
      ...start,
      engineId,
      promptCacheKey: input.promptCacheKey,
      history: input.contextMessages,
      prompt: await promptWithFiles(input, { place, seesImages }),
      tools: this.#canAsk() ? [...tools, askUserTool(this.#questions)] : tools,
      askPerson: this.#canAsk()
        ? (ask, { name: toolName, arguments: args, _meta }, signal) => {
            // The prompt comes last in the spread, so it replaces an argument of the same name.
            const question = { ask, toolName, args: { ...args, prompt: ask.prompt } };
            return this.#questions.ask(question, { id: callIdOf(_meta), signal, emit });
          }
        : null,
      results: new LongResults(run),
      steering: channel
        ? new RunSteering({ answers: this.#answers, channel, supportsImages: seesImages, emit, log })
        : NO_STEERING,
      emit,
      callIds: resume ? EVERY_ID : new Set(),
      log,
      record,
      remember: (messages) => {
        this.#conversation = messages;
      },
    };
    if (input.advisor) {
      const { withAdvisor } = await import("./advisor/advisor.ts");
      turn = withAdvisor(turn, { descriptor: input.advisor, run, signal: end.signal });
    }
    // Only agents know how to lead others.
    if (runEngineFamily(engineId) === "api") return turn;
    const { withTeam } = await import("./workers/with-team.ts");
    const { team, turn: leading } = withTeam(turn, run, end.signal);
    // Kept for #pause, which saves what the team hands over on leaving.
    this.#team = team;
    return leading;
  }

  /**
   * Claude Code has to be given the right to ask, while other families have it unless it is taken
   * away. With neither field set, Claude Code may not ask and the others may.
   */
  #canAsk(): boolean {
    const { engineId, askUser, input } = this.#options.payload;
    return runEngineFamily(engineId) === "claude-code" ? askUser === true : !input.omitAskUser;
  }

  #pause(ask: PauseCheckpoint["ask"]): void {
    // What the team hands over follows the conversation as user messages, so that the saved
    // history includes it.
    const lost = this.#team?.leave().map((content) => ({ role: "user", content })) ?? [];
    this.#options.frames.pause({ ask, priorMessages: [...this.#conversation, ...lost] });
    this.#abort("paused");
  }

  /**
   * Counts just the work that was added with a way to move it. Two such works give "Moved 2 to the
   * background"; with none the label says "Nothing to move to the background".
   */
  #moveToBackground(): void {
    const moved = this.#work.moveToBackground();
    const what = moved > 0 ? `Moved ${moved}` : "Nothing to move";
    this.#options.frames.event({ kind: "status", data: { label: `${what} to the background` } });
  }

  /**
   * A signal keeps its first reason. After a pause, the "cancelled" that lead() sends at its end
   * therefore changes nothing.
   */
  #abort(reason: StopReason): void {
    this.#options.end.abort(reason);
  }
}
