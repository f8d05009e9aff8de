// Measures what must be fast. Each benchmark is a ratio against a floor taken in the same run, so any machine can judge it.
import type { Benchmark } from "./benchmark.ts";
import { openThread } from "./open-thread.ts";
import { reducer } from "./reducer.ts";
import { runBus } from "./run-bus.ts";

const benchmarks: Benchmark[] = [runBus, reducer, openThread];

const wanted = process.argv.slice(2);
for (const { name, limit, run } of benchmarks) {
  if (wanted.length > 0 && !wanted.some((word) => name.includes(word))) continue;
  const { measured, floor } = await run();
  const ratio = measured / floor;
  const verdict = ratio <= limit ? "ok" : "TOO SLOW";
  console.log(
    `${verdict.padEnd(8)} ${ratio.toFixed(2)}x of at most ${limit}x  ${name} (${measured.toFixed(1)} ms, floor ${floor.toFixed(1)} ms)`,
  );
  if (ratio > limit) process.exitCode = 1;
}
