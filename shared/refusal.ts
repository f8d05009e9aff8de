/**
 * Declines a request before anything changed, with the sentence that the person reads.
 * Only its kinds tell main and the window that a failed change surely did not happen.
 */
export abstract class Refusal extends Error {
  override get name(): string {
    return this.constructor.name;
  }
}
