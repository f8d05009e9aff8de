import { lstat } from "node:fs/promises";
import type { Database } from "../../src/controller/storage/database.ts";
import type { Project } from "../../src/controller/storage/projects.ts";
import { Projects } from "../../src/controller/storage/projects.ts";

/** Makes the folder a project, as if the person had chosen it. */
export async function addProject(database: Database, folder: string): Promise<Project> {
  const identity = await lstat(folder, { bigint: true });
  return new Projects(database).upsert({ root: folder, source: "folder", remoteHost: null }, identity);
}
