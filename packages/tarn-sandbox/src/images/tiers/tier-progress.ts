import { cutText } from "#shared/cut-text.ts";

/** How the build of a project's image stands. */
export type TierProgress = {
  projectId: string;
  tier: "L1" | "L2";
  state: "building" | "ready" | "failed";
  /** For the person, of at most 300 characters. */
  label: string;
  /** As in "3/12". */
  step?: string;
};

const MAX_LABEL = 300;
const STEP = /^#\d+\s+\[\s*(?:\S+\s+)?((\d+)\/\d+)\]\s/;

export function progressLabel(text: string): string {
  return cutText(text, MAX_LABEL);
}

/** Tells of each further step that the lines of a build's output begin. Those of stages side by side never go back. */
export function buildSteps(onStep: (step: string) => void): (line: string) => void {
  let furthest = 0;
  return (line) => {
    const [, step, number] = STEP.exec(line) ?? [];
    if (step === undefined || Number(number) <= furthest) return;
    furthest = Number(number);
    onStep(step);
  };
}
