import type { Tone } from "#kit/tones.ts";

const runTones = new Map<string, Tone>([
  ["running", "active"],
  ["done", "success"],
  ["failed", "danger"],
  ["awaiting", "attention"],
]);

export function runStatusTone(status: string): Tone {
  return runTones.get(status) ?? "neutral";
}

/** The tone of a pull request; an open one needs an update when it lacks newer commits. */
export function prStatusTone(status: string, needsUpdate = false): Tone {
  if (status === "merged") return "review";
  if (status === "closed") return "danger";
  return needsUpdate ? "attention" : "success";
}
