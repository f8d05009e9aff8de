import type { Failure } from "#ipc/envelope.ts";
import type { OperationName, OperationReply, OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";

/** Why an operation did not succeed. For a change, `acceptance` tells whether it may have happened all the same. */
export class OperationFailure extends Error {
  override name = "OperationFailure";
  readonly code: Failure["code"];
  readonly acceptance: Failure["acceptance"];

  constructor(failure: Failure) {
    super(failure.message);
    this.code = failure.code;
    this.acceptance = failure.acceptance;
  }
}

/** Calls one operation and gives its value. An aborted call is left to end by itself; its answer reaches nobody. */
export async function callOperation<Name extends OperationName>(
  bridge: Pick<WindowBridge, "invoke">,
  operation: Name,
  request?: OperationRequest<Name>,
  { signal }: { signal?: AbortSignal | undefined } = {},
): Promise<OperationReply<Name>> {
  signal?.throwIfAborted();
  const envelope = await bridge.invoke(operation, request);
  signal?.throwIfAborted();
  if (!envelope.ok) throw new OperationFailure(envelope.error);
  return envelope.value;
}
