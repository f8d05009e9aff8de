import { z } from "zod";

/** "sandbox": the thread's own copy of the project in a container; "directory": the project's folder itself. */
export const workspacePlaceSchema = z.enum(["sandbox", "directory"]);
export type WorkspacePlace = z.infer<typeof workspacePlaceSchema>;

const MAX_START_DIR = 1_024;

/** The folder inside the project's folder in which a "directory" thread starts; empty for the project's folder. */
export const workspaceStartDirSchema = z
  .string()
  .refine(isFolderInside, "The start folder must be a folder inside the project, written relative to it.");

function isFolderInside(path: string): boolean {
  if (path === "") return true;
  if (path.length > MAX_START_DIR || /[\\\0]/.test(path)) return false;
  return path.split("/").every((segment) => segment !== "" && segment !== "." && segment !== "..");
}
