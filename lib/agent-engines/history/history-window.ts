/** How much of a thread a new run is given. */
export type HistoryWindow = {
  /** What the runs beyond the minimum may take together, in estimated tokens. */
  keepRecentTokens: number;
  /** The latest runs that are kept whatever their size. */
  minRuns: number;
  /** The most finished runs that are replayed, with those that wait to be summarised. */
  fetchCap: number;
  /** From so many runs outside the window on they are summarised, in the background or before the next run. */
  foldMinRuns: number;
  foldNowRuns: number;
};

export type WindowPlan = {
  /** The place of the oldest run in the window, in the list of runs, oldest first. */
  keepFrom: number;
  overflow: number;
  fold: "none" | "background" | "dispatch";
};

const DEFAULT_HISTORY_WINDOW: HistoryWindow = {
  keepRecentTokens: 20_000,
  minRuns: 8,
  fetchCap: 60,
  foldMinRuns: 10,
  foldNowRuns: 20,
};

const SETTINGS: Record<keyof HistoryWindow, { variable: string; least: number }> = {
  keepRecentTokens: { variable: "TARN_HISTORY_KEEP_RECENT_TOKENS", least: 0 },
  minRuns: { variable: "TARN_HISTORY_MIN_RUNS", least: 0 },
  fetchCap: { variable: "TARN_HISTORY_FETCH_CAP", least: 1 },
  foldMinRuns: { variable: "TARN_HISTORY_FOLD_MIN_RUNS", least: 1 },
  foldNowRuns: { variable: "TARN_HISTORY_FOLD_NOW_RUNS", least: 1 },
};

/** The window as the environment sets it, then as `override` does. */
export function resolveHistoryWindow(override: Partial<HistoryWindow> = {}): HistoryWindow {
  const window = { ...DEFAULT_HISTORY_WINDOW, ...historyWindowFromEnv(process.env), ...override };
  for (const [name, { least }] of settings) window[name] = Math.max(window[name], least);
  return window;
}

function historyWindowFromEnv(environment: Readonly<Record<string, string | undefined>>): Partial<HistoryWindow> {
  const set: Partial<HistoryWindow> = {};
  for (const [name, { variable }] of settings) {
    const value = Number(environment[variable] ?? Number.NaN);
    if (Number.isFinite(value) && value >= 0) set[name] = Math.floor(value);
  }
  return set;
}

const settings = Object.entries(SETTINGS) as [keyof HistoryWindow, { variable: string; least: number }][];

/** Decides which runs are in the window, from the size of each in tokens, oldest first. */
export function planHistoryWindow(tokensOldestFirst: readonly number[], window: HistoryWindow): WindowPlan {
  const most = Math.max(window.minRuns, window.fetchCap - window.foldMinRuns);
  let keepFrom = tokensOldestFirst.length;
  for (let spent = 0; keepFrom > 0; keepFrom--) {
    const tokens = Math.max(0, tokensOldestFirst[keepFrom - 1]! || 0);
    const kept = tokensOldestFirst.length - keepFrom;
    if (kept >= most || (kept >= window.minRuns && spent + tokens > window.keepRecentTokens)) break;
    spent += tokens;
  }
  const fold = keepFrom >= window.foldNowRuns ? "dispatch" : keepFrom >= window.foldMinRuns ? "background" : "none";
  return { keepFrom, overflow: keepFrom, fold };
}
