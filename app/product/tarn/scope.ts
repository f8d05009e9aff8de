import type { TarnScope } from "#ipc/tarn.ts";

/** The scope as it goes into requests: without a project it is the whole device. */
export const scopeOf = (projectId: string | null): TarnScope => (projectId ? { projectId } : {});

/** Names a scope in what the window keeps. */
export const scopeName = (projectId: string | null): string => projectId ?? "device";
