/** Ends a process and all that it started. */
export function endGroup(pid: number): void {
  try {
    process.kill(-pid, "SIGKILL");
  } catch {} // It has ended.
}
