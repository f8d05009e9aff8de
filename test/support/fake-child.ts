import type { Child, Port } from "#platform/types.ts";

/** A child process that says and does what a test tells it. */
export class FakeChild implements Child {
  readonly pid = 1;
  readonly received: { message: unknown; ports: Port[] }[] = [];
  killed = false;
  /** Does it end when it is killed? One that hangs in the kernel does not at once. */
  diesWhenKilled = true;
  #onMessage: (message: unknown) => void = () => {};
  #onExit: (code: number | null) => void = () => {};

  post(message: unknown, ports: Port[] = []): void {
    this.received.push({ message: structuredClone(message), ports });
  }

  kill(): void {
    this.killed = true;
    if (this.diesWhenKilled) this.exit(null);
  }

  onMessage(listener: (message: unknown) => void): void {
    this.#onMessage = listener;
  }

  onExit(listener: (code: number | null) => void): void {
    this.#onExit = listener;
  }

  say(message: unknown): void {
    this.#onMessage(message);
  }

  exit(code: number | null): void {
    this.#onExit(code);
  }

  get last(): unknown {
    return this.received.at(-1)?.message;
  }
}
