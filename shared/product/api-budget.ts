const PAUSED = "New API work is paused: ";
const REVIEW = " Review Usage & budgets";

/** What the person reads where one of their budgets holds work back; the reason says which. */
export const budgetRefusal = (reason: string, then: string): string => `${PAUSED}${reason}.${REVIEW} ${then}.`;

/** The reason out of such a text, as "the daily API budget of $20.00 has been reached"; null for any other text. */
export function budgetReason(message: string | null): string | null {
  const start = message?.indexOf(PAUSED) ?? -1;
  const end = message?.indexOf(`.${REVIEW}`, start) ?? -1;
  return start < 0 || end < 0 ? null : message!.slice(start + PAUSED.length, end);
}
