import { TERMINAL_MAX_COLS, TERMINAL_MAX_ROWS, TERMINAL_MIN_COLS, TERMINAL_MIN_ROWS } from "#ipc/terminal.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { terminalAbortError } from "./terminal-abort.ts";
import { createTerminalClient, type TerminalSession } from "./terminal-client.ts";

type TerminalView = { cols: number; rows: number; signal?: AbortSignal | undefined };

/** Opens shells for views of any size, also for one that is gone before its shell is there. */
export function createTerminalService(bridge: WindowBridge, client = createTerminalClient(bridge)) {
  return {
    async open(threadId: string, { cols, rows, signal }: TerminalView): Promise<TerminalSession> {
      if (signal?.aborted) throw terminalAbortError();
      const session = await client.open({ threadId, cols: allowedCols(cols), rows: allowedRows(rows) });
      if (signal?.aborted) {
        await session.close();
        throw terminalAbortError();
      }
      return { ...session, resize: (cols, rows) => session.resize(allowedCols(cols), allowedRows(rows)) };
    },

    /** Whether a program runs in one of the thread's shells, which would end with it. What can't be found out counts as one. */
    isAtWork: (threadId: string): Promise<boolean> =>
      callOperation(bridge, "terminal.isAtWork", { threadId }).then(
        ({ atWork }) => atWork,
        () => true,
      ),
  };
}

const allowedCols = (cols: number) => within(cols, TERMINAL_MIN_COLS, TERMINAL_MAX_COLS);
const allowedRows = (rows: number) => within(rows, TERMINAL_MIN_ROWS, TERMINAL_MAX_ROWS);

/** A hidden view measures no size at all (NaN), which counts as the smallest. */
function within(size: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, Math.floor(size) || min));
}
