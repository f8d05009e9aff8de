/** Whether the program that every engine process runs is there. The message is for the person. */
export type EngineBundle = {
  state: "missing" | "stale" | "ready";
  enginePath: string;
  builtAt: number | null;
  message: string;
};
