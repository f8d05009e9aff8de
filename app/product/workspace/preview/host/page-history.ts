import type { PreviewMessage } from "#shared/preview-messages.ts";

type PageHistory = { history: readonly string[]; historyIndex: number };
type NavigationType = Extract<PreviewMessage, { type: "tarn:navigation" }>["navigationType"];

/** As many as browsers keep. A page can go on without end. */
const HISTORY_MAX = 50;

/** The history of a preview after its page went to an address by itself. */
export function withNavigation(
  { history, historyIndex }: PageHistory,
  address: string,
  type: NavigationType,
): PageHistory {
  if (type === "traverse") {
    const known = history.lastIndexOf(address);
    if (known !== -1) return { history, historyIndex: known };
  } else if (type !== "replace") {
    if (history[historyIndex] === address) return { history, historyIndex };
    const next = [...history.slice(0, historyIndex + 1), address].slice(-HISTORY_MAX);
    return { history: next, historyIndex: next.length - 1 };
  }
  return { history: history.with(historyIndex, address), historyIndex };
}
