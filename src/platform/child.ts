import { forkParentChannel } from "./loopback/fork-parent.ts";
import { type ShellPort, shellPort } from "./shell-port.ts";
import type { Port } from "./types.ts";

/** The controller's end of the link to the process that started it. */
export interface ParentChannel {
  /** Throws when the message holds what the link cannot carry. */
  post(message: unknown): void;
  /** Messages that came before the first listener reach it as well. */
  onMessage(listener: (message: unknown, ports: Port[]) => void): void;
}

/** What the desktop shell gives a process that it started. */
type ShellParent = {
  postMessage(message: unknown): void;
  on(event: "message", listener: (event: { data: unknown; ports: ShellPort[] }) => void): void;
};

/** The link to main, whichever desktop started this process; null when a person started it by hand. */
export function parentChannel(): ParentChannel | null {
  const { parentPort } = process as { parentPort?: ShellParent };
  if (parentPort) {
    return {
      post: (message) => parentPort.postMessage(message),
      onMessage: (listener) => parentPort.on("message", ({ data, ports }) => listener(data, ports.map(shellPort))),
    };
  }
  return process.send ? forkParentChannel() : null;
}
