/*
 * Looks up the command that an order names, runs it, and posts one result under the order's
 * commandId. Several may run at once, each with an AbortController in a shared map from its start
 * until it is done.
 */
import type { PreviewOrder } from "#shared/preview-messages.ts";
import { messageOf } from "../core/message-of.ts";
import type { WindowLink } from "../core/window-link.ts";
import type { Commands } from "./command.ts";

type CommandOrder = Extract<PreviewOrder, { type: "tarn:browser-command" }>;

/** Runs what the window asks for. Each command starts when it arrives, and is answered when it is done. */
export class CommandRunner {
  readonly #link: WindowLink;
  readonly #commands: Commands;
  readonly #running = new Map<string, AbortController>();

  constructor(link: WindowLink, commands: Commands) {
    this.#link = link;
    this.#commands = commands;
  }

  async run({ commandId, command: name = "", args }: CommandOrder): Promise<void> {
    const answer = (success: boolean, data: unknown) =>
      this.#link.post({ type: "tarn:browser-result", commandId, success, data });
    // Own names only, or "toString" would find something inherited.
    const command = Object.hasOwn(this.#commands, name) ? this.#commands[name] : undefined;
    if (!command) return answer(false, `Unknown command: ${name}`);
    const running = new AbortController();
    this.#running.set(commandId, running);
    try {
      // Awaited inside the try, so that rejections are answered as failures too.
      answer(true, await command.run(args || {}, running.signal));
    } catch (error) {
      answer(false, command.failure + messageOf(error));
    } finally {
      this.#running.delete(commandId);
    }
  }

  /**
   * Only raises the signal: a command that heeds it fails, and run then answers. Ids that aren't
   * running are ignored.
   */
  cancel(commandId: string): void {
    this.#running.get(commandId)?.abort(new Error("Preview command cancelled"));
  }
}
