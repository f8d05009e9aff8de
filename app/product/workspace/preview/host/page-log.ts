import type { PreviewMessage, RequestBody, ResponseBody } from "#shared/preview-messages.ts";

type Told<Type> = Extract<PreviewMessage, { type: Type }>;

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

const CONSOLE_MAX = 500;
const NETWORK_MAX = 200;

let count = 0;

export function withConsoleCall(
  entries: readonly ConsoleEntry[],
  { level, args, ts }: Told<"tarn:console">,
): readonly ConsoleEntry[] {
  return [...entries, { id: `c${++count}`, level, args, ts }].slice(-CONSOLE_MAX);
}

export function withRequest(entries: readonly NetworkEntry[], told: Told<"tarn:network">): readonly NetworkEntry[] {
  if (!told.id) return entries;
  const known = entries.find(({ id }) => id === told.id);
  if (told.phase === "end" && known) {
    const ended = { ...known, ...endOf(told) };
    return entries.map((entry) => (entry === known ? ended : entry));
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
  const entry = told.phase === "start" ? { ...begun, ...startOf(told) } : { ...begun, ...endOf(told) };
  return [...entries, entry].slice(-NETWORK_MAX);
}

const startOf = ({
  method,
  url,
  requestHeaders,
  requestBody,
}: Extract<Told<"tarn:network">, { phase: "start" }>): Partial<NetworkEntry> => ({
  method,
  url,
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
