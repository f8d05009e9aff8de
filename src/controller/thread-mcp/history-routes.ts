/*
 * Saves a run's context window and lets it search and read its thread's history. The bodies go to
 * the stores unparsed, which check them under `withOwnBodyCheck`, and the routes give the stores'
 * errors an HTTP status.
 */
import type { ContextWindows } from "../storage/history/context-windows.ts";
import { HistoryNotFound, HistoryOffsetSplit } from "../storage/history/history-records.ts";
import type { ThreadHistory } from "../storage/history/thread-history.ts";
import type { Caller } from "./host/callers.ts";
import { HttpError, withOwnBodyCheck } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

type HistoryRoutesOptions = { history: ThreadHistory; contextWindows: ContextWindows };

/** What was said and done in the thread before, and what a run leaves behind when it begins a fresh context. */
export function historyRoutes({ history, contextWindows }: HistoryRoutesOptions): Route[] {
  return [
    toolRoute("POST /api/thread-mcp/context-window", (caller, body) =>
      withOwnBodyCheck(() => contextWindows.save(scopeOf(caller), body)).catch((error) => {
        // An error that already has a status keeps it. Every other failure to save becomes a 409,
        // with a general text if its message is empty.
        if (error instanceof HttpError) throw error;
        throw new HttpError(409, error.message || "Context archive failed.");
      }),
    ),
    toolRoute("POST /api/thread-mcp/history-search", (caller, body) =>
      withOwnBodyCheck(() => history.search(scopeOf(caller), body ?? {})),
    ),
    toolRoute("POST /api/thread-mcp/history-read", (caller, body) =>
      withOwnBodyCheck(() => history.read(scopeOf(caller), body ?? {})).catch((error) => {
        // A missing entry is a 404, a badly placed offset a 400.
        if (error instanceof HistoryNotFound) throw new HttpError(404, error.message);
        if (error instanceof HistoryOffsetSplit) throw new HttpError(400, error.message);
        throw error;
      }),
    ),
  ];
}

/**
 * Run and thread come from the identified caller, never from the body.
 */
const scopeOf = ({ run, threadId }: Caller) => ({ runId: run.id, threadId });
