import { plainTextPreview } from "../plain-preview.ts";
import { parseWakeupNotice, wakeupTitle } from "./wakeup-notice.ts";

/** One line that tells what a prompt asks, or what woke the agent in place of a prompt. */
export function promptPreview(prompt: string, max?: number): string {
  const notice = parseWakeupNotice(prompt);
  return plainTextPreview(notice ? wakeupTitle(notice) : prompt, max);
}
