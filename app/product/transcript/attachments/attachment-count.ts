import type { InjectionKey } from "vue";

/** Tells how much a run produced, for the map of its thread. */
export const attachmentCountKey: InjectionKey<(runId: string, count: number) => void> = Symbol("tarn.attachment-count");
