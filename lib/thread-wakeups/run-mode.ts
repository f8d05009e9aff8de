/**
 * The mode in which a wake-up runs. It is never stronger than that of the run that set it, nor than the thread allows.
 */
export function wakeupRunMode({
  setterMode,
  threadModeSetting,
}: {
  setterMode: string | null;
  threadModeSetting: string | null;
}): "asking" | "planning" | "implementing" {
  if (threadModeSetting === "asking" || threadModeSetting === "planning") return threadModeSetting;
  return setterMode === "implementing" || setterMode === "planning" ? setterMode : "asking";
}
