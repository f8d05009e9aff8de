/*
 * Adapts four stores to the lookups that find a thread's folder and its shell access. Nothing is
 * kept between calls, so a changed grant or setting counts from the next lookup.
 */
import { z } from "zod";
import type { Projects } from "../storage/projects.ts";
import type { Settings } from "../storage/settings.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Workspaces } from "../storage/workspaces.ts";
import type { PlaceSources } from "../workspace/folders/places.ts";

const shellAccessSchema = z.enum(["workspace", "network", "full"]);
/** The person's choice for one folder: it does not pass to another one that the project is moved to. */
const folderAccessSchema = z.object({ root: z.string(), access: shellAccessSchema });

/** Reads from the stores where threads work. */
export function placeSources(stores: {
  readonly threads: Threads;
  readonly projects: Projects;
  readonly workspaces: Workspaces;
  readonly settings: Settings;
}): PlaceSources {
  return {
    thread: (threadId) => stores.threads.get(threadId),
    grantPath: (projectId) => stores.projects.grant(projectId).hostPath,
    preparedWorkspace(threadId) {
      const workspace = stores.workspaces.forThread(threadId);
      // A workspace that is not prepared or has no checkpoint gives null, just like a missing one.
      return workspace?.status === "prepared" && workspace.checkpoint
        ? { id: workspace.id, hostPath: workspace.hostPath }
        : null;
    },
    shellAccess(projectId, root) {
      const chosen = folderAccessSchema.safeParse(stores.settings.get(`folder.shell-access:${projectId}`)).data;
      // A choice saved for `/a` is skipped when the project's root is now `/b`. An unset or
      // malformed choice is skipped too, then the default setting applies, and last "workspace".
      if (chosen?.root === root) return chosen.access;
      return shellAccessSchema.safeParse(stores.settings.get("folder.shell-access.default")).data ?? "workspace";
    },
  };
}
