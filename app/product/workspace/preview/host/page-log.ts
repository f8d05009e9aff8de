import type { PreviewMessage, RequestBody, ResponseBody } from "#shared/preview-messages.ts";

type Told<Type> = Extract<PreviewMessage, { type: Type }>;

export type PageError = { message: string; source: string; path: string; timestamp: number };

export type ConsoleEntry = { id: string } & Pick<Told<"tarn:console">, "level" | "args" | "ts">;

/** A request of the page. What only its answer tells is null until then. */
export type NetworkEntry = {
  id: string;
  method: string;
  url: string;
  status: number | null;
  ok: boolean | null;
  durationMs: number | null;
  error: string | null;
  startedAt: number;
  endedAt: number | null;
  requestHeaders: Readonly<Record<string, string>>;
  requestBody: RequestBody | null;
  responseHeaders: Readonly<Record<string, string>>;
  responseBody: ResponseBody | null;
};

const ERRORS_MAX = 500;
const CONSOLE_MAX = 500;
const NETWORK_MAX = 200;
/** In characters, for one log. A page may tell whatever it likes, and the window holds the logs of many. */
const LOG_SIZE_MAX = 20_000_000;

/** What a page tells of itself beside what it shows. */
export type PageLog = {
  pageErrors: readonly PageError[];
  consoleEntries: readonly ConsoleEntry[];
  networkEntries: readonly NetworkEntry[];
};
export const NOTHING_TOLD: PageLog = { pageErrors: [], consoleEntries: [], networkEntries: [] };

export const joinedLog = (earlier: PageLog, { pageErrors, consoleEntries, networkEntries }: PageLog): PageLog => ({
  pageErrors: latest([...earlier.pageErrors, ...pageErrors], ERRORS_MAX),
  consoleEntries: latest([...earlier.consoleEntries, ...consoleEntries], CONSOLE_MAX),
  networkEntries: latest([...earlier.networkEntries, ...networkEntries], NETWORK_MAX),
});

let count = 0;

const sizes = new WeakMap<object, number>();

function sizeOf(entry: object): number {
  const size = sizes.get(entry) ?? JSON.stringify(entry).length;
  sizes.set(entry, size);
  return size;
}

/** The end of a log, as far as there is room for it. The last entry always has a place. */
function latest<Entry extends object>(entries: readonly Entry[], max: number): readonly Entry[] {
  const kept = entries.slice(-max);
  let size = 0;
  const tooOld = kept.findLastIndex((entry) => {
    size += sizeOf(entry);
    return size > LOG_SIZE_MAX;
  });
  return kept.slice(Math.min(tooOld + 1, kept.length - 1));
}

export const withError = (errors: readonly PageError[], error: PageError): readonly PageError[] =>
  latest([...errors, error], ERRORS_MAX);

export function withConsoleCall(
  entries: readonly ConsoleEntry[],
  { level, args, ts }: Told<"tarn:console">,
): readonly ConsoleEntry[] {
  return latest([...entries, { id: `c${++count}`, level, args, ts }], CONSOLE_MAX);
}

/** Pages name addresses as seen from their own, which has to be known for as long as the request is. */
export function withRequest(
  entries: readonly NetworkEntry[],
  told: Told<"tarn:network">,
  page: string,
): readonly NetworkEntry[] {
  if (!told.id) return entries;
  const known = entries.find(({ id }) => id === told.id);
  if (told.phase === "end" && known) {
    const ended = { ...known, ...endOf(told) };
    return latest(
      entries.map((entry) => (entry === known ? ended : entry)),
      NETWORK_MAX,
    );
  }
  const begun: NetworkEntry = {
    id: told.id,
    method: "",
    url: "",
    status: null,
    ok: null,
    durationMs: null,
    error: null,
    startedAt: told.ts,
    endedAt: null,
    requestHeaders: {},
    requestBody: null,
    responseHeaders: {},
    responseBody: null,
  };
  const entry = told.phase === "start" ? { ...begun, ...startOf(told, page) } : { ...begun, ...endOf(told) };
  return latest([...entries, entry], NETWORK_MAX);
}

const startOf = (
  { method, url, requestHeaders, requestBody }: Extract<Told<"tarn:network">, { phase: "start" }>,
  page: string,
): Partial<NetworkEntry> => ({
  method,
  url: URL.parse(url, page)?.href ?? url,
  requestHeaders,
  requestBody,
});

const endOf = (told: Extract<Told<"tarn:network">, { phase: "end" }>): Partial<NetworkEntry> => ({
  status: told.status,
  ok: told.ok,
  durationMs: told.durationMs,
  error: told.error ?? null,
  endedAt: told.ts,
  ...(told.responseHeaders && { responseHeaders: told.responseHeaders }),
  ...(told.responseBody && { responseBody: told.responseBody }),
});
