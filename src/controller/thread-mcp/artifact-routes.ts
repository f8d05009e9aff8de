import {
  createWebArtifactBodySchema,
  getWebArtifactBodySchema,
  publishWebArtifactBodySchema,
} from "#lib/mcp/tools/artifacts.ts";
import { WebArtifactTools } from "../artifacts/artifact-tools.ts";
import type { Controller } from "../facade/controller.ts";
import { recordedPlace } from "../workspace/folders/places.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";
import { workplaceOf } from "./workplace.ts";

/** Lets agents publish pages, revise them and read them with what the person said. */
export function artifactRoutes(stores: Pick<Controller, "placeSources" | "runMedia" | "webArtifacts">): Route[] {
  const tools = new WebArtifactTools({
    ...stores,
    workplace: (threadId) => workplaceOf(recordedPlace(stores.placeSources, threadId)),
  });
  return [
    toolRoute("POST /api/thread-mcp/create-web-artifact", ({ run, threadId }, body) =>
      tools.create({ runId: run.id, threadId }, parseBody(createWebArtifactBodySchema, body)),
    ),
    toolRoute("POST /api/thread-mcp/publish-web-artifact", ({ run, threadId }, body) =>
      tools.publish({ runId: run.id, threadId }, parseBody(publishWebArtifactBodySchema, body)),
    ),
    toolRoute("POST /api/thread-mcp/get-web-artifact", (_caller, body) =>
      tools.get(parseBody(getWebArtifactBodySchema, body)),
    ),
  ];
}
