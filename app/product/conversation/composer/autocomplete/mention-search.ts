import { useDebounceFn } from "@vueuse/core";
import { computed, onScopeDispose, readonly, ref, shallowRef } from "vue";
import { fuzzyScore } from "#shared/fuzzy-score.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { BotMention, MentionsService, ModelMention } from "../../../shell/services/comments/mentions-service.ts";

/** Whom a prompt can ask for a read-only answer. */
export type MentionItem = { key: string; name: string; handle: string } & (
  | { kind: "specialist"; specialist: BotMention }
  | { kind: "model"; model: ModelMention }
);

/** The one that was chosen, with the id under which the question is kept however often it is sent. */
export type ChosenMention = MentionItem & { submissionId: string };

const MAX_MODELS = 8;
const MAX_ITEMS = 20;
/** So much quiet in typing begins a search. */
const PAUSE = 200;

/** Looks up who is meant by the words after an `@`. */
export function useMentionSearch(service: Pick<MentionsService, "people" | "models">) {
  const specialists = shallowRef<readonly MentionItem[]>([]);
  const models = shallowRef<readonly MentionItem[]>([]);
  const failures = shallowRef<readonly string[]>([]);
  const searching = ref(false);
  /** The words that the results are for, or will be. */
  const asked = ref<string | null>(null);
  let life = new AbortController();
  onScopeDispose(() => life.abort());

  function forget(): void {
    life.abort();
    life = new AbortController();
    specialists.value = [];
    models.value = [];
    failures.value = [];
    searching.value = false;
    asked.value = null;
  }

  const begin = useDebounceFn(async (query: string, signal: AbortSignal) => {
    if (signal.aborted) return;
    const source = async (load: () => Promise<void>) => {
      try {
        await load();
      } catch (error) {
        if (!signal.aborted) failures.value = [...failures.value, failureMessage(error, "Could not search.")];
      }
    };
    await Promise.all([
      source(async () => {
        const { bots } = await service.people({ query, limit: MAX_ITEMS, includeBots: true }, { signal });
        if (!signal.aborted) specialists.value = bots.map(toSpecialist);
      }),
      source(async () => {
        const all = await service.models({ signal });
        if (!signal.aborted) models.value = ranked(query, all).map(toModel);
      }),
    ]);
    if (signal.aborted) return;
    searching.value = false;
    // The next letter searches again.
    if (failures.value.length > 0) asked.value = null;
  }, PAUSE);

  return {
    items: computed(() => [...specialists.value, ...models.value].slice(0, MAX_ITEMS)),
    searching: readonly(searching),
    failure: computed(() => failures.value[0] ?? null),
    forget,
    search(query: string): void {
      if (asked.value === query) return;
      forget();
      asked.value = query;
      searching.value = true;
      void begin(query, life.signal);
    },
  };
}

/** Whom a text asks by their handle, which may have been typed and not picked from a list. */
export async function findAddressee(
  service: Pick<MentionsService, "people" | "models">,
  text: string,
): Promise<ChosenMention | null> {
  const [, handle] = /^@(\S+)/.exec(text) ?? [];
  if (!handle) return null;
  const [{ bots }, models] = await Promise.all([
    service.people({ query: handle, limit: MAX_ITEMS, includeBots: true }),
    service.models(),
  ]);
  const found = [...bots.map(toSpecialist), ...models.map(toModel)].find((item) => item.handle === handle);
  return found ? { ...found, submissionId: crypto.randomUUID() } : null;
}

function ranked(query: string, models: readonly ModelMention[]): ModelMention[] {
  return models
    .flatMap((model) => {
      const score = fuzzyScore(query, model.searchFields);
      return score === null ? [] : { model, score };
    })
    .sort((one, other) => other.score - one.score)
    .slice(0, MAX_MODELS)
    .map(({ model }) => model);
}

const toSpecialist = (specialist: BotMention): MentionItem => ({
  key: `bot:${specialist.slug}`,
  kind: "specialist",
  specialist,
  name: specialist.name,
  handle: specialist.handle,
});
const toModel = (model: ModelMention): MentionItem => ({
  key: `model:${model.engineId}`,
  kind: "model",
  model,
  name: model.name,
  handle: model.handle,
});
