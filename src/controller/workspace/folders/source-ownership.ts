import { isAbsolute, resolve } from "node:path";
import { foldedName } from "../../base/folded-name.ts";
import { contains } from "../../base/paths.ts";

type Claim = { roots: readonly string[]; start(): void };

/**
 * Lets one piece of work at a time have a folder of the person's, with all that lies in it. Work on other folders goes
 * on beside it.
 */
export class SourceOwnership {
  readonly #running = new Set<Claim>();
  #waiting: Claim[] = [];

  /**
   * Runs the action once nobody before it holds or awaits one of the folders, and gives its result. An action that
   * claims a folder of its own again waits for itself.
   */
  async run<Result>(roots: readonly string[], action: () => Result | Promise<Result>): Promise<Result> {
    if (roots.length === 0 || roots.some((root) => !isAbsolute(root) || resolve(root) !== root))
      throw new Error("Source ownership requires resolved absolute directory paths.");

    const { promise: started, resolve: start } = Promise.withResolvers<void>();
    // A Mac's disk has one folder for all spellings of its name.
    const claim: Claim = { roots: roots.map(foldedName), start };
    this.#waiting.push(claim);
    this.#startClaims();
    await started;
    try {
      return await action();
    } finally {
      this.#running.delete(claim);
      this.#startClaims();
    }
  }

  /** Never lets a claim pass an older one that it overlaps, so that each has its turn. */
  #startClaims(): void {
    const held = [...this.#running];
    this.#waiting = this.#waiting.filter((claim) => {
      const isFree = !held.some((other) => overlap(claim, other));
      held.push(claim);
      if (!isFree) return true;
      this.#running.add(claim);
      claim.start();
      return false;
    });
  }
}

function overlap(first: Claim, second: Claim): boolean {
  return first.roots.some((one) => second.roots.some((other) => contains(one, other) || contains(other, one)));
}
