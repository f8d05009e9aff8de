/** Reports what went wrong and reached no caller. */
export type Log = (message: string, detail?: unknown) => void;
