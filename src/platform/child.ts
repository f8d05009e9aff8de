import { forkParentChannel } from "./loopback/fork-parent.ts";
import { outliveTerminal } from "./outlive-terminal.ts";
import { type ShellPort, shellPort } from "./shell-port.ts";
import type { ParentChannel } from "./types.ts";

/** What the desktop shell gives a process that it started. */
type ShellParent = {
  postMessage(message: unknown): void;
  on(event: "message", listener: (event: { data: unknown; ports: ShellPort[] }) => void): void;
};

/** The link to main, whichever desktop started this process; null when a person started it by hand. */
export function parentChannel(): ParentChannel | null {
  outliveTerminal();
  const { parentPort } = process as { parentPort?: ShellParent };
  if (parentPort) {
    // Ctrl+C and the end of the terminal reach every process of the application. Main closes this one in good order.
    for (const signal of ["SIGINT", "SIGHUP"] as const) process.on(signal, () => {});
    return {
      post: (message) => parentPort.postMessage(message),
      onMessage: (listener) => parentPort.on("message", ({ data, ports }) => listener(data, ports.map(shellPort))),
      onGone() {},
    };
  }
  return process.send ? forkParentChannel() : null;
}
