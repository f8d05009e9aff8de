import { cutText } from "#shared/cut-text.ts";

const MAX_LEN = 72;

/** Makes the title of a pull request, or of a commit, of a request's first line. */
export function buildPrTitle(summary: string): string {
  // A request can consist of such signs alone.
  const title = summary.replace(/[.!?]+$/, "") || summary;
  if (title.length <= MAX_LEN) return title;
  const cut = cutText(title, MAX_LEN - 1);
  const lastSpace = cut.lastIndexOf(" ");
  return `${lastSpace > MAX_LEN / 2 ? cut.slice(0, lastSpace) : cut}…`;
}
