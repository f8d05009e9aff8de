import { type InjectionKey, inject } from "vue";
import type { ThreadWorkspace } from "./thread-workspace.ts";

export const threadWorkspaceKey: InjectionKey<ThreadWorkspace> = Symbol("tarn.thread-workspace");

/** The tools of the thread that the calling component belongs to; null outside of a thread's page. */
export const useThreadWorkspace = (): ThreadWorkspace | null => inject(threadWorkspaceKey, null);
