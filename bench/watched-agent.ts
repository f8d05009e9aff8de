/*
 * Compares the processor time that the controller spends while an agent's thread is on the screen
 * with the time it spends once the window shows the settings instead. Both spans belong to one run
 * of one agent in a sandbox, the watched span first. The time comes from the counters that Linux
 * keeps for each process.
 */
import { existsSync, readFileSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import { findDockerEngine, program, removeContainersOf } from "../test/support/docker-engine.ts";
import type { Benchmark } from "./benchmark.ts";
import { LOCAL_MODEL, scriptedApplication } from "./scripted-application.ts";

const FILES = 20_000;
const LOOK_MS = 20_000;
/** Of the system's clock for processes. */
const TICK_MS = 10;

/**
 * Each request to the script gets this same step and never a closing answer, so the agent goes on
 * changing a file through both spans.
 */
const WORK = { tools: [{ tool: "Bash", input: { command: "sleep 1; date >>part-1/notes.txt" } }] };

export const watchedAgent: Benchmark = {
  name: "the controller's processor time while somebody watches an agent work in 20,000 files, against the same unwatched",
  limit: 4,
  lacks: () => (!existsSync("/proc/self/stat") ? "/proc" : findDockerEngine() ? null : "Docker engine"),
  async run() {
    const application = await scriptedApplication(() => WORK, {}, { files: FILES, dockerProgram: program });
    try {
      const intent = { prompt: "Write down the time", engineId: LOCAL_MODEL };
      const threadId = await application.startThread(intent, "sandbox");
      await application.show(`#/thread/${threadId}`, 'document.body.textContent.includes("notes.txt")');
      const timeFor = async () => {
        // Lets the work of opening the page settle before the first reading.
        await delay(5_000);
        const before = processorTimeOf(application.controllerPid);
        await delay(LOOK_MS);
        return processorTimeOf(application.controllerPid) - before;
      };
      const measured = await timeFor();
      await application.show("#/settings", 'document.body.textContent.includes("Settings")');
      return { measured, floor: await timeFor() };
    } finally {
      // The containers go after the application has ended, an order that the finally block spells
      // out.
      await application[Symbol.asyncDispose]();
      await removeContainersOf(application.dataDir);
    }
  },
};

/** How long a process has worked so far, in milliseconds. */
function processorTimeOf(pid: number): number {
  // The program's name stands in parentheses and may itself hold spaces, so the line is read from
  // behind the last one. What remains begins with field 3, which makes 11 and 12 the fields 14 and
  // 15: user and system time in ticks. With 250 and 50 ticks the result is 3,000 ms.
  const [user, system] = readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)!.split(" ").slice(11, 13);
  return (Number(user) + Number(system)) * TICK_MS;
}
