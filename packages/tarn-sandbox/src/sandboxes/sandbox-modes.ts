import type { RuntimeState } from "#ipc/environment.ts";
import { kindOf } from "../failure-text.ts";
import type { SandboxModeStore, SleepMark } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";

/** Whether a sandbox's services and apps belong to it. Without a store they always do. */
export class SandboxModes {
  readonly #context: EngineContext;
  /** The starts in the background, by sandbox. */
  readonly activations = new Map<string, Promise<void>>();
  /** How many requests of each sandbox start something, from the moment that they wait for their turn. */
  readonly #starts = new Map<string, number>();
  /**
   * The workspaces whose services and apps ended because a run needed another container. They come back after it, also
   * with the next controller: what is stored says that they belong to the sandbox.
   */
  readonly #interrupted = new Set<string>();

  constructor(context: EngineContext) {
    this.#context = context;
  }

  get isKept(): boolean {
    return this.#context.deps.runtime !== undefined;
  }

  mode(workspaceId: string): "workspace" | "full" {
    if (this.#interrupted.has(workspaceId)) return "workspace";
    return this.#context.deps.runtime?.mode(workspaceId) ?? "full";
  }

  state(sandboxId: string | null, workspaceId: string): RuntimeState {
    const isStarting = sandboxId !== null && (this.activations.has(sandboxId) || this.#starts.has(sandboxId));
    return isStarting ? "starting" : this.mode(workspaceId);
  }

  /** Has the sandbox count as starting for as long as the work takes. */
  async starting<Result>(sandboxId: string, work: () => Promise<Result>): Promise<Result> {
    const count = (change: number) => {
      const now = (this.#starts.get(sandboxId) ?? 0) + change;
      if (now > 0) this.#starts.set(sandboxId, now);
      else this.#starts.delete(sandboxId);
    };
    count(1);
    try {
      return await work();
    } finally {
      count(-1);
    }
  }

  /** They were asked for. */
  activated(workspaceId: string): void {
    this.#interrupted.delete(workspaceId);
    this.#save((store) => store.activate(workspaceId));
  }

  /** The container was brought up by somebody who asked for neither. */
  deferred(workspaceId: string): void {
    this.#interrupted.delete(workspaceId);
    this.#save((store) => store.defer(workspaceId));
  }

  /** A run took another container than the one in which they ran. */
  interrupted(workspaceId: string): void {
    if (this.isKept && this.mode(workspaceId) === "full") this.#interrupted.add(workspaceId);
  }

  /** Gives whether there are any to bring back now that the run has ended. */
  takeInterrupted(workspaceId: string): boolean {
    return this.#interrupted.delete(workspaceId);
  }

  #save(change: (store: SandboxModeStore) => void): void {
    const { deps, log } = this.#context;
    try {
      if (deps.runtime) change(deps.runtime);
    } catch (error) {
      log(`Could not save the sandbox's mode (${kindOf(error)}).`);
    }
  }

  asleep(workspaceId: string): SleepMark | null {
    return this.#context.deps.runtime?.asleep(workspaceId) ?? null;
  }

  /** Its container was just started, whoever did it. */
  awake(workspaceId: string): void {
    try {
      this.#context.deps.runtime?.wake(workspaceId);
    } catch {
      // The mark only explains why a container does not run, and this one does.
    }
  }
}
