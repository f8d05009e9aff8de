import type { LocalModelOption } from "#ipc/provider.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { modelMentionHandle } from "#shared/comments/mentions.ts";
import { callOperation } from "../../base/call-operation.ts";
import { providerDetails } from "../providers/provider-details.ts";

type CallOptions = { signal?: AbortSignal | undefined };

/** A specialist that a comment may ask. */
export type BotMention = { handle: string; slug: string; name: string };

/** A model that a comment may ask. */
export type ModelMention = {
  engineId: string;
  handle: string;
  name: string;
  costLabel: null;
  /** What the list says of the model beside its handle. */
  provider: string;
  subscription?: string;
  display: string;
  /** What follows the "@" in the text. */
  insert: string;
  searchFields: string[];
};

export type MentionsService = ReturnType<typeof createMentionsService>;

/** Whom a comment may mention. */
export function createMentionsService(bridge: Pick<WindowBridge, "invoke">) {
  return {
    /** Nobody else uses this device. */
    mentionsPeople: false,

    async people(
      { query, limit, includeBots }: { query: string; limit: number; includeBots: boolean },
      options?: CallOptions,
    ): Promise<{ targets: []; bots: BotMention[] }> {
      const { bots } = await callOperation(bridge, "threads.mentionables", { query, limit, includeBots }, options);
      return { targets: [], bots: bots.map(({ handle, slug, name }) => ({ handle, slug, name })) };
    },

    /** The models that are ready, as they are known now. */
    async models(options?: CallOptions): Promise<ModelMention[]> {
      const { providers } = await callOperation(bridge, "provider.status", { check: false }, options);
      const mentions = new Map<string, ModelMention>();
      for (const model of providerDetails(providers).flatMap(({ models }) => models)) {
        if (model.availability.state === "ready" && !model.stale && !mentions.has(model.value)) {
          mentions.set(model.value, toMention(model));
        }
      }
      return [...mentions.values()];
    },
  };
}

function toMention({ value, modelId, label, description, groupLabel, subscription }: LocalModelOption): ModelMention {
  const handle = modelMentionHandle(modelId);
  return {
    engineId: value,
    handle,
    name: label,
    costLabel: null,
    provider: description || groupLabel,
    ...(subscription && { subscription }),
    display: label,
    insert: handle,
    searchFields: [value, handle, label, groupLabel, ...(subscription ? ["sub", subscription] : [])],
  };
}
