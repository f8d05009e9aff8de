/*
 * Measures how long a person waits between Enter and the first text of an agent's answer, with the
 * agent's program spawned directly as the floor. One scripted application with a fixed answer
 * serves all rounds of a benchmark. On the measured side the page takes the time itself, by a
 * script that is put there before the prompt is typed; on the floor's side the program's output is
 * read until the answer is in it. Both sides first wait until the application is idle, so that no
 * earlier run takes the processor from them.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { setTimeout as delay } from "node:timers/promises";
import type { RunQueueStatus } from "../src/shared/ipc/run-queue.ts";
import { findRealAgent, type RealAgent } from "../test/support/real-agents.ts";
import { type Benchmark, byTurns } from "./benchmark.ts";
import { type ScriptedApplication, scriptedApplication } from "./scripted-application.ts";

/** How long a program takes to start differs much from time to time. */
const ROUNDS = 31;
const PROMPT = "Which cloth do we need?";
const ANSWER = "Flannel, I think.";

type Agent = { label: string; program: RealAgent; engineId: string; arguments: string[] };

const AGENTS = {
  claudeCode: {
    label: "Claude Code",
    program: "claude",
    engineId: "claude-code:sonnet",
    arguments: ["-p", "--model", "sonnet", "--output-format=stream-json", "--verbose", "--include-partial-messages"],
  },
  codex: {
    label: "Codex",
    program: "codex",
    engineId: "codex:gpt-5.5",
    arguments: ["exec", "--model", "gpt-5.5", "--json", "--skip-git-repo-check"],
  },
} satisfies Record<string, Agent>;

/** Runs in a page: what of the answers is to be seen there. */
const SHOWN = `[...document.querySelectorAll('[data-chat-part-type="text"]')].filter((part) => part.textContent.trim()).length`;

const firstWord = ({ label, program, engineId, arguments: args }: Agent): Benchmark => ({
  name: `from Enter to the first word of ${label} on the screen, against the same program started bare`,
  limit: 1.3,
  // A label makes the runner skip the benchmark and print what is missing; null lets it run.
  lacks: () => (findRealAgent(program) ? null : label),
  async run() {
    await using application = await scriptedApplication(() => ({ text: ANSWER }));
    const { agents, project } = application;
    const threadId = await application.startThread({ prompt: PROMPT, engineId });
    // The first answer must be on the screen before the rounds begin, or its late arrival could be
    // taken for that of a later one.
    await application.show(`#/thread/${threadId}`, `${SHOWN} > 0`);
    return await byTurns(ROUNDS, {
      async measured() {
        await idle(application);
        return timePrompt(application);
      },
      async floor() {
        await idle(application);
        return timeBare(agents![program], [...args, PROMPT], project);
      },
    });
  },
});

export const firstWordOfClaudeCode = firstWord(AGENTS.claudeCode);
export const firstWordOfCodex = firstWord(AGENTS.codex);

/** Waits until the last run has ended, and what follows on it. */
async function idle({ invoke }: ScriptedApplication): Promise<void> {
  while ((await invoke<RunQueueStatus>("runQueue.status", {})).active.length > 0) await delay(100);
  // A fixed pause, since the queue's status tells only of runs and not of the work after them.
  await delay(1_000);
}

async function timePrompt({ page }: ScriptedApplication): Promise<number> {
  // `void` keeps this call from waiting for the promise, which settles only after the Enter that
  // is still to come. The clock starts at the first keydown from here on, so typing the prompt
  // must send none. With three text parts shown, the observer waits until there are no longer
  // three and takes the time in the next frame. Event time stamps and performance.now() count from
  // the same origin and can be subtracted.
  await page.run(`void (globalThis.firstWord = new Promise((resolve) => {
    let start;
    addEventListener("keydown", (event) => { start = event.timeStamp; }, { capture: true, once: true });
    const before = ${SHOWN};
    const observer = new MutationObserver(() => {
      if (${SHOWN} === before) return;
      observer.disconnect();
      requestAnimationFrame(() => resolve(performance.now() - start));
    });
    observer.observe(document.body, { childList: true, subtree: true, characterData: true });
    document.querySelector('[data-testid="prompt-composer"] [role="textbox"]').focus();
  }))`);
  await page.type(PROMPT);
  await page.pressEnter();
  return page.run("firstWord");
}

async function timeBare(program: string, args: string[], cwd: string): Promise<number> {
  const start = performance.now();
  const agent = spawn(program, args, { cwd, stdio: ["ignore", "pipe", "ignore"] });
  // Listens before the output is read: the program may exit while the loop still runs, and a
  // listener added afterwards would wait forever.
  const ended = once(agent, "exit");
  let said = "";
  let firstWord: number | undefined;
  for await (const bytes of agent.stdout) {
    // Gathers all output, because the answer may be split between two chunks. Only the first time
    // is kept, but reading goes on to the end, so that the program never blocks on a full pipe and
    // is gone before the next round.
    said += bytes;
    if (said.includes(ANSWER)) firstWord ??= performance.now() - start;
  }
  await ended;
  if (firstWord === undefined) throw new Error(`${program} did not answer: ${said}`);
  return firstWord;
}
