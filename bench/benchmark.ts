/** A path that people wait for, held against the least that its work costs on the same machine in the same run. */
export type Benchmark = {
  name: string;
  /** How many times the floor the path may take. */
  limit: number;
  /** What both sides are counted in, where it is not milliseconds. */
  unit?: "KB";
  /** What it needs and this machine does not have. */
  lacks?(): string | null;
  run(): Promise<Sides<number>>;
};

type Sides<Value> = { measured: Value; floor: Value };

const ratioOf = ({ measured, floor }: Sides<number>) => measured / floor;

/**
 * Times both sides in turns, and gives the round in the middle of all that they compare to. What else the machine does
 * slows both sides of a round, and no single lucky one decides.
 */
export async function byTurns(rounds: number, time: Sides<() => Promise<number> | number>): Promise<Sides<number>> {
  const times: Sides<number>[] = [];
  for (let round = 0; round < rounds; round++) {
    const turn = { measured: 0, floor: 0 };
    for (const side of round % 2 === 0 ? (["floor", "measured"] as const) : (["measured", "floor"] as const))
      turn[side] = await time[side]();
    times.push(turn);
  }
  return times.toSorted((one, other) => ratioOf(one) - ratioOf(other))[Math.floor(rounds / 2)]!;
}

/** How long the work takes, in milliseconds. */
export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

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
