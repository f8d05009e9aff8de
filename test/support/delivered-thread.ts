/*
 * Sets up real git repositories under one project root, starts a thread on that project, prepares
 * its workspace copy and takes its first run to done. A LocalDelivery then works on that thread
 * with a real git writer, while a FakeGithub answers in place of GitHub. Its alerts and log lines
 * land in arrays that the test gets back beside the controller, so one returned object holds
 * everything to act on and check.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { DeliveryState } from "#ipc/delivery.ts";
import { operations } from "#ipc/operations.ts";
import { createGitWriter } from "../../src/controller/delivery/git-writer.ts";
import type { LocalDeliveryOptions } from "../../src/controller/delivery/local-delivery.ts";
import { LocalDelivery } from "../../src/controller/delivery/local-delivery.ts";
import type { InboxAlert } from "../../src/controller/storage/notifications.ts";
import { FakeGithub } from "./github-cli.ts";
import { addProject } from "./projects.ts";
import { createRepository, runGit } from "./repository.ts";
import { temporaryController } from "./temporary-controller.ts";
import { temporaryFolder } from "./temporary-folder.ts";

type Files = Record<string, string | null>;

/** Writes files below the folder; null removes one. */
export async function change(folder: string, files: Files): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    const file = join(folder, path);
    // Without the force option this rejects when the file is not there, so removing a wrong path
    // fails the test.
    if (content === null) await rm(file);
    else {
      await mkdir(dirname(file), { recursive: true });
      await writeFile(file, content);
    }
  }
}

/** A thread with a copy of a folder that holds these repositories, by their folders, and the delivery of its work. */
export async function deliveredThread(
  repositories: Record<string, Record<string, string>>,
  options: Partial<LocalDeliveryOptions> = {},
) {
  const folder = await temporaryFolder();
  const root = join(folder, "shop");
  await mkdir(root);
  for (const [dir, files] of Object.entries(repositories)) {
    // An empty dir makes the root itself the repository. It then ignores lib/, unless the given
    // files bring a .gitignore, which replaces this one because it is spread later.
    await createRepository(join(root, dir), dir === "" ? { ".gitignore": "lib/\n", ...files } : files);
    // The identity goes into the repository's own configuration, so it needs no global one; the
    // git writer below gets the temporary folder as HOME.
    runGit(join(root, dir), "config", "user.name", "Ada");
    runGit(join(root, dir), "config", "user.email", "ada@example.com");
  }
  const controller = await temporaryController();
  const project = await addProject(controller.database, root);
  const { thread, firstRun } = controller.threads.start({
    threadId: crypto.randomUUID(),
    projectId: project.id,
    intent: { prompt: "Sell hats, please!" },
    place: "sandbox",
  });
  const { hostPath: copy } = await controller.prepareWorkspace(thread.id);
  for (const status of ["preparing", "running", "done"] as const) controller.runs.transition(firstRun.id, status);
  const github = new FakeGithub();
  const log: string[] = [];
  const alerts: InboxAlert[] = [];
  // Options are spread last and replace these defaults. A test that passes its own alert or log
  // leaves the returned array empty.
  const delivery = new LocalDelivery({
    controller,
    git: createGitWriter({ env: { ...process.env, HOME: folder } }),
    gh: github.cli,
    writeMessage: async () => null,
    alert: (alert) => void alerts.push(alert),
    changed: () => {},
    log: (message) => void log.push(message),
    ...options,
  });
  return {
    controller,
    delivery,
    root,
    copy,
    threadId: thread.id,
    github,
    log,
    alerts,
    git: (dir: string, ...argv: string[]) => runGit(join(root, dir), ...argv).trim(),
    /** The state of each repository, as a window can read it. */
    async state() {
      // Parsing with the reply schema makes a state that could not be sent as a reply fail here.
      const state = operations["delivery.state"].reply.parse(await delivery.state(thread.id));
      return (state as Extract<DeliveryState, { kind: "git" }>).repos;
    },
  };
}
