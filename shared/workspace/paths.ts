import { z } from "zod";

export const WORKSPACE_PATH_MAX = 1_024;

const NOT_RELATIVE = "must be a relative workspace path";

/** The path of something to read. What it accepts beyond a writable path names no file: "a//b", "a/", "./a". */
export const workspacePathSchema = z
  .string()
  .refine((path) => path !== "" && staysInside(path) && isPortable(path), NOT_RELATIVE);

/** The path of something to make, change, move or remove. */
export const workspaceMutationPathSchema = z
  .string()
  .refine(
    (path) => staysInside(path) && isPortable(path) && path.split("/").every((name) => name !== "" && name !== "."),
    NOT_RELATIVE,
  );

/** The path of a folder to list; empty for the workspace's root. */
export const workspaceFolderPathSchema = z.string().refine(staysInside, "must be relative");

function staysInside(path: string): boolean {
  return path.length <= WORKSPACE_PATH_MAX && !path.startsWith("/") && !path.split("/").includes("..");
}

function isPortable(path: string): boolean {
  return !/[\\\0]/.test(path);
}
