import { providerOfEngine } from "#shared/engines/engine-id.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { runCredentialKind } from "../../conversation/store/run-credential-kind.ts";
import type { SubscriptionSource } from "../../shell/services/providers/subscription-usage.ts";

/** The subscription that paid for a run, or null when none did. */
export function subscriptionOf(run: ConversationRun): SubscriptionSource | null {
  const provider = { claude: "claude", codex: "openai" }[providerOfEngine(run.engineId) as string];
  if (!provider || run.costBasis !== "subscription") return null;
  // This device knows no other people, so that no run has an author who could be the viewer.
  return { provider: provider as SubscriptionSource["provider"], ...runCredentialKind(run, null)! };
}
