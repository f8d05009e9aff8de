import { z } from "zod";
import { LOCAL_PROJECT_NAME_MAX, projects } from "#ipc/projects.ts";
import { templates } from "#ipc/templates.ts";
import { uuidSchema } from "#shared/ids.ts";
import { startStarter } from "../templates/start-starter.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput } from "./entry.ts";

const project = z.strictObject({ projectId: uuidSchema });
/** A path that main's own folder chooser gave. */
const chosenPath = z.string().min(1).max(4_096);

export const projectOperations = {
  reconnectProject: entry(
    project.extend({ path: chosenPath, expected: z.strictObject({ device: z.string(), inode: z.string() }) }),
    ({ operations }, { projectId, path, expected }) => operations.projects.reconnectProject(projectId, path, expected),
  ),
  grantFolder: entry(
    z.strictObject({
      path: chosenPath,
      includeUntracked: z.boolean().optional(),
      name: projects["projects.choose"].request.shape.name,
    }),
    ({ operations }, { path, ...choices }) => operations.projects.grantFolder(path, choices),
  ),
  projectBranches: entry(project, ({ operations }, { projectId }) => operations.projects.projectBranches(projectId)),
  listProjects: entry(noInput, ({ operations }) => operations.projects.listProjects()),
  getProject: entry(project, ({ operations }, { projectId }) => operations.projects.getProject(projectId)),
  inspectProject: entry(project, ({ operations }, { projectId }) => operations.projects.inspectProject(projectId)),
  inspectFolder: entry(z.strictObject({ path: chosenPath }), ({ operations }, { path }) =>
    operations.projects.inspectFolder(path),
  ),
  assertProjectGrant: entry(project, ({ operations }, { projectId }) =>
    operations.projects.assertProjectGrant(projectId),
  ),
  projectDetails: entry(noInput, ({ operations }) => operations.projects.projectDetails()),
  projectAppsYaml: entry(project, ({ operations }, { projectId }) =>
    operations.environmentConfigs.projectAppsYaml(projectId),
  ),
  renameProject: entry(
    // Loose, since white space around a name does not count; the store has the rule and its sentence.
    project.extend({ name: z.string().max(4 * LOCAL_PROJECT_NAME_MAX) }),
    ({ operations }, { projectId, name }) => operations.projects.renameProject(projectId, name),
  ),
  setDefaultProject: entry(project, ({ operations }, { projectId }) =>
    operations.projects.setDefaultProject(projectId),
  ),
  setProjectIncludeUntracked: entry(
    projects["projects.setIncludeUntracked"].request,
    ({ operations }, { projectId, includeUntracked }) =>
      operations.projects.setProjectIncludeUntracked(projectId, includeUntracked),
  ),
  removeProject: entry(project, ({ operations }, { projectId }) => operations.projects.removeProject(projectId)),
  listTemplates: entry(noInput, ({ operations }) => operations.projects.listTemplates()),
  createProjectFromTemplate: entry(
    templates["templates.use"].request.extend({ parentPath: chosenPath }),
    async ({ operations }, { templateId, parentPath }, execution) => {
      const made = await operations.projects.createProjectFromTemplate(templateId, parentPath);
      if (execution) startStarter(execution, made.thread.id);
      return made;
    },
  ),
} satisfies OperationEntries;
