// Measures what must be fast. Each benchmark is a ratio against a floor taken in the same run, so any machine can judge it.
import type { Benchmark } from "./benchmark.ts";
import { firstCommand } from "./first-command.ts";
import { firstWordOfClaudeCode, firstWordOfCodex } from "./first-word.ts";
import { openThread } from "./open-thread.ts";
import { longRun, reducer } from "./reducer.ts";
import { runBus } from "./run-bus.ts";
import { secondThread } from "./second-thread.ts";
import { startUp } from "./start-up.ts";
import { streamingThreads } from "./streaming-threads.ts";
import { typingBesideAnswer } from "./typing-beside-answer.ts";
import { windowOperation } from "./window-operation.ts";
import { workspaceCopy, workspaceCopyAgain } from "./workspace-copy.ts";

const benchmarks: Benchmark[] = [
  runBus,
  reducer,
  longRun,
  openThread,
  windowOperation,
  startUp,
  firstWordOfClaudeCode,
  firstWordOfCodex,
  streamingThreads,
  typingBesideAnswer,
  workspaceCopy,
  workspaceCopyAgain,
  firstCommand,
  secondThread,
];

// Words after the command choose the benchmarks whose names hold one of them.
const words = process.argv.slice(2);
const chosen = benchmarks.filter(({ name }) => words.length === 0 || words.some((word) => name.includes(word)));
if (chosen.length === 0)
  throw new Error(`No benchmark is called so. There are: ${benchmarks.map(({ name }) => `\n- ${name}`).join("")}`);

for (const { name, limit, lacks, run } of chosen) {
  const lacking = lacks?.();
  if (lacking) {
    console.log(`skipped  ${name}: this machine has no ${lacking}`);
    continue;
  }
  const { measured, floor } = await run();
  const ratio = measured / floor;
  const verdict = ratio <= limit ? "ok" : "TOO SLOW";
  console.log(
    `${verdict.padEnd(8)} ${ratio.toFixed(2)}x of at most ${limit}x  ${name} (${measured.toFixed(1)} ms, floor ${floor.toFixed(1)} ms)`,
  );
  if (ratio > limit) process.exitCode = 1;
}
