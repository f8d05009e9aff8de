/*
 * Carries a folder from the dialog to the controller in steps that build on each other. Picking
 * remembers a path under a selection id, inspecting stores the folder's identity with that id, and
 * the id then serves to create a project or to reconnect one. Creating needs just the path, while
 * reconnecting needs the reviewed identity too, unless the project was restored. A choice is
 * forgotten once the controller has accepted it.
 */
import { basename } from "node:path";
import { RejectedRequest } from "./rejected-request.ts";
import type { Routes } from "./route.ts";
import type { RouteContext } from "./route-context.ts";

const CHOICE_EXPIRED = "That folder choice expired. Choose the folder again.";
const CHOICE_NOT_REVIEWED = "That folder choice expired or has not been reviewed. Choose and review the folder again.";

/**
 * What needs a folder of the person. Main asks for it in a dialog, and windows name the choice by an id from then on. A
 * choice that was refused stays, so that it can be tried again.
 */
export const folderRoutes = {
  "projects.pick": async (_request, { chooseFolder, selections }) => {
    const path = await chooseFolder();
    // A cancelled dialog answers null and remembers nothing. The path `/` has an empty base name,
    // so it is shown as `Folder`.
    return path === null ? null : { selectionId: selections.remember(path), path, name: basename(path) || "Folder" };
  },
  "projects.inspect": async (request, { controller, selections }) => {
    const selectionId = "selectionId" in request ? request.selectionId : null;
    const path =
      "projectId" in request
        ? (await controller.assertProjectGrant(request)).path
        : selections.get(request.selectionId);
    if (!path) throw new RejectedRequest(CHOICE_EXPIRED);
    // The identity is taken out here so that it stays in main; the window gets the rest, with
    // `root` as its path.
    const { root, identity, ...preflight } = await controller.inspectFolder(path);
    // Only a choice that came in with the request becomes reviewed. Inspecting a project hands out
    // a new id below that is not reviewed yet, and so cannot be used to reconnect.
    if (selectionId && identity) selections.reviewed(selectionId, identity);
    return { ...preflight, path: root, selectionId: selectionId ?? selections.remember(root) };
  },
  "projects.choose": async ({ selectionId, includeUntracked, name }, { controller, selections }) => {
    const path = selections.get(selectionId);
    if (!path) throw new RejectedRequest(CHOICE_EXPIRED);
    const project = await controller.grantFolder(path, { includeUntracked, name });
    // Runs only when the grant went through; an error above skips it and keeps the choice.
    selections.forget(selectionId);
    return project;
  },
  "projects.reconnect": async ({ projectId, selectionId }, { controller, selections }) => {
    const selection = selectionId ? selections.reviewed(selectionId) : await restoredFolder(projectId, controller);
    if (!selection) throw new RejectedRequest(CHOICE_NOT_REVIEWED);
    // The identity seen at the review goes along as the expected one, next to the path.
    const project = await controller.reconnectProject(projectId, selection.path, selection.identity);
    if (selectionId) selections.forget(selectionId);
    return project;
  },
  "projects.details": async (_request, { controller }) => ({ projects: await controller.projectDetails() }),
  "projects.reveal": async (request, { controller, revealPath }) => {
    const { path } = await controller.assertProjectGrant(request);
    revealPath(path);
    return null;
  },

  "skills.import": async (_request, { controller, chooseFolder }) => {
    const path = await chooseFolder("skill");
    return path === null ? null : controller.importSkill(path);
  },
  "templates.use": async ({ templateId }, { controller, chooseFolder }) => {
    // Looking the template up first refuses an unknown id before a dialog opens, and gives the
    // dialog its name.
    const templates = await controller["templates.list"]({});
    const template = templates.find(({ id }) => id === templateId);
    if (!template) throw new RejectedRequest("That template is not published.");
    const parentPath = await chooseFolder({ template: template.name });
    return parentPath === null ? null : controller.createProjectFromTemplate({ templateId, parentPath });
  },
} satisfies Partial<Routes>;

/** The folder at the place of a restored project's, which the person has just confirmed. */
async function restoredFolder(projectId: string, controller: RouteContext["controller"]) {
  // A project that is unknown or in any other state gives null, which the caller reports as a
  // choice that was not reviewed.
  const project = (await controller.projectDetails()).find(({ id }) => id === projectId);
  if (project?.folder.state !== "restored") return null;
  const { root: path, identity } = await controller.inspectFolder(project.path);
  return identity ? { path, identity } : null;
}
