import { INPUT_VALID_MS } from "./input-pass.ts";

/**
 * Has a page note when the person pressed something in it. A window that is opened with a press uses it up for the browser,
 * so afterwards nothing else tells of it.
 */
export const NOTE_PRESSES = `
addEventListener("click", () => {
  if (navigator.userActivation.isActive) globalThis.pressedAt = performance.now();
}, true);
`;

/** Whether there was one just now. Each is told once. */
export const TAKE_PRESS = `{
  const isRecent = performance.now() - globalThis.pressedAt < ${INPUT_VALID_MS};
  delete globalThis.pressedAt;
  isRecent;
}`;
