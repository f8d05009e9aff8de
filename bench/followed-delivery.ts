/*
 * Compares two looks at a thread's delivery that differ only in how many files the project has, to
 * show whether the cost of a look follows the size of the project or that of the work. Each side
 * has its own repository, controller and prepared workspace. The calls are nested, so both stay
 * open while the rounds take turns, and the larger is closed first.
 */
import { randomUUID } from "node:crypto";
import { dirname, join } from "node:path";
import { createGitWriter } from "../src/controller/delivery/git-writer.ts";
import { LocalDelivery } from "../src/controller/delivery/local-delivery.ts";
import { Controller } from "../src/controller/facade/controller.ts";
import { addProject } from "../test/support/projects.ts";
import { type Benchmark, byTurns, timeOf } from "./benchmark.ts";
import { withRepository } from "./workspace-copy.ts";

const ROUNDS = 21;
const FEW = 200;

export const followedDelivery: Benchmark = {
  name: "looking again how far the work of a thread with 20,000 unchanged files has come home, against the same with 200",
  limit: 1.5,
  // Undefined leaves the number of files to withRepository's default.
  run: () =>
    withDelivery(FEW, (lookAtFew) =>
      withDelivery(undefined, async (lookAtMany) => {
        // One look at each goes untimed, so that what only a first look does counts on neither
        // side.
        await lookAtFew();
        await lookAtMany();
        return byTurns(ROUNDS, { floor: () => timeOf(lookAtFew), measured: () => timeOf(lookAtMany) });
      }),
    ),
};

/** Runs the action with a thread of a project with so many files, and gives it the look that its window takes. */
function withDelivery<Result>(
  files: number | undefined,
  action: (look: () => Promise<unknown>) => Promise<Result>,
): Promise<Result> {
  return withRepository(async (root) => {
    // Beside the repository, not in it, so the controller's own files never show up among the
    // project's.
    const controller = await Controller.open(join(dirname(root), "controller"));
    try {
      const { id: projectId } = await addProject(controller.database, root);
      const threadId = randomUUID();
      controller.threads.start({ threadId, projectId, intent: { prompt: "Sell hats" }, place: "sandbox" });
      await controller.prepareWorkspace(threadId);
      const delivery = new LocalDelivery({
        controller,
        git: createGitWriter(),
        gh: () => Promise.reject(new Error("Nobody asks GitHub.")),
        writeMessage: async () => null,
        alert: () => {},
        changed: () => {},
        log: console.error,
      });
      // Without `await` the controller would be closed while the action still used it.
      return await action(() => delivery.state(threadId, { isFollowed: true }));
    } finally {
      await controller.close();
    }
  }, files);
}
