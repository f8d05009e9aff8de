/*
 * Leads Tarn's operations to the controller. Questions go as store entries straight to one of its
 * three parts, `tarn`, `tarnAutonomy` and `tarnWorkers`. Enabling, sending, settings, commands and
 * reviews are plain entries that go through methods of the controller itself.
 */
import { tarn } from "#ipc/tarn.ts";
import { tarnAutonomy } from "#ipc/tarn-autonomy.ts";
import { tarnWorkers } from "#ipc/tarn-workers.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

/**
 * `readTarnWorker` takes `threadId` and `maxChars` out of its request and passes the rest on as
 * `scope`. A field added to that request therefore ends up in the scope unless it is picked out
 * here too.
 */
export const tarnOperations = {
  tarnContext: storeEntry(tarn["tarn.context"].request, (controller, scope) => controller.tarn.context(scope)),
  enableTarn: entry(tarn["tarn.enable"].request, (controller, scope) => controller.enableTarn(scope)),
  sendToTarn: entry(tarn["tarn.send"].request, (controller, message) => controller.sendToTarn(message)),
  tarnOverview: storeEntry(tarn["tarn.overview"].request, (controller, scope) => controller.tarn.overview(scope)),
  tarnTeam: storeEntry(tarn["tarn.team"].request, (controller, scope) => controller.tarn.team(scope)),
  tarnAutonomyGet: storeEntry(tarnAutonomy["tarn.autonomy.get"].request, (controller, scope) =>
    controller.tarnAutonomy.view(scope),
  ),
  tarnAutonomySet: entry(tarnAutonomy["tarn.autonomy.set"].request, (controller, request) =>
    controller.tarnAutonomySet(request),
  ),
  tarnAutonomyCommand: entry(tarnAutonomy["tarn.autonomy.command"].request, (controller, command) =>
    controller.tarnAutonomyCommand(command),
  ),
  readTarnWorker: storeEntry(
    tarnWorkers["tarn.worker.read"].request,
    ({ tarnWorkers: workers }, { threadId, maxChars, ...scope }) => workers.read({ scope }, threadId, maxChars),
  ),
  reviewTarnWorker: entry(tarnWorkers["tarn.worker.review"].request, (controller, review) =>
    controller.reviewTarnWorker(review),
  ),
} satisfies OperationEntries;
