/*
 * Builds four POST routes over one sandbox. The two under thread-mcp go through toolRoute, which
 * hands them the caller, and parse their body before withRefusals runs the work. The two internal
 * ones come from askedFromWithin, which finds the asker by credentials in the body and answers
 * about that asker's thread.
 */
import { z } from "zod";
import type { TierBuild } from "#ipc/environment.ts";
import { sandboxControlBodySchema, sandboxInspectBodySchema } from "#lib/mcp/tools/sandbox.ts";
import { assertRunning } from "../host/callers.ts";
import { parseBody, withRefusals } from "../host/http-error.ts";
import type { Route } from "../host/routes.ts";
import { toolRoute } from "../host/routes.ts";
import type { SandboxControl } from "./sandbox-control.ts";
import { sandboxInspect } from "./sandbox-inspect.ts";
import { sandboxLogsFor, sandboxStatusFor } from "./sandbox-requests.ts";
import type { ThreadSandbox } from "./thread-sandbox.ts";

type SandboxRoutesOptions = {
  sandbox: ThreadSandbox;
  control: SandboxControl;
  /** The latest build of the images of the thread's project. */
  imageBuild(threadId: string): TierBuild | null;
};

/** How runs look at their thread's sandbox, and steer it. */
export function sandboxRoutes({ sandbox, control, imageBuild }: SandboxRoutesOptions): Route[] {
  return [
    toolRoute("POST /api/thread-mcp/sandbox-inspect", ({ threadId }, body) => {
      const question = parseBody(sandboxInspectBodySchema, body);
      return withRefusals(() => sandboxInspect(sandbox, threadId, question, imageBuild(threadId)));
    }),
    toolRoute("POST /api/thread-mcp/sandbox-control", (caller, body, { requesterGone }) => {
      // Comes before the body is parsed, so a run that is not at work hears this refusal even when
      // its command is malformed.
      assertRunning(caller, "Only an active run may control its thread’s apps.");
      const command = parseBody(sandboxControlBodySchema, body);
      return withRefusals(() => control.run(caller, command, requesterGone));
    }),
    askedFromWithin("POST /api/internal/sandbox-status", (threadId) => sandboxStatusFor(sandbox, threadId)),
    askedFromWithin("POST /api/internal/sandbox-logs", (threadId) => sandboxLogsFor(sandbox, threadId)),
  ];
}

/**
 * A missing or non-string field becomes undefined, and a body that is no object becomes an empty
 * one. Parsing therefore does not throw, and identify is left to judge: { queryId: 7, token: "t" }
 * arrives there with an undefined queryId.
 */
const text = z.string().optional().catch(undefined);
const credentialsSchema = z.object({ queryId: text, token: text }).catch({});

/** A route of the engine's own sandbox tools. Its body says who asks, and no more. */
function askedFromWithin(key: string, answer: (threadId: string) => Promise<object>): Route {
  return {
    key,
    async answer(request, callers) {
      return answer(callers.identify(credentialsSchema.parse(await request.json({ isKnown: false }))).threadId);
    },
  };
}
