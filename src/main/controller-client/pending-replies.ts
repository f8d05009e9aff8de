import { UnavailableOperation } from "#ipc/envelope.ts";
import type { ControllerReply } from "#ipc/worker-messages.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { WorkerRequestError } from "./worker-request-error.ts";

type Pending = PromiseWithResolvers<unknown> & { limit: TimeLimit | undefined };

/** The requests that wait for the controller's reply, by their ids. */
export class PendingReplies {
  readonly #pending = new Map<number, Pending>();

  get size(): number {
    return this.#pending.size;
  }

  /** Waits for the reply with this id, for as long as it takes when no limit is given. */
  wait(id: number, limitMs: number | null): Promise<unknown> {
    const late = () => this.fail(id, new WorkerRequestError("The local controller took too long to answer."));
    const limit = limitMs === null ? undefined : new TimeLimit(limitMs, late).unref();
    const pending = { ...Promise.withResolvers<unknown>(), limit };
    this.#pending.set(id, pending);
    return pending.promise;
  }

  /** A reply that nothing waits for any more is dropped. */
  settle(id: number, reply: ControllerReply): void {
    if (reply.ok) this.#take(id)?.resolve(reply.value);
    else if (reply.unavailable) this.fail(id, new UnavailableOperation(reply.error));
    else this.fail(id, new WorkerRequestError(reply.error, reply.acceptance));
  }

  fail(id: number, error: Error): void {
    this.#take(id)?.reject(error);
  }

  failAll(error: Error): void {
    for (const id of [...this.#pending.keys()]) this.fail(id, error);
  }

  #take(id: number): Pending | undefined {
    const pending = this.#pending.get(id);
    pending?.limit?.stop();
    this.#pending.delete(id);
    return pending;
  }
}
