import { once } from "node:events";
import { setTimeout as delay } from "node:timers/promises";

export type TraceEvent = { name: string; pid: number; tid: number; tdur?: number; args: { name?: string } };

/** What has to be traced of a browser to know how long its pages work. */
export const TASKS = ["toplevel"];

/** The longest that a page of the browser worked without a pause, in milliseconds. */
export async function longestTask(devTools: string, lookMs: number): Promise<number> {
  const socket = new WebSocket(devTools);
  await once(socket, "open");
  const events: TraceEvent[] = [];
  const complete = Promise.withResolvers<void>();
  socket.addEventListener("message", ({ data }) => {
    const { method, params } = JSON.parse(data);
    if (method === "Tracing.dataCollected") events.push(...params.value);
    if (method === "Tracing.tracingComplete") complete.resolve();
  });
  const traceConfig = { includedCategories: TASKS };
  socket.send(
    JSON.stringify({ id: 1, method: "Tracing.start", params: { transferMode: "ReportEvents", traceConfig } }),
  );
  await delay(lookMs);
  socket.send(JSON.stringify({ id: 2, method: "Tracing.end" }));
  await complete.promise;
  socket.close();
  return longestTaskIn(events);
}

/** Only the time counts in which a page had a processor, so that a busy machine makes none slow. */
export function longestTaskIn(events: readonly TraceEvent[]): number {
  const threadOf = ({ pid, tid }: TraceEvent) => `${pid}:${tid}`;
  const isPage = ({ name, args }: TraceEvent) => name === "thread_name" && args.name === "CrRendererMain";
  const pages = new Set(events.filter(isPage).map(threadOf));
  const tasks = events.filter((event) => event.name === "ThreadControllerImpl::RunTask" && pages.has(threadOf(event)));
  if (tasks.length === 0) throw new Error("The browser told nothing of its pages' work.");
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur / 1_000));
}
