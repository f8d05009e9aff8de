/*
 * Hands a running agent the guide for a topic, or the vocabulary for wireframes. Neither route
 * stores anything.
 */
import { loadGuidance } from "#lib/agent-runs/guidance/registry.ts";
import { wireframeVocabulary } from "#lib/agent-runs/guidance/wireframes.ts";
import { guidanceTools, loadGuidanceBody } from "#lib/mcp/tools/guidance.ts";
import { assertRunning } from "./host/callers.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

/** The guides that agents read when they need them. */
export function guidanceRoutes(): Route[] {
  return [
    toolRoute("POST /api/thread-mcp/load-guidance", (caller, body) => {
      // Even reading needs a running run, and this is settled before the body is looked at.
      assertRunning(caller);
      return loadGuidance(parseBody(loadGuidanceBody, body).topic);
    }),
    toolRoute("POST /api/thread-mcp/wireframe-vocabulary", (caller, body) => {
      assertRunning(caller);
      // The parsed value isn't needed: the call is there to refuse a malformed body.
      parseBody(guidanceTools.wireframe_vocabulary.input, body);
      return { vocabulary: wireframeVocabulary() };
    }),
  ];
}
