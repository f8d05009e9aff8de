import { z } from "zod";
import { DOCKER_DISK_FULL, saysDiskFull } from "#sandbox/adapters/docker/docker-program.ts";
import { DISK_FULL } from "#shared/disk-full.ts";
import { isInCloud } from "./paths.ts";

const READ_ONLY = "The disk is read-only. Make it writable, then try again.";

/** What a Mac answers whoever may not look into the person's documents, downloads or outer disks. */
export const PROTECTED_FOLDER =
  "macOS does not let Tarnwick read this folder. Allow it in System Settings → Privacy & Security → Files and Folders, then try again.";

const IN_CLOUD = "A file is in iCloud and does not come from there now. Have Finder download it, then try again.";

const DAMAGED =
  "The database with your threads is damaged. Go to Settings → Backups to restore a backup. The damaged data is kept beside it.";

/** By what the system and SQLite call them. */
const DISK_PROBLEMS: Record<string | number, string> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  EROFS: READ_ONLY,
  13: DISK_FULL,
  8: READ_ONLY,
  11: DAMAGED,
  26: DAMAGED,
  // No room for the file that lies beside an open database.
  4874: DISK_FULL,
};

/** Says for the person what a failure of the system means here. Callers get the failure as it is. */
export function explained(failure: unknown, sentence: string): unknown {
  return failure instanceof Error ? Object.assign(failure, { sentence }) : failure;
}

/**
 * What the person reads of a failure: its own message unless it was explained, and for a disk that takes nothing what
 * they can do.
 */
export function sentenceOf(error: unknown, otherwise: string): string {
  // Its own message is JSON for developers.
  if (error instanceof z.ZodError) return error.issues.map((issue) => issue.message).join(" ");
  if (!(error instanceof Error)) return otherwise;
  const {
    code = "",
    errcode = 0,
    sentence,
    syscall = "",
  } = error as Partial<Record<"code" | "sentence" | "syscall", string>> & { errcode?: number };
  if (sentence) return sentence;
  if (isInCloud(error)) return IN_CLOUD;
  if (code === "EPERM" && ["open", "opendir", "scandir"].includes(syscall)) return PROTECTED_FOLDER;
  const problem = DISK_PROBLEMS[code] ?? DISK_PROBLEMS[errcode] ?? DISK_PROBLEMS[errcode & 0xff];
  if (problem) return problem;
  // Docker keeps its data on a disk of its own, and tells of it only in words.
  if (saysDiskFull(error.message)) return error.message.includes("ENOSPC") ? DISK_FULL : DOCKER_DISK_FULL;
  return error.message || otherwise;
}
