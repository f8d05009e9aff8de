import { Slots } from "#shared/slots.ts";
import { unlessAborted } from "#shared/waiting.ts";
import type { WorkerControl, WorkerControlReceipt } from "#shared/worker-management/worker-controls.ts";
import type { AgentDefinitionEntry } from "../../run-payload.ts";
import type { Turn } from "../driver.ts";
import type { ToolOutcome, ToolUse } from "../tool.ts";
import { LongResults } from "../tools/long-results.ts";
import { TaskCall } from "./task-call.ts";
import type { TeamRun } from "./team-run.ts";
import { TeamSteering } from "./team-steering.ts";
import { type TeamSlots, Worker, type WorkerTask } from "./worker.ts";
import { WorkerControls } from "./worker-controls.ts";
import { chooseWorkerModel, implementersAtOnce, type WorkerMode } from "./worker-model.ts";

/** Each is a program of its own, on a machine that builds and tests as well. */
const MOST_EXPLORERS = 6;

/** What leads are used to call a sub-agent without a definition. */
const ORDINARY = ["explore", "implement", "general-purpose"];

/** What the lead wants of one sub-agent. */
export type Brief = {
  /** The worker's. */
  id: string;
  description: string;
  prompt: string;
  agent: string | undefined;
  model: string | undefined;
};

export type TaskRequest = {
  mode: WorkerMode;
  background: boolean;
  description: string;
  briefs: Brief[];
  /** As the lead wrote them. */
  args: Record<string, unknown>;
};

/** The sub-agents of a run. */
export class Team {
  readonly steering: TeamSteering;
  readonly #run: TeamRun;
  readonly #slots: TeamSlots;
  readonly #workers = new Map<string, Worker>();
  readonly #calls = new Set<TaskCall>();
  /** Those that the lead did not wait for, until it is given their report. */
  readonly #unreported = new Set<TaskCall>();
  readonly #controls: WorkerControls | null;
  #jobCount = 0;

  constructor(run: TeamRun, person: Turn["steering"]) {
    const { channel, signal, log } = run;
    this.#run = run;
    this.#slots = {
      explore: new Slots(MOST_EXPLORERS),
      implement: new Slots(implementersAtOnce(run.payload.input)),
      writers: new Slots(1),
      integrations: new Slots(1),
    };
    this.steering = new TeamSteering({
      person,
      expectsReports: () => !signal.aborted && this.#unreported.size > 0,
      onWaiting: (isWaiting) => this.#tellWaiting(isWaiting),
    });
    signal.addEventListener("abort", () => this.steering.end());
    const isNeeded = () => this.#calls.size > 0;
    const apply = (control: WorkerControl) => this.#apply(control);
    this.#controls = channel && new WorkerControls({ channel, signal, log, isNeeded, apply });
  }

  /** Starts the sub-agents of a call, and gives their reports unless the lead goes on before. */
  async start(request: TaskRequest, use: ToolUse): Promise<ToolOutcome> {
    const tasks = request.briefs.map((brief) => this.#taskOf(request, brief, use.id));
    const workers = tasks.map((task) => new Worker(task, this.#run, this.#slots));
    for (const worker of workers) this.#workers.set(worker.task.id, worker);
    const call = new TaskCall({
      ...request,
      id: use.id,
      workers,
      emit: this.#run.emit,
      shorten: (text) => new LongResults(this.#run).shorten(text),
    });
    this.#calls.add(call);
    void call.ended.then(() => this.#calls.delete(call));
    void this.#controls?.follow();

    const moved = Promise.withResolvers<null>();
    this.#run.work.add(call.ended, request.background ? undefined : () => moved.resolve(null));
    if (request.background) return this.#goOnWithout(call);
    // A message of the person that may not wait stops the lead's waiting, and not the work.
    const report = await unlessAborted(Promise.race([call.ended, moved.promise]), use.signal, () => null);
    if (!report) return this.#goOnWithout(call);
    return { ok: report.ok, content: [{ type: "text", text: report.text }] };
  }

  /** Gives a running sub-agent a message of the lead. */
  send(id: string, text: string): void {
    this.#living(id).send({ id: crypto.randomUUID(), author: "lead", text });
  }

  stop(id: string): void {
    this.#living(id).stop("The lead agent stopped this sub-agent.");
  }

  /**
   * The process ends while the run goes on later: what the sub-agents were doing is lost, which this tells at once.
   * Gives what the lead has to know of that.
   */
  leave(): string[] {
    return [...this.#calls].map((call) => call.leave());
  }

  #taskOf({ mode, background }: TaskRequest, { agent, model: asked, ...brief }: Brief, callId: string): WorkerTask {
    const { payload } = this.#run;
    const definition = agent ? this.#agentNamed(agent) : undefined;
    const model = chooseWorkerModel(payload, { mode, asked, usual: definition?.model });
    return { ...brief, callId, mode, model, definition, isBackground: background };
  }

  #agentNamed(agent: string): AgentDefinitionEntry | undefined {
    const definitions = this.#run.payload.input.agentDefinitions ?? [];
    const name = agent.toLowerCase();
    const definition = definitions.find((known) => known.name.toLowerCase() === name);
    if (definition || ORDINARY.includes(name)) return definition;
    const known = definitions.map((one) => one.name).join(", ");
    throw new Error(`There is no agent ${agent}. ${known ? `There are: ${known}.` : "Leave subagent_type out."}`);
  }

  #goOnWithout(call: TaskCall): ToolOutcome {
    const jobId = `bg-${++this.#jobCount}`;
    this.#unreported.add(call);
    void call.ended.then(({ ok, text }) => {
      this.#unreported.delete(call);
      this.steering.add(`[Background Task ${jobId} has ${ok ? "ended" : "failed"}]\n\n${text}`);
    });
    return call.goOnInBackground(jobId);
  }

  #living(id: string): Worker {
    const worker = this.#workers.get(id);
    if (!worker) throw new Error(`There is no sub-agent ${id}.`);
    if (worker.hasEnded) throw new Error(`The sub-agent ${id} has ended.`);
    if (worker.isStopping) throw new Error(`The sub-agent ${id} is being stopped.`);
    return worker;
  }

  #tellWaiting(isWaiting: boolean): void {
    const workers = isWaiting ? [...this.#unreported].flatMap((call) => call.workers) : [];
    const waitingOn = workers.filter(({ hasEnded }) => !hasEnded).map(({ task }) => task.id);
    this.#run.emit({ kind: "workers.waiting", data: { waitingOn } });
  }

  /** Does what the person wants of a worker. */
  #apply(control: WorkerControl): WorkerControlReceipt {
    const { id, workerId, action } = control;
    const answer = { id, workerId, action, updatedAt: Date.now() };
    let receipt: WorkerControlReceipt;
    try {
      receipt = { ...answer, status: steer(this.#living(workerId), control) };
    } catch (error) {
      receipt = { ...answer, status: "rejected", error: error instanceof Error ? error.message : String(error) };
    }
    this.#run.emit({ kind: "worker.control", data: receipt });
    return receipt;
  }
}

function steer(worker: Worker, control: WorkerControl): WorkerControlReceipt["status"] {
  const { id, action, message: text, authorId, checkpoint } = control;
  if (text) worker.send({ id, author: "human", authorId, text, ...(checkpoint && { checkpoint }) });
  switch (action) {
    case "message":
      return "queued";
    case "pause":
      worker.pause();
      return "pause-requested";
    case "resume":
      worker.resume();
      return "resumed";
    case "cancel":
      worker.stop("The person stopped this sub-agent.");
      return "cancel-requested";
  }
}
