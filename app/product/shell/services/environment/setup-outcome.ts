import type { Tone } from "#kit/tones.ts";

export type SetupOutcome = { state: "succeeded" | "failed" | "incomplete" | "not-run"; label: string };

/** The sandbox closes each setup with its end time, exit code and duration. */
const END_MARKER = /^@@TWK_SETUP_END \d+ (\d+) \d+$/gm;

export const outcomeTones: Record<SetupOutcome["state"], Tone> = {
  succeeded: "success",
  failed: "danger",
  incomplete: "attention",
  "not-run": "neutral",
};

/** How a setup went, as its log tells. */
export function setupOutcome(log: string): SetupOutcome {
  const exitCode = [...log.matchAll(END_MARKER)].at(-1)?.[1];
  if (exitCode === undefined) {
    return log.trim() ? { state: "incomplete", label: "incomplete" } : { state: "not-run", label: "not run" };
  }
  return Number(exitCode) === 0
    ? { state: "succeeded", label: "succeeded" }
    : { state: "failed", label: `failed (exit ${exitCode})` };
}
