import { DatabaseSync, StatementSync } from "node:sqlite";

type Method = (...values: unknown[]) => unknown;

/**
 * Lets statements of every database fail, until it is disposed: one as on a full disk, or all from one on, as when the
 * process was killed there. What was not committed by then is lost.
 */
export class FailingDatabase implements Disposable {
  readonly #originals: [object, string, Method][] = [];
  #statements = 0;
  #failAt = Number.POSITIVE_INFINITY;
  #killAt = Number.POSITIVE_INFINITY;

  constructor() {
    for (const name of ["run", "get", "all"]) this.#watch(StatementSync.prototype, name);
    this.#watch(DatabaseSync.prototype, "exec");
  }

  get isKilled(): boolean {
    return this.#statements >= this.#killAt;
  }

  /** Chooses after how many statements one fails. */
  failIn(statements: number): void {
    this.#failAt = this.#statements + statements;
  }

  killIn(statements: number): void {
    this.#killAt = this.#statements + statements;
  }

  /** Lets everything work again. */
  mend(): void {
    this.#failAt = Number.POSITIVE_INFINITY;
    this.#killAt = Number.POSITIVE_INFINITY;
  }

  [Symbol.dispose](): void {
    for (const [owner, name, original] of this.#originals) Object.assign(owner, { [name]: original });
  }

  #watch(owner: object, name: string): void {
    const original = (owner as Record<string, Method>)[name]!;
    this.#originals.push([owner, name, original]);
    const step = () => this.#step();
    Object.assign(owner, {
      [name](this: object, ...values: unknown[]) {
        // Undoing always works: a full disk leaves room for it, and a killed process needs none.
        if (values[0] !== "ROLLBACK") step();
        return original.apply(this, values);
      },
    });
  }

  #step(): void {
    this.#statements += 1;
    if (this.isKilled) throw new Error("The process was killed.");
    if (this.#statements < this.#failAt) return;
    this.#failAt = Number.POSITIVE_INFINITY;
    throw new Error("database or disk is full");
  }
}
