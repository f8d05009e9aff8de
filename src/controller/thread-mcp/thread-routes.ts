/*
 * Lets a run read and change its own thread: its title and workspace on the one side, a recap or a
 * new title on the other. The thread and the run come from the caller and not from the body, so a
 * request can't name another thread. A recap takes two calls to the same route: the first reserves
 * a revision, the second brings the text with that revision. Only a rename that took effect is
 * passed on through changed.
 */
import { saveRecapBody, setTitleBody } from "#lib/mcp/tools/thread.ts";
import type { Controller } from "../facade/controller.ts";
import { assertRunning, isMainRun } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

const RECAP_FORBIDDEN = "Only an active main thread run may save a recap.";
const RECAP_STALE = "Stale recap revision. Reserve a new revision before saving.";
const TITLE_UNCHANGED = "Title unchanged: it was edited, is user-owned, or this run is not eligible to rename it.";

type ThreadRoutesOptions = {
  stores: Pick<Controller, "artifacts" | "delivery" | "threads" | "workspaces">;
  changed(threadId: string): void;
};

/** What a run can tell and read about its thread itself. */
export function threadRoutes({ stores, changed }: ThreadRoutesOptions): Route[] {
  const { artifacts, delivery, threads, workspaces } = stores;
  return [
    toolRoute("GET /api/thread-mcp/info", ({ run, threadId }) => {
      const { title, titleSource } = threads.get(threadId);
      const copy = workspaces.forThread(threadId);
      // Without a workspace the answer carries the empty result of the lookup itself in place of
      // an object.
      const workspace = copy && {
        status: copy.status,
        runtimeNodeId: null,
        // It has the same name in every repository.
        branchName: delivery.branches(threadId).find(({ tipSha }) => tipSha !== null)?.branchName ?? null,
        workspaceHostPath: null,
        workspaceContainerCwd: "/workspace",
        errorMessage: copy.error,
      };
      return { ok: true, queryId: run.id, threadId, title, titleSource, orgId: null, workspace, repos: null };
    }),
    toolRoute("POST /api/thread-mcp/save-thread-recap", (caller, body) => {
      // A reservation has no recap to parse, so it is told apart before the schema sees the body.
      // Only a literal true counts: with "true" or 1 the body is parsed as a recap.
      const isReservation = (body as { reserve?: unknown } | null)?.reserve === true;
      const recap = isReservation ? null : parseBody(saveRecapBody, body);
      // These checks stand before both branches, so a run that may not save can't reserve a
      // revision either.
      assertRunning(caller, RECAP_FORBIDDEN);
      if (!isMainRun(caller)) throw new HttpError(403, RECAP_FORBIDDEN);
      if (!recap) return { revision: artifacts.reserveRecapRevision(caller.run.id) };
      if (artifacts.saveRecap(caller.run.id, recap.text, recap.revision) === "stale")
        throw new HttpError(409, RECAP_STALE);
      return { saved: true };
    }),
    toolRoute("POST /api/thread-mcp/set-thread-title", ({ run, threadId }, body) => {
      const { title, expectedTitle } = parseBody(setTitleBody, body);
      // A refused rename is an ordinary answer with updated false, not an HTTP error, and returns
      // before changed is called.
      if (!threads.refineTitle({ runId: run.id, threadId, title, expectedTitle }))
        return { updated: false, message: TITLE_UNCHANGED };
      changed(threadId);
      return { updated: true, title };
    }),
  ];
}
