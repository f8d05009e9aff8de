/*
 * Makes thread and run records for tests, complete by default, in which the given `fields` replace
 * whatever they name.
 */
import type { LocalThreadSummary } from "#ipc/threads.ts";

type Run = NonNullable<LocalThreadSummary["latestRun"]>;

/**
 * The number fills the last eleven digits, so `threadId(7)` ends in 100000000007. The digit before
 * them is 1 for threads and 2 for projects, which keeps equal numbers apart.
 */
export const threadId = (number: number) => `3f2504e0-4f89-41d3-9a0c-1${String(number).padStart(11, "0")}`;
export const projectId = (number: number) => `3f2504e0-4f89-41d3-9a0c-2${String(number).padStart(11, "0")}`;

/** A thread as the controller lists it: "Thread 1" of the project 1, idle, changed just now. */
export function listedThread(number: number, fields: Partial<LocalThreadSummary> = {}): LocalThreadSummary {
  const now = new Date().toISOString();
  return {
    id: threadId(number),
    projectId: projectId(1),
    projectName: "App",
    projectSlug: "app",
    title: `Thread ${number}`,
    modeSetting: null,
    createdAt: now,
    updatedAt: now,
    archivedAt: null,
    latestRun: null,
    ...fields,
  };
}

export function listedRun(status: Run["status"], fields: Partial<Run> = {}): Run {
  return { id: "3f2504e0-4f89-41d3-9a0c-300000000000", status, prompt: "Fix the door", error: null, ...fields };
}
