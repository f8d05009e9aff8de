import { z } from "zod";
import { THREAD_TOOLS } from "#lib/mcp/tools/table.ts";
import type { ThreadTool } from "#lib/mcp/tools/tool.ts";
import { uuidSchema } from "#shared/ids.ts";
import { assertMay, bearerToken, type Caller, type Callers, refuseBrowsers } from "./callers.ts";
import { HttpError, parseBody } from "./http-error.ts";
import type { ThreadMcpRequest } from "./request.ts";

type Answer = object | Promise<object>;

/** What a route answers with: the body of the answer, or a thrown `HttpError`. */
export type Route = {
  /** Method and path. */
  key: string;
  answer(request: ThreadMcpRequest, callers: Callers): Answer;
};

/**
 * A route of the agent's tools. Who asks stands in the headers, and is known before the body is read. A run is offered no
 * tool that changes more than its mode allows, but a program that it starts could call the route by itself.
 */
export function toolRoute(
  key: string,
  answer: (caller: Caller, body: unknown, request: ThreadMcpRequest) => Answer,
): Route {
  const tools = Object.values<ThreadTool>(THREAD_TOOLS).filter(({ route }) => route === key);
  return {
    key,
    async answer(request, callers) {
      const token = bearerToken(request.header("authorization"));
      const caller = callers.identify({ queryId: request.query.get("queryId"), token });
      for (const { changes } of tools) assertMay(caller, changes);
      return answer(caller, await request.json({ isKnown: true }), request);
    },
  };
}

const credentialsSchema = z.object({ queryId: uuidSchema, token: z.string().min(1) });

/** A route of the engine itself. Who asks stands in the body. */
export function engineRoute<Fields extends z.ZodRawShape>(
  key: string,
  fields: Fields,
  answer: (caller: Caller, body: z.infer<z.ZodObject<Fields>>, request: ThreadMcpRequest) => Answer,
): Route {
  return {
    key,
    async answer(request, callers) {
      const body = await request.json({ isKnown: false });
      const given = parseBody(z.object(fields), body);
      return answer(callers.identify(parseBody(credentialsSchema, body)), given, request);
    },
  };
}

/** Hands each request to its route. A route that is not there is answered like any unknown path. */
export class ThreadMcpRoutes {
  readonly #routes: ReadonlyMap<string, Route>;
  readonly #callers: Callers;

  constructor(routes: readonly Route[], callers: Callers) {
    this.#routes = new Map(routes.map((route) => [route.key, route]));
    this.#callers = callers;
  }

  /** The tools that agents can be offered: those that something here answers. */
  get tools(): string[] {
    return Object.entries(THREAD_TOOLS).flatMap(([name, { route }]) => (this.#routes.has(route) ? [name] : []));
  }

  async answer(request: ThreadMcpRequest): Promise<object> {
    const route = this.#routes.get(request.key);
    if (!route) throw new HttpError(404, "Not found");
    refuseBrowsers(request);
    return route.answer(request, this.#callers);
  }
}
