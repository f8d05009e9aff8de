import { type ChildProcess, fork } from "node:child_process";
import { Emitter } from "#shared/emitter.ts";
import type { Child, Port } from "../types.ts";
import { assertReadable, isFrame, packFrame, readFrame } from "./fork-messages.ts";
import { PortLink } from "./ports.ts";

export type ControllerOptions = { entry: string; args: readonly string[]; env: NodeJS.ProcessEnv; name: string };

/** The controller as a process of its own, on a channel that keeps dates and bytes. */
export class ControllerProcess implements Child {
  readonly #process: ChildProcess;
  readonly #messages = new Emitter<[message: unknown]>();
  readonly #ports = new PortLink((traffic) => this.#send(packFrame(traffic)));

  constructor({ entry, args, env, name }: ControllerOptions) {
    this.#process = fork(entry, args, {
      env,
      execArgv: [...process.execArgv, `--title=${name}`],
      serialization: "advanced",
      // Ctrl+C in the terminal asks the application to quit, which closes the controller in good order.
      detached: true,
    });
    this.#process.on("message", (message) => {
      if (!isFrame(message)) return this.#messages.tell(message);
      const frame = readFrame(message);
      // The controller hands no ports over.
      if (frame && !("ports" in frame)) this.#ports.receive(frame);
    });
    this.#process.once("disconnect", () => this.#ports.closeAll());
    // A process that cannot start has no exit of its own; `onExit` tells it.
    this.#process.on("error", () => this.#ports.closeAll());
  }

  get pid(): number | undefined {
    return this.#process.pid;
  }

  post(message: unknown, ports: readonly Port[] = []): void {
    if (ports.length === 0) return this.#send(message);
    this.#ports.hand(ports, (numbers) => this.#send(packFrame({ message, ports: numbers })));
    if (!this.#process.connected) this.#ports.closeAll();
  }

  kill(): void {
    this.#process.kill("SIGKILL");
  }

  onMessage(listener: (message: unknown) => void): void {
    this.#messages.on(listener);
  }

  onExit(listener: (code: number | null) => void): void {
    let told = false;
    const tell = (code: number | null) => {
      if (!told) listener(code);
      told = true;
    };
    this.#process.once("exit", tell);
    this.#process.on("error", () => {
      if (this.#process.pid === undefined) tell(null);
    });
  }

  /** A process that is gone hears nothing, which its exit tells; what cannot be copied still throws. */
  #send(message: unknown): void {
    assertReadable(message);
    if (this.#process.connected) this.#process.send(message as object, undefined, undefined, () => {});
  }
}
