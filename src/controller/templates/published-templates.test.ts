import { readdirSync } from "node:fs";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { templates } from "#ipc/templates.ts";
import { runGit } from "#test/repository.ts";
import { temporaryController } from "#test/temporary-controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ProjectRefused } from "../storage/projects.ts";

test("the published templates are listed by name, each with something to ask for", async () => {
  const controller = await temporaryController();
  const listed = templates["templates.list"].reply.parse(await controller.listTemplates());
  expect(listed.map(({ name }) => name)).toEqual(["Blank project", "Marketing site", "TanStack Starter", "Todo app"]);
  expect(listed.map(({ examplePrompts }) => examplePrompts.length)).toEqual([3, 3, 3, 3]);
  await expect(controller.createProjectFromTemplate("stock-tracker", await temporaryFolder())).rejects.toEqual(
    new ProjectRefused("That template is not published."),
  );
});

test("a blank project begins with a commit of Tarn's, beside a folder that has its name", async () => {
  const controller = await temporaryController();
  const parent = await temporaryFolder();
  await mkdir(join(parent, "blank-project"));
  const { project, thread } = await controller.createProjectFromTemplate("blank", parent);
  const root = join(parent, "blank-project-2");
  expect(project).toMatchObject({ name: "Blank project", repoDirs: null, grant: { hostPath: root, kind: "git" } });
  expect(thread).toMatchObject({ projectId: project.id, title: "Blank project", starterKind: "template" });
  expect(runGit(root, "log", "--format=%an, %cn: %s", "--name-only", "main")).toBe(
    "Tarn, Tarn: chore: initialize blank project\n\n.gitignore\nAGENTS.md\nREADME.md\n",
  );
  expect(readdirSync(join(parent, "blank-project"))).toEqual([]);
});

test("an apps file gets the values that the person set, and the usual ones for the rest", async () => {
  const controller = await temporaryController();
  const parent = await temporaryFolder();
  await controller.settings.set("templates.development-values", { POSTGRES_PASSWORD: "mine" });
  const { project } = await controller.createProjectFromTemplate("tanstack-starter", parent);
  const text = await readFile(join(parent, "tanstack-starter/tarn.apps.yml"), "utf8");
  expect(text).toContain('DATABASE_URL: "postgres://app:mine@postgres:5432/app"');
  expect(text).not.toContain("${");
  // Threads go by it from the start.
  expect(await controller.projectAppsYaml(project.id)).toMatchObject({ state: "found", services: ["postgres"] });

  await controller.settings.set("templates.development-values", { POSTGRES_PASSWORD: '"; rm' });
  await expect(controller.createProjectFromTemplate("blank", parent)).rejects.toThrow("templates.development-values");
});

test("without git there is a sentence, and no folder", async () => {
  const controller = await temporaryController();
  const parent = await temporaryFolder();
  vi.stubEnv("PATH", "");
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const template of ["blank", "todo-app"])
    await expect(controller.createProjectFromTemplate(template, parent)).rejects.toThrow(
      "Install Git to use a template.",
    );
  expect(readdirSync(parent)).toEqual([]);
});

test("a close in the middle leaves neither folder nor project", async () => {
  const controller = await temporaryController();
  const parent = await temporaryFolder();
  const making = controller.createProjectFromTemplate("todo-app", parent);
  const made = expect(making).rejects.toThrow("Tarnwick closed while making the project from the template.");
  while (readdirSync(parent).length === 0) await setImmediate();
  await controller.close();
  await made;
  expect(readdirSync(parent)).toEqual([]);
});
