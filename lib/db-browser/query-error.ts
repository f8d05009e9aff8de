/** A request that no client is started for. The message is the sentence that the person reads. */
export class DbQueryError extends Error {
  override name = "DbQueryError";
}

/** A change failed, and a part of it may be done: its engine takes nothing back. */
export class PartlyDone extends Error {}
