/*
 * Starts the application's controller on a temporary folder, grants it a repository that declares
 * a database service, and brings up a sandbox for one thread. Each step needs the one before: the
 * grant gives the project id, the thread needs the project, and the container is looked up once
 * the environment has started.
 */
import { randomUUID } from "node:crypto";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { APPLICATION_CONTROLLER, startController } from "./controller.ts";
import { docker, removeContainersOf } from "./docker-engine.ts";
import { createRepository } from "./repository.ts";

/**
 * The "@" in the password is deliberate test matter: the URL given back has to write it as "%40",
 * or it would read as the end of the login.
 */
const APPS = `services:
  db:
    image: test/postgres:15
    environment: {POSTGRES_USER: app, POSTGRES_PASSWORD: wo@l, POSTGRES_DB: shop}
    ports: [5432]
`;

/** A thread of the whole controller whose sandbox runs PostgreSQL. Whoever starts it ends it. */
export async function startDatabaseSandbox() {
  // The real path matters because `dataDir` is later searched for as text among Docker's mounts.
  const folder = await mkdtemp(join(await realpath(tmpdir()), "database-sandbox-"));
  const dataDir = join(folder, "controller");
  const controller = await startController(dataDir, { TARN_LOCAL_PROJECT_IMAGES: "0" }, APPLICATION_CONTROLLER);
  const threadId = randomUUID();
  const ask = <Reply>(operation: ControllerOperation, request: object = {}) =>
    controller.request<Reply>(operation, { threadId, ...request });
  const end = async () => {
    await controller.kill();
    await removeContainersOf(dataDir);
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  };
  try {
    const path = await createRepository(join(folder, "shop"), { "apps.yml": APPS });
    const { id: projectId } = await controller.request<{ id: string }>("grantFolder", { path });
    await ask("startThread", { projectId, intent: { prompt: "Go" }, place: "sandbox" });
    await ask("environmentStart");
    // Without `--no-trunc`, Docker shortens long mount paths and the search for `dataDir` could
    // miss.
    const containers = docker("ps", "--no-trunc", "--format", "{{.Names}} {{.Mounts}}").split("\n");
    const container = containers.find((line) => line.includes(dataDir))!.split(" ")[0]!;
    return { ask, container, end, url: "postgres://app:wo%40l@db:5432/shop" };
  } catch (error) {
    // The caller gets no `end` when the setup fails, so it is called here.
    await end();
    throw error;
  }
}
