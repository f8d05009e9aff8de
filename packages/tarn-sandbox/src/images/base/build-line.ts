import type { ImageProgress } from "../image-state.ts";

/** Small numbers are padded to the width of the last one. */
const STEP = /^#\d+\s+\[\s*(?:stage-\S+\s+)?(\d+\/\d+)\]\s+(.*)$/;

/** What each instruction does, by the first of these that fits it. */
const LABELS: [RegExp, string][] = [
  [/tarn-warm|NIX_WARM/i, "Fetching Node for code search"],
  [/nix-env|NIX_BASE_PACKAGES/i, "Installing base tools into Nix"],
  [/install-nix|releases\.nixos\.org|nixbld/, "Installing Nix"],
  [/apt-get/, "Installing system packages"],
  [/^FROM/, "Downloading Ubuntu"],
];

/** The step that a line of a build's output begins; any other line leaves the one before. */
export function classifyBuildLine(
  line: string,
  before: Pick<ImageProgress, "label" | "step">,
): Pick<ImageProgress, "label" | "step"> {
  const found = STEP.exec(line);
  if (found) {
    const [, step, instruction] = found;
    const label = LABELS.find(([pattern]) => pattern.test(instruction!))?.[1] ?? "Building the base image";
    return { label, step: step! };
  }
  return /^#\d+\s+\[internal\] load metadata/.test(line) ? { label: "Resolving Ubuntu base image" } : before;
}
