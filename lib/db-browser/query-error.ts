/** A request that no client is started for. The message is the sentence that the person reads. */
export class DbQueryError extends Error {
  override name = "DbQueryError";
}
