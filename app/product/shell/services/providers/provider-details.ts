import type { ProviderDetail, ProviderStatus } from "#ipc/provider.ts";
import { PROVIDER_IDS } from "#shared/engines/engine-id.ts";

/** What was told of each provider, in the order in which they are listed everywhere. */
export function providerDetails(providers: ProviderStatus["providers"] | null): ProviderDetail[] {
  return PROVIDER_IDS.flatMap((id) => providers?.[id] ?? []);
}
