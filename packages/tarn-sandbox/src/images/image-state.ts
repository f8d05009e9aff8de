export type ImageProgress = {
  label: string;
  /** As in "3/12". */
  step?: string;
  /** In milliseconds since the epoch. */
  startedAt: number;
};

/** How the making of an image stands. */
export type ImageState =
  | { phase: "building"; detail: string; progress: ImageProgress }
  | { phase: "ready" | "unknown" | "error"; detail: string | null };
