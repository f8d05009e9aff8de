import type { DbOp } from "#lib/db-browser/adapters/types.ts";
import type { ClientLimits } from "./database-shell.ts";
import type { DatabaseConnection } from "./open-connection.ts";

export const CALL: ClientLimits = { timeoutMs: 30_000 };
/** For what may be the first to use a client, which then has to be installed. */
export const FIRST_CALL: ClientLimits = { timeoutMs: 60_000 };

/** Runs what only reads. It begins before it is known that the service runs, but only then its answer counts. */
export async function read(
  { assertReady, shell }: DatabaseConnection,
  op: DbOp,
  limits: ClientLimits,
): Promise<string> {
  const answer = shell.exec(op, limits);
  answer.catch(() => {}); // Of a service that does not run nobody hears this failure.
  await assertReady();
  return answer;
}

/** Runs what may change something. */
export async function write(
  { assertReady, shell }: DatabaseConnection,
  op: DbOp,
  limits: ClientLimits,
): Promise<string> {
  await assertReady();
  return shell.exec(op, limits);
}
