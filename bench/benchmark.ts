/** A path that people wait for, held against the least that its work costs on the same machine in the same run. */
export type Benchmark = {
  name: string;
  /** How many times the floor the path may take. */
  limit: number;
  /** What it needs and this machine does not have. */
  lacks?(): string | null;
  run(): Promise<{ measured: number; floor: number }>;
};

/** The time of the fastest of several rounds, in milliseconds: the one that the machine disturbed least. */
export function fastest(rounds: number, work: () => unknown): number {
  let best = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    work();
    best = Math.min(best, performance.now() - start);
  }
  return best;
}
