import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { Port } from "#platform/types.ts";

type Answer = unknown | ((input: never) => unknown);

/** Main's link to a controller that answers as a test says, and that remembers what it was asked. */
export class ScriptedWorker {
  readonly #answers: { [Operation in ControllerOperation]?: Answer };
  readonly asked: { operation: ControllerOperation; input: unknown; options: unknown }[] = [];
  readonly sent: { message: unknown; ports: Port[] }[] = [];

  constructor(answers: ScriptedWorker["answers"] = {}) {
    this.#answers = answers;
  }

  /** What each operation answers. Change it to change the controller's mind. */
  get answers(): { [Operation in ControllerOperation]?: Answer } {
    return this.#answers;
  }

  get operations(): ControllerOperation[] {
    return this.asked.map(({ operation }) => operation);
  }

  get inputs(): unknown[] {
    return this.asked.map(({ input }) => input);
  }

  async request(operation: ControllerOperation, input: unknown, options?: unknown): Promise<unknown> {
    this.asked.push({ operation, input, options });
    const answer = this.#answers[operation];
    return typeof answer === "function" ? answer(input) : answer;
  }

  send(message: unknown, ports: Port[]): void {
    this.sent.push({ message, ports });
  }

  async close(): Promise<void> {}
}
