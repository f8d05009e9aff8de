import { DockerUnavailable } from "../adapters/docker/docker-program.ts";
import type { EngineContext } from "./engine-context.ts";

/** Why each sandbox's last start failed: whoever asked for it has long gone, and who looks at it later is told. */
export class StartFailures {
  readonly #context: EngineContext;
  readonly #failures = new Map<string, { message: string; isDockers: boolean; isTold: boolean }>();

  constructor(context: EngineContext) {
    this.#context = context;
  }

  keep(sandboxId: string, error: unknown): void {
    const message = (error instanceof Error && error.message) || "The sandbox could not start.";
    this.#failures.set(sandboxId, { message, isDockers: error instanceof DockerUnavailable, isTold: false });
  }

  forget(sandboxId: string): void {
    this.#failures.delete(sandboxId);
  }

  has(sandboxId: string): boolean {
    return this.#failures.has(sandboxId);
  }

  /** Whether the failure is still to be told to whoever asks for a start again and again. It is so once. */
  async takeUntold(sandboxId: string): Promise<boolean> {
    if ((await this.read(sandboxId)) === null) return false;
    const failure = this.#failures.get(sandboxId);
    if (!failure || failure.isTold) return false;
    failure.isTold = true;
    return true;
  }

  /** The failure's message. One that asked the person to start Docker is over as soon as Docker answers. */
  async read(sandboxId: string): Promise<string | null> {
    const failure = this.#failures.get(sandboxId);
    if (!failure) return null;
    const { containers } = this.#context.deps;
    const isOver =
      failure.isDockers &&
      (await containers.workspace.location().then(
        () => true,
        () => false,
      ));
    if (!isOver) return failure.message;
    if (this.#failures.get(sandboxId) === failure) this.forget(sandboxId);
    return null;
  }
}
