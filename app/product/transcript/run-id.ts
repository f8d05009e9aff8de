import type { InjectionKey, Ref } from "vue";

/** The run whose transcript the calling component stands in. */
export const runIdKey: InjectionKey<Readonly<Ref<string>>> = Symbol("tarn.transcript-run-id");
