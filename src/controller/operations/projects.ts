/*
 * Gives each project operation its input schema and passes the checked input on. Reading and
 * changing a project's record, such as its name or whether it is the default, goes straight to the
 * project store. Work that touches folders, branches, commands or templates goes through methods
 * of the controller, as does removing a project. Creating a project from a template is the one
 * operation with a second step, which needs a running execution.
 */
import { z } from "zod";
import { LOCAL_PROJECT_NAME_MAX, projects as requests } from "#ipc/projects.ts";
import { templates } from "#ipc/templates.ts";
import { uuidSchema } from "#shared/ids.ts";
import { startStarter } from "../execution/sandboxes/start-starter.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput, storeEntry } from "./entry.ts";

/**
 * Strict, and it stays so when extended, so an unknown key is refused and not silently dropped.
 */
const project = z.strictObject({ projectId: uuidSchema });
/** A path that main's own folder chooser gave. */
const chosenPath = z.string().min(1).max(4_096);

/**
 * The satisfies clause at the end checks every entry but keeps the exact names and types, which a
 * type annotation would widen.
 */
export const projectOperations = {
  reconnectProject: entry(
    project.extend({ path: chosenPath, expected: z.strictObject({ device: z.string(), inode: z.string() }) }),
    (controller, { projectId, path, expected }) => controller.reconnectProject(projectId, path, expected),
  ),
  grantFolder: entry(
    z.strictObject({
      path: chosenPath,
      includeUntracked: z.boolean().optional(),
      name: requests["projects.choose"].request.shape.name,
    }),
    (controller, { path, ...choices }) => controller.grantFolder(path, choices),
  ),
  projectBranches: entry(project, (controller, { projectId }) => controller.projectBranches(projectId)),
  listProjects: storeEntry(noInput, ({ projects }) => projects.list()),
  getProject: storeEntry(project, ({ projects }, { projectId }) => projects.get(projectId)),
  inspectProject: entry(project, (controller, { projectId }) => controller.inspectProject(projectId)),
  inspectFolder: entry(z.strictObject({ path: chosenPath }), (controller, { path }) => controller.inspectFolder(path)),
  assertProjectGrant: entry(project, (controller, { projectId }) => controller.assertProjectGrant(projectId)),
  projectDetails: entry(noInput, (controller) => controller.projectDetails()),
  projectAppsYaml: entry(project, (controller, { projectId }) => controller.projectAppsYaml(projectId)),
  useProjectAppsYaml: entry(project, (controller, { projectId }) => controller.useProjectAppsYaml(projectId)),
  projectCommands: entry(requests["projects.commands"].request, (controller, scope) =>
    controller.projectCommands(scope),
  ),
  renameProject: storeEntry(
    // Loose, since white space around a name does not count; the store has the rule and its sentence.
    project.extend({ name: z.string().max(4 * LOCAL_PROJECT_NAME_MAX) }),
    ({ projects }, { projectId, name }) => projects.rename(projectId, name),
  ),
  setDefaultProject: storeEntry(project, ({ projects }, { projectId }) => projects.setDefault(projectId)),
  setProjectIncludeUntracked: storeEntry(
    requests["projects.setIncludeUntracked"].request,
    ({ projects }, { projectId, includeUntracked }) => projects.setIncludeUntracked(projectId, includeUntracked),
  ),
  removeProject: entry(project, (controller, { projectId }) => controller.removeProject(projectId)),
  listTemplates: entry(noInput, (controller) => controller.listTemplates()),
  createProjectFromTemplate: entry(
    templates["templates.use"].request.extend({ parentPath: chosenPath }),
    async (controller, { templateId, parentPath }, execution) => {
      // This has to finish first, since the starter needs the id of the thread made here. If it
      // throws, no starter is begun.
      const made = await controller.createProjectFromTemplate(templateId, parentPath);
      // Nothing here waits for the starter, so the reply does not depend on how it ends. Without
      // an execution the project and its thread are still made and returned, just with no starter
      // begun.
      if (execution) startStarter(execution, made.thread.id);
      return made;
    },
  ),
} satisfies OperationEntries;
