import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { LocalModelOption, ProviderDetail, ProviderStatus } from "#ipc/provider.ts";

/** A model as a provider lists it, ready unless the test says otherwise. */
export function model(value: string, fields: Partial<LocalModelOption> = {}): LocalModelOption {
  const modelId = value.split(/[:/]/).at(-1)!;
  return {
    value,
    provider: "codex",
    modelId,
    label: modelId.toUpperCase(),
    searchText: modelId,
    groupLabel: "Codex",
    order: 0,
    availability: { state: "ready" },
    ...fields,
  };
}

/** What `provider.status` answers when these providers say this; the others are not installed. */
export function providerStatus(
  details: Partial<Record<ProviderDetail["provider"], Partial<ProviderDetail>>>,
): ProviderStatus {
  const detail = (provider: ProviderDetail["provider"]): ProviderDetail => ({
    provider,
    state: "not-installed",
    message: "",
    checkedAt: null,
    recovery: [],
    models: [],
    ...details[provider],
  });
  const providers = { codex: detail("codex"), claude: detail("claude"), ollama: detail("ollama"), api: detail("api") };
  const isReady = Object.values(providers).some(({ state }) => state === "ready");
  return { state: isReady ? "ready" : "not-installed", message: "", providers };
}

/** A classifier that is ready, with a model chosen for it. */
export function classifierStatus(fields: Partial<ClassifierStatus> = {}): ClassifierStatus {
  const selection = { engineId: "codex:mini", provider: "codex", modelId: "mini", label: "Mini" } as const;
  return {
    selection: { ...selection, reasoningLevel: "low", selectedBy: "default" },
    availability: { state: "ready" },
    options: [],
    ...fields,
  };
}
