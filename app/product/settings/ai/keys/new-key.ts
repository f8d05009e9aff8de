import { computed, type Ref, ref } from "vue";
import type { ApiCredentialSummary } from "#ipc/ai-credentials.ts";
import { CREDENTIAL_INPUT_LIMITS, PROVIDER_LABELS, type Provider } from "#shared/engines/provider-catalog.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";

export type NewKey = { provider: Provider; label: string; value: string; baseUrl?: string };

type NewKeyOptions = {
  create: (key: NewKey) => Promise<ApiCredentialSummary>;
  saving: Ref<boolean>;
  onSaved: () => unknown;
};

/** What the person types for a new key. The key itself is kept nowhere else, and here until it is saved. */
export function createNewKey(provider: Provider, { create, saving, onSaved }: NewKeyOptions) {
  const label = ref(`${PROVIDER_LABELS[provider]} key`);
  const value = ref("");
  const baseUrl = ref("");
  const error = ref<string | null>(null);

  /** What keeps the key from being saved. */
  const missing = computed(() => {
    if (label.value.trim() === "") return "Enter a label first.";
    if (value.value.trim() === "") return "Enter the key first.";
    if (provider === "custom-openai" && baseUrl.value.trim() === "") return "Enter your server’s address first.";
    return value.value.length > CREDENTIAL_INPUT_LIMITS.value ? "This is too long for a key." : null;
  });
  const baseUrlError = computed(() => {
    const text = baseUrl.value.trim();
    return text === "" || (/^https?:\/\//i.test(text) && URL.canParse(text))
      ? null
      : "Enter an address with http:// or https://.";
  });

  async function save(): Promise<void> {
    if (saving.value || missing.value || baseUrlError.value) return;
    const address = baseUrl.value.trim();
    saving.value = true;
    error.value = null;
    try {
      // White space around the key is left out where the key is used.
      await create({
        provider,
        label: label.value.trim(),
        value: value.value,
        ...(address && { baseUrl: address }),
      });
      value.value = "";
      onSaved();
    } catch (failure) {
      error.value = failureMessage(failure, "The key could not be saved.");
    } finally {
      saving.value = false;
    }
  }

  return { label, value, baseUrl, baseUrlError, missing, error, save };
}
