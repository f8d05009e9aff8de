import type { CheckedRequest, OperationName, OperationReply } from "#ipc/operations.ts";
import type { RouteContext } from "./route-context.ts";

/** Answers one operation of the windows. The request is checked before, and the reply after it. */
export type Route<Name extends OperationName> = (
  request: CheckedRequest<Name>,
  context: RouteContext,
) => OperationReply<Name> | Promise<OperationReply<Name>>;

export type Routes = { readonly [Name in OperationName]: Route<Name> };
