import { type UtilityProcess, utilityProcess } from "electron";
import type { Child, Platform } from "../types.ts";
import { handOver } from "./ports.ts";

/** The controller runs as a process of the shell, which can hand it message ports. */
export class ControllerProcesses {
  readonly #running = new Set<UtilityProcess>();

  spawn(entry: string, args: string[], { env, name }: Parameters<Platform["spawnController"]>[2]): Child {
    // Its files lie beside an installed build's archive, where Git and other programs can read them too.
    const program = entry.replace(/\.asar(?=[/\\])/, ".asar.unpacked");
    const child = utilityProcess.fork(program, args, {
      // The shell's Node takes archives in the person's projects for folders.
      env: { ...env, ELECTRON_NO_ASAR: "1" },
      serviceName: name,
      stdio: "inherit",
    });
    this.#running.add(child);
    child.once("exit", () => this.#running.delete(child));
    // Nobody else listens, and an "error" that nobody hears would end main. The exit that follows tells enough.
    child.on("error", () => {});
    return {
      get pid() {
        return child.pid;
      },
      post: (message, ports = []) => handOver(ports, (transfer) => child.postMessage(message, transfer)),
      kill: () => end(child),
      onMessage: (listener) => void child.on("message", listener),
      onExit: (listener) => void child.once("exit", listener),
    };
  }

  killAll(): void {
    for (const child of this.#running) end(child);
  }
}

/** The shell's own `kill` only asks. */
function end(child: UtilityProcess): void {
  if (child.pid === undefined) {
    child.once("spawn", () => end(child));
    return;
  }
  try {
    process.kill(child.pid, "SIGKILL");
  } catch {
    // It ended by itself a moment ago.
  }
}
