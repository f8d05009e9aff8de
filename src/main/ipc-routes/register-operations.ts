/*
 * Registers one handler for each operation name. A handler checks the sender, then the request
 * against its schema, runs the route, and checks the reply before it wraps it in an envelope. What
 * is thrown after the sender check becomes a failure in that envelope.
 */
import { channelOf, type ReplyEnvelope } from "#ipc/envelope.ts";
import { type OperationName, operationNames, operations } from "#ipc/operations.ts";
import type { Platform, Sender } from "#platform/types.ts";
import { toFailure } from "./failure.ts";
import { RejectedRequest } from "./rejected-request.ts";
import type { Route } from "./route.ts";
import type { RouteContext } from "./route-context.ts";
import { routes } from "./routes.ts";

/**
 * Answers everything that a window may ask. A sender that is not trusted gets no answer but an error; every other
 * outcome, failures included, is a reply.
 */
export function registerOperations(
  platform: Pick<Platform, "handle">,
  options: { context(sender: Sender): RouteContext; assertTrusted(sender: Sender): void },
): void {
  for (const name of operationNames) {
    platform.handle(channelOf(name), async (sender, request): Promise<ReplyEnvelope> => {
      options.assertTrusted(sender);
      try {
        // The context is passed as a function, so it is built only for a request that passed its
        // schema.
        return { ok: true, value: await answer(name, request, () => options.context(sender)) };
      } catch (error) {
        return { ok: false, error: toFailure(name, error) };
      }
    });
  }
}

async function answer(name: OperationName, request: unknown, context: () => RouteContext): Promise<unknown> {
  const schemas = operations[name];
  // A missing or null request counts as {}, so an operation without input can be called with
  // nothing.
  const checked = schemas.request.safeParse(request ?? {});
  if (!checked.success) throw new RejectedRequest("The request is not valid.");
  const route = routes[name] as Route<OperationName>;
  const reply = schemas.reply.safeParse(await route(checked.data as never, context()));
  // A plain Error, not a RejectedRequest: the route has already run, so a changing operation must
  // not claim that nothing changed.
  if (!reply.success) throw new Error("The local controller sent an unexpected reply.");
  return reply.data;
}
