import { inject } from "vue";
import { DEFAULT_PREFERENCES } from "#ipc/app.ts";
import { productServicesKey } from "../shell/services/host/product-services.ts";

/** What the person wants to see at once in a transcript. */
export function useTranscriptPreferences(): () => { showThinking: boolean; showDiffs: boolean } {
  const services = inject(productServicesKey, null);
  return () => services?.preferences.conversation.value ?? DEFAULT_PREFERENCES;
}
