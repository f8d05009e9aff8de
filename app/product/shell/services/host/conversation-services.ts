import { type InjectionKey, inject, provide } from "vue";
import type { ConversationClient } from "../conversation/conversation-client.ts";

export const conversationServicesKey: InjectionKey<ConversationClient> = Symbol("tarn.conversation-services");

/** Gives the components beneath the caller the services of the one thread that is open there. */
export function provideConversationServices(services: ConversationClient): void {
  provide(conversationServicesKey, services);
}

export function useConversationServices(): ConversationClient {
  const services = inject(conversationServicesKey, null);
  if (!services) {
    throw new Error("No open conversation: useConversationServices() must run inside a shared thread root.");
  }
  return services;
}
