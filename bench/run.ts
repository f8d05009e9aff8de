// Measures what must be fast, and what must be little. Each benchmark is a ratio against a floor taken in the same run, so any machine can judge it.
import { spawnSync } from "node:child_process";
import type { Benchmark } from "./benchmark.ts";
import { commit } from "./commit.ts";
import { diskWrites, diskWritesBeside } from "./disk-writes.ts";
import { firstCommand } from "./first-command.ts";
import { firstWordOfClaudeCode, firstWordOfCodex } from "./first-word.ts";
import { followedDelivery } from "./followed-delivery.ts";
import { listThreads } from "./list-threads.ts";
import { openThread } from "./open-thread.ts";
import { pointing } from "./pointing.ts";
import { previewedPage } from "./previewed-page.ts";
import { longRun, reducer } from "./reducer.ts";
import { runBus } from "./run-bus.ts";
import { secondThread } from "./second-thread.ts";
import { startUp } from "./start-up.ts";
import { streamingThreads } from "./streaming-threads.ts";
import { tablePage } from "./table-page.ts";
import { typingBesideAnswer } from "./typing-beside-answer.ts";
import { watchedAgent } from "./watched-agent.ts";
import { openWikiPage, searchWiki } from "./wiki.ts";
import { windowOperation } from "./window-operation.ts";
import { unchangedSource, workspaceCopy, workspaceCopyAgain } from "./workspace-copy.ts";

const benchmarks: Benchmark[] = [
  runBus,
  reducer,
  longRun,
  openThread,
  listThreads,
  diskWrites,
  diskWritesBeside,
  windowOperation,
  startUp,
  firstWordOfClaudeCode,
  firstWordOfCodex,
  streamingThreads,
  typingBesideAnswer,
  workspaceCopy,
  workspaceCopyAgain,
  unchangedSource,
  commit,
  followedDelivery,
  watchedAgent,
  firstCommand,
  secondThread,
  previewedPage,
  pointing,
  tablePage,
  openWikiPage,
  searchWiki,
];

// Words after the command choose the benchmarks whose names hold one of them.
const words = process.argv.slice(2);
const chosen = benchmarks.filter(({ name }) => words.length === 0 || words.some((word) => name.includes(word)));
if (chosen.length === 0)
  throw new Error(`No benchmark is called so. There are: ${benchmarks.map(({ name }) => `\n- ${name}`).join("")}`);

if (chosen.length === 1) await judge(chosen[0]!);
// A process of its own for each: one that has grown starts programs more slowly.
else process.exitCode = Math.max(...chosen.map(({ name }) => startOwn(name)));

function startOwn(name: string): number {
  return spawnSync(process.execPath, [import.meta.filename, name], { stdio: "inherit" }).status ?? 1;
}

async function judge({ name, limit, unit, lacks, run }: Benchmark): Promise<void> {
  const lacking = lacks?.();
  if (lacking) return console.log(`skipped  ${name}: this machine has no ${lacking}`);
  const { measured, floor } = await run();
  const ratio = measured / floor;
  const verdict = ratio <= limit ? "ok" : unit ? "TOO MUCH" : "TOO SLOW";
  const inUnit = (value: number) => `${value.toFixed(1)} ${unit ?? "ms"}`;
  console.log(
    `${verdict.padEnd(8)} ${ratio.toFixed(2)}x of at most ${limit}x  ${name} (${inUnit(measured)}, floor ${inUnit(floor)})`,
  );
  if (ratio > limit) process.exitCode = 1;
}
